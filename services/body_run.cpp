/*
 * Keeps, for each thread, the run of a body that its calls work for, linked outward to the runs
 * around it. Remote calls leave word in these runs about requests, answers and silence, and later
 * calls read it to decide whether to go on waiting. A step on another thread can join the chain
 * through the copy of the caller that hand_on_caller stores in its ticket.
 */
#include "services/body_run.h"

#include <utility>

#include "services/frame.h"

namespace zorp10 {
namespace {

thread_local Caller caller;
thread_local StepTicket *step_tickets = nullptr;

} // namespace

BodyRun::BodyRun(const TicketId &ticket) : ticket_(ticket), outer_(std::exchange(caller.run, this)) {}
BodyRun::~BodyRun() { caller.run = outer_; }

bool BodyRun::has_outlasted(std::chrono::seconds grace, const TessaryServerHandle *handle) const
{
    BodyRun *cancelled = nullptr; // the outermost
    // The last match wins, so all calls under the same outermost cancelled run share one clock.
    for (BodyRun *run = outer_; run; run = run->outer_)
        if (run->ticket_.cancelled()) cancelled = run;
    if (!cancelled) return false;

    const std::lock_guard held(cancelled->outage_lock_);
    if (!cancelled->down_) {
        cancelled->down_since_ = Clock::now();
        cancelled->down_ = handle;
    }
    return Clock::now() - cancelled->down_since_ >= grace;
}

void BodyRun::note_request()
{
    // Stops at the first run of another thread, as went_out_ is not atomic and belongs to the
    // thread that made the run.
    for (BodyRun *run = caller.run; run && run->thread_ == std::this_thread::get_id(); run = run->outer_) run->went_out_ = true;
}

void BodyRun::note_answer(const TessaryServerHandle *handle)
{
    for (BodyRun *run = caller.run; run; run = run->outer_)
        if (run->down_ == handle) run->down_ = nullptr;
}

void BodyRun::note_vain_wait(int32 connection)
{
    for (BodyRun *run = caller.run; run; run = run->outer_) run->silent_ = connection;
}

bool BodyRun::waits_no_more_for(int32 connection)
{
    for (const BodyRun *run = caller.run; run; run = run->outer_)
        if (run->silent_ == connection && run->ticket_.cancelled()) return trpc_keeps_silent(connection, 0);
    return false;
}

bool request_went_out() { return caller.run && caller.run->went_out(); }

void forbid_repetition()
{
    if (caller.run) caller.run->repeatable_ = false;
}

void forbid_any_repetition()
{
    for (BodyRun *run = caller.run; run; run = run->outer_) run->repeatable_ = false;
}

void keep_for_repetition(std::shared_ptr<void> thing)
{
    // The outermost run outlives the inner ones, so the thing survives their repetitions; a later
    // one replaces it.
    BodyRun *outermost = caller.run;
    while (outermost && outermost->outer_) outermost = outermost->outer_;
    if (outermost) outermost->kept_ = std::move(thing);
}

const Caller &Caller::current() { return caller; }

OnBehalfOf::OnBehalfOf(const Caller &other) : before_(caller) { caller = other; }
OnBehalfOf::~OnBehalfOf() { caller = before_; }

StepTicket::StepTicket() : next_(std::exchange(step_tickets, this)) {}

StepTicket::~StepTicket()
{
    // Tickets may end in any order, but on the thread that made them, whose list this is.
    StepTicket **link = &step_tickets;
    while (*link != this) link = &(*link)->next_;
    *link = next_;
}

const Caller *StepTicket::hand_on_caller(const TessaryNBTicket *record)
{
    // The copy lives in the ticket, so the pointer stays good after this thread's caller changes.
    for (StepTicket *ticket = step_tickets; ticket; ticket = ticket->next_)
        if (&ticket->record == record) return &(ticket->caller_ = caller);
    return nullptr;
}

} // namespace zorp10
