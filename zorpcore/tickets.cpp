// The ticket engine: calls on worker threads, their progress and results, cancelling, waiting and callbacks.
//
// A ticket is known by its ID. The caller's record is read when an operation is given it and never kept: it may carry
// another call as soon as this one is abandoned.
#include "tickets.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <exception>
#include <limits>
#include <mutex>
#include <new>
#include <thread>
#include <unordered_map>
#include <utility>

namespace zorpcore {

namespace {

constexpr int32 done = 0;
constexpr int32 failed = -1;

using Lock = std::unique_lock<std::mutex>;

struct Callback {
    void (*function)(char *state) = nullptr;
    void *state = nullptr;
};

struct Progress {
    int32 count = 0;
    float32 percent = 0;
};

// How far a ticket must get; a step of 0 isn't watched.
struct Steps {
    int32 count = 0;
    float32 percent = 0;

    bool lie_between(const Progress &start, const Progress &now) const
    {
        return (count > 0 && int64{now.count} - start.count >= count) || (percent > 0 && now.percent - start.percent >= percent);
    }
};

} // namespace

struct Ticket : std::enable_shared_from_this<Ticket> {
    int64 id = 0;
    const TessaryNBTicket *record = nullptr; // only ever compared
    TessaryServerHandle *handle = nullptr;
    TessaryResult (*layer)(void *block) = nullptr;
    void *block = nullptr;
    int32 work = ZORPCORE_NO_WORK;
    bool lent = false; // the caller waits at once and runs the work itself, unless another thread asks for the ticket first

    std::atomic<bool> cancelled = false;
    std::atomic<bool> returned = false; // the work has, and its result stands
    std::atomic<bool> ended = false;    // and its callbacks have been made
    std::atomic<bool> abandoned = false;

    std::mutex lock; // for all that follows
    std::condition_variable changed;
    bool offered = false; // to a worker
    bool started = false;
    bool released = false;
    TessaryResult result = TESSARY_RESULT_PENDING;
    Progress progress;
    Progress last_wait;
    Callback on_progress;
    Steps callback_steps;
    Progress last_callback;
    Callback on_completion;
    Callback on_completion_too;
    bool calling_back = false;     // a thread is at it, or about to be
    bool calls_back_aside = false; // on a worker, and not on the thread that brings a callback about
    TicketWatch *watches = nullptr;
    std::shared_ptr<void> left;

    void run(Lock &held);
    void hand_over();
    bool over() const;
    bool wait(Lock &held);
    void release();
    void advance(int32 count_increment, float32 percent);
    void call_back(Lock &held);
    Callback next_callback();
    void make_callbacks(Lock &held);
    void wake_watches() const;
};

namespace {

// What a thread is at, innermost first: a ticket's work, or one of its callbacks. There the ticket's record means that
// ticket, even when the caller has abandoned the call and uses the record for another.
class Engagement {
public:
    explicit Engagement(Ticket &ticket) : ticket_(ticket), record_(ticket.record), outer_(innermost) { innermost = this; }
    ~Engagement() { innermost = outer_; }
    Engagement(const Engagement &) = delete;
    Engagement &operator=(const Engagement &) = delete;

    static Ticket *with(const TessaryNBTicket *record)
    {
        for (const Engagement *at = innermost; at; at = at->outer_)
            if (at->record_ == record) return &at->ticket_;
        return nullptr;
    }
    static bool is_with(const Ticket &ticket)
    {
        for (const Engagement *at = innermost; at; at = at->outer_)
            if (&at->ticket_ == &ticket) return true;
        return false;
    }
    // From now on the record carries another call, which this thread starts.
    static void forget(const TessaryNBTicket *record)
    {
        for (Engagement *at = innermost; at; at = at->outer_)
            if (at->record_ == record) at->record_ = nullptr;
    }

private:
    static thread_local Engagement *innermost;

    Ticket &ticket_;
    const TessaryNBTicket *record_;
    Engagement *const outer_;
};
thread_local Engagement *Engagement::innermost = nullptr;

// All tickets that haven't been released. Every thread adds to a part of its own, as far as there are parts, so that threads
// which start calls at the same time don't meet. An ID tells its part.
class Register {
public:
    int64 add(const std::shared_ptr<Ticket> &ticket)
    {
        static std::atomic<uint32> threads;
        static thread_local const uint32 own = threads++ % part_count;
        Part &part = parts_[own];
        const std::lock_guard held(part.lock);
        ticket->id = ++part.last * part_count + own;
        part.tickets.emplace(ticket->id, ticket);
        return ticket->id;
    }
    void remove(int64 id)
    {
        Part &part = part_of(id);
        const std::lock_guard held(part.lock);
        part.tickets.erase(id);
    }
    std::shared_ptr<Ticket> find(int64 id)
    {
        Part &part = part_of(id);
        const std::lock_guard held(part.lock);
        const auto found = part.tickets.find(id);
        return found == part.tickets.end() ? nullptr : found->second;
    }
    int32 count_running(const TessaryServerHandle *handle)
    {
        int32 count = 0;
        for (Part &part : parts_) {
            const std::lock_guard held(part.lock);
            for (const auto &[id, ticket] : part.tickets) count += ticket->handle == handle && !ticket->returned;
        }
        return count;
    }

private:
    struct alignas(64) Part {
        std::mutex lock;
        std::unordered_map<int64, std::shared_ptr<Ticket>> tickets;
        int64 last = 0;
    };
    static constexpr uint32 part_count = 64;
    Part &part_of(int64 id) { return parts_[static_cast<uint64>(id) % part_count]; }

    std::array<Part, part_count> parts_;
};

// Threads for tickets. There are always as many as there are tickets to run, since any of them may wait for another.
class Workers {
public:
    bool take(std::shared_ptr<Ticket> ticket)
    try {
        const std::lock_guard held(lock_);
        if (free_ == queue_.size()) {
            std::thread([this] { serve(); }).detach();
            ++free_;
        }
        queue_.push_back(std::move(ticket));
        arrived_.notify_one();
        return true;
    } catch (const std::exception &) { // no thread, or no memory
        return false;
    }

private:
    void serve()
    {
        Lock held(lock_);
        while (arrived_.wait_for(held, std::chrono::seconds(10), [this] { return !queue_.empty(); })) {
            auto ticket = std::move(queue_.front());
            queue_.pop_front();
            --free_;
            held.unlock();
            {
                Lock work(ticket->lock);
                if (ticket->started) // it comes again for its callbacks
                    ticket->make_callbacks(work);
                else
                    ticket->run(work);
            }
            ticket.reset();
            held.lock();
            ++free_;
        }
        --free_;
    }

    std::mutex lock_;
    std::condition_variable arrived_;
    std::deque<std::shared_ptr<Ticket>> queue_;
    std::size_t free_ = 0; // threads that look at the queue, or will soon
};

// Never destroyed: threads may still run when the process ends.
Register &tickets = *new Register;
Workers &workers = *new Workers;

// A caller that waits at once has its record on its stack, and is gone soon after another thread has cancelled the call.
// That thread then waits for the ticket and releases it by what it remembers of it here.
thread_local struct {
    const TessaryNBTicket *record;
    int64 id;
} cancelled_elsewhere;

std::shared_ptr<Ticket> find(const TessaryNBTicket *record)
{
    if (!record) return nullptr;
    if (Ticket *ticket = Engagement::with(record)) return ticket->shared_from_this();
    auto ticket = tickets.find(record->ID);
    if (ticket && ticket->lent) ticket->hand_over();
    return ticket;
}

int32 wait(const TessaryNBTicket *record, bool release)
{
    const auto remembered = cancelled_elsewhere;
    const bool outside = record && record == remembered.record;
    if (outside && release) cancelled_elsewhere = {};

    const auto ticket = outside ? tickets.find(remembered.id) : find(record);
    if (!ticket) return outside ? done : failed; // its caller may have released it first
    Lock held(ticket->lock);
    if (!ticket->wait(held)) return failed;
    if (release) ticket->release();
    return done;
}

int32 register_callback(const TessaryNBTicket *record, Callback Ticket::*when, Callback callback, Steps steps = {})
{
    const auto ticket = find(record);
    if (!ticket) return failed;
    Lock held(ticket->lock);
    if (ticket->released) return failed;
    (*ticket).*when = callback;
    if (when == &Ticket::on_progress) {
        ticket->callback_steps = steps;
        ticket->last_callback = {};
    }
    ticket->call_back(held);
    return done;
}

} // namespace

// The work runs once, on whichever thread comes first.
void Ticket::run(Lock &held)
{
    if (std::exchange(started, true)) return;
    held.unlock();
    const TessaryResult value = [this] {
        const Engagement here(*this);
        return layer(block);
    }();
    held.lock();
    result = value;
    returned = true;
    if (!std::exchange(calling_back, true)) make_callbacks(held);
}

void Ticket::hand_over()
{
    const Lock held(lock);
    if (!started && !offered) offered = workers.take(shared_from_this());
}

// A callback that asks must not wait for itself.
bool Ticket::over() const { return returned && (!calling_back || Engagement::is_with(*this)); }

// False for work that would wait for its own end.
bool Ticket::wait(Lock &held)
{
    if (!returned && Engagement::is_with(*this)) return false;
    changed.wait(held, [this] { return over(); });
    return true;
}

void Ticket::release()
{
    released = true;
    tickets.remove(id);
}

void Ticket::advance(int32 count_increment, float32 percent)
{
    Lock held(lock);
    if (cancelled || returned) return;
    using Count = std::numeric_limits<int32>;
    const int64 count = int64{progress.count} + count_increment;
    progress = {static_cast<int32>(std::clamp<int64>(count, Count::min(), Count::max())), percent};
    changed.notify_all();
    call_back(held);
}

// One callback runs at a time. A thread that finds another one at it leaves its own to that one, so that nobody waits here,
// and a callback may use its ticket freely.
void Ticket::call_back(Lock &held)
{
    if (std::exchange(calling_back, true)) return;
    if (calls_back_aside && workers.take(shared_from_this())) return; // without a thread for them they are made here
    make_callbacks(held);
}

Callback Ticket::next_callback()
{
    if (released) return {};
    if (returned) {
        for (Callback *once : {&on_progress, &on_completion, &on_completion_too})
            if (once->function) return std::exchange(*once, {});
    } else if (!cancelled && on_progress.function && callback_steps.lie_between(last_callback, progress)) {
        last_callback = progress;
        return on_progress;
    }
    return {};
}

// For the thread to which calling_back belongs.
void Ticket::make_callbacks(Lock &held)
{
    for (Callback next = next_callback(); next.function; next = next_callback()) {
        held.unlock();
        {
            const Engagement here(*this);
            next.function(static_cast<char *>(next.state));
        }
        held.lock();
    }
    calling_back = false;
    changed.notify_all();
    if (!returned) return;
    if (abandoned) release();
    if (!ended.exchange(true)) wake_watches();
}

void Ticket::wake_watches() const
{
    for (const TicketWatch *watch = watches; watch; watch = watch->next_) watch->wake_();
}

TicketWatch::TicketWatch(const TessaryNBTicket *ticket, std::function<void()> wake) : TicketWatch(find(ticket), std::move(wake))
{
}

TicketWatch::TicketWatch(std::shared_ptr<Ticket> ticket, std::function<void()> wake)
    : ticket_(std::move(ticket)), wake_(std::move(wake))
{
    if (!ticket_) return;
    const std::lock_guard held(ticket_->lock);
    next_ = std::exchange(ticket_->watches, this);
}

TicketWatch::~TicketWatch()
{
    if (!ticket_) return;
    const std::lock_guard held(ticket_->lock);
    TicketWatch **link = &ticket_->watches;
    while (*link != this) link = &(*link)->next_;
    *link = next_;
}

bool TicketWatch::cancelled() const { return ticket_ && ticket_->cancelled; }
bool TicketWatch::ended() const { return ticket_ && ticket_->ended; }

void TicketWatch::report(float32 percent) const
{
    if (ticket_) ticket_->advance(0, percent);
}

} // namespace zorpcore

using namespace zorpcore;

int32 trpc_nb_spawn2(TessaryNBTicket *record, TessaryResult (*layer)(void *block), void *block, int32 work, const char *, int32)
try {
    if (!record || !layer) return TESSARY_RESULT_BAD_PARAM;
    const TessaryNBTicket before = *record;
    if (before.ID != 0) {
        const auto earlier = tickets.find(before.ID);
        if (earlier && !earlier->abandoned) return TESSARY_RESULT_CANNOT_REUSE_NBTICKET;
    }
    Engagement::forget(record);
    if (cancelled_elsewhere.record == record) cancelled_elsewhere = {};

    const auto ticket = std::make_shared<Ticket>();
    ticket->record = record;
    ticket->handle = before.server_handle;
    ticket->layer = layer;
    ticket->block = block;
    ticket->work = work;
    ticket->lent = before.ID == 0;
    record->ID = tickets.add(ticket);
    if (ticket->lent || workers.take(ticket)) return done;
    tickets.remove(ticket->id);
    *record = before;
    return TESSARY_RESULT_GENERAL_FAILURE;
} catch (const std::bad_alloc &) {
    return TESSARY_RESULT_SYSTEM_ERROR; // the caller may be a C program, or a destructor that closes something
}

int32 nb_running_work(const TessaryNBTicket *record)
{
    const auto ticket = find(record);
    return ticket && !ticket->returned ? ticket->work : ZORPCORE_NO_WORK;
}

// Under the lock the call can't end, and so its handle can't be disconnected.
int32 nb_on_dedicated_thread(const TessaryNBTicket *record)
{
    const auto ticket = find(record);
    if (!ticket) return 0;
    const Lock held(ticket->lock);
    TessaryServerHandle *const handle = ticket->returned ? nullptr : record->server_handle;
    return handle && std::atomic_ref(handle->dedicated_thread).load() != 0;
}

int32 nb_wait_check_progress_and_destroy(TessaryNBTicket *record, float32 *percent, int32 *count, TessaryResult *result)
{
    const auto ticket = record ? tickets.find(record->ID) : nullptr;
    if (!ticket) return failed;
    Lock held(ticket->lock);
    if (ticket->lent) ticket->run(held);
    if (!ticket->wait(held)) return failed;
    if (percent) *percent = 100;
    if (count) *count = ticket->progress.count;
    if (result) *result = ticket->result;
    ticket->release();
    return done;
}

int32 nb_wait(TessaryNBTicket *record) { return wait(record, false); }
int32 nb_destroy(TessaryNBTicket *record) { return wait(record, true); }

int32 nb_abandon(TessaryNBTicket *record)
{
    const auto ticket = find(record);
    if (!ticket) return failed;
    const Lock held(ticket->lock);
    ticket->abandoned = true;
    if (ticket->returned && !ticket->calling_back) ticket->release();
    return done;
}

int64 nb_ticket_id(const TessaryNBTicket *record)
{
    const Ticket *const own = Engagement::with(record);
    return own ? own->id : record->ID;
}

TessaryServerHandle *nb_ticket_handle(const TessaryNBTicket *record)
{
    const Ticket *const own = Engagement::with(record);
    return own ? own->handle : std::atomic_ref(const_cast<TessaryNBTicket *>(record)->server_handle).load();
}

int32 nb_leave(TessaryNBTicket *record, void (*release)(void *left), void *left)
{
    std::shared_ptr<void> owner(left, release);
    const auto ticket = find(record);
    if (!ticket) return failed;
    const Lock held(ticket->lock);
    ticket->left = std::move(owner);
    return done;
}

int32 nb_cancel(TessaryNBTicket *record)
{
    const auto ticket = find(record);
    if (!ticket) return failed;
    const Lock held(ticket->lock);
    if (ticket->lent && !ticket->offered && !Engagement::is_with(*ticket)) cancelled_elsewhere = {record, ticket->id};
    if (ticket->returned || ticket->cancelled.exchange(true)) return done;
    ticket->wake_watches();
    ticket->changed.notify_all();
    return done;
}

int32 nb_is_canceled(TessaryNBTicket *record)
{
    const auto ticket = find(record);
    return ticket && ticket->cancelled;
}

int32 nb_check_canceled_oneshot(TessaryNBTicket *record) { return nb_is_canceled(record); }

int32 nb_block_until_canceled(TessaryNBTicket *record)
{
    const auto ticket = find(record);
    if (!ticket) return failed;
    Lock held(ticket->lock);
    ticket->changed.wait(held, [&] { return ticket->cancelled || ticket->over(); });
    return ticket->cancelled ? done : failed;
}

int32 nb_check_progress(TessaryNBTicket *record, float32 *percent, int32 *count, TessaryResult *result)
{
    const auto ticket = find(record);
    if (!ticket) return failed;
    const Lock held(ticket->lock);
    if (percent) *percent = ticket->returned ? 100 : ticket->progress.percent;
    if (count) *count = ticket->progress.count;
    if (result) *result = ticket->result;
    return done;
}

int32 nb_update_progress(TessaryNBTicket *record, int32 count_increment, float32 percent)
{
    if (!record) return done; // work that has no ticket reports to nobody
    const auto ticket = find(record);
    if (!ticket) return failed;
    ticket->advance(count_increment, percent);
    return ticket->cancelled;
}

int32 nb_call_back_aside(TessaryNBTicket *record)
{
    const auto ticket = find(record);
    if (!ticket) return failed;
    const Lock held(ticket->lock);
    ticket->calls_back_aside = true;
    return done;
}

int32 nb_wait_for_callback(TessaryNBTicket *record)
{
    const auto ticket = find(record);
    if (!ticket) return failed;
    Lock held(ticket->lock);
    ticket->changed.wait(held, [&] { return !ticket->calling_back; });
    return done;
}

int32 nb_wait_for_progress(TessaryNBTicket *record, int32 count_increment, int32, float32 percent_increment)
{
    const auto ticket = find(record);
    if (!ticket) return failed;
    Lock held(ticket->lock);
    const Progress start = ticket->last_wait;
    const auto reached = [&] { return Steps{count_increment, percent_increment}.lie_between(start, ticket->progress); };
    ticket->changed.wait(held, [&] { return reached() || ticket->cancelled || ticket->over(); });
    ticket->last_wait = ticket->progress;
    // In the order in which they can happen: a cancelled ticket gets no further, and one that has ended isn't cancelled.
    if (reached()) return 0;
    return ticket->cancelled ? 2 : 3;
}

int32 nb_wait_on_nbt_or_cancel_or_timeout(TessaryNBTicket *awaited, TessaryNBTicket *own, int32 seconds)
{
    const auto call = find(awaited);
    if (!call) return failed;
    std::mutex lock;
    std::condition_variable woken;
    const auto wake = [&] {
        const std::lock_guard held(lock);
        woken.notify_all();
    };
    const TicketWatch call_watch(call, wake);
    const TicketWatch own_watch(own, wake);
    const auto over = [&] { return call_watch.ended() || own_watch.cancelled(); };
    {
        Lock held(lock);
        if (seconds > 0)
            woken.wait_for(held, std::chrono::seconds(seconds), over);
        else
            woken.wait(held, over);
    }
    if (call->ended) return call->result;
    return own_watch.cancelled() ? TESSARY_RESULT_CANCELED : TESSARY_RESULT_TIMEOUT;
}

int32 nb_register_callback(TessaryNBTicket *record, void (*callback)(char *state), void *state)
{
    return register_callback(record, &Ticket::on_completion, {callback, state});
}

int32 nb_register_aux_callback(TessaryNBTicket *record, void (*callback)(char *state), void *state)
{
    return register_callback(record, &Ticket::on_completion_too, {callback, state});
}

int32 nb_register_progress_callback(TessaryNBTicket *record, void (*callback)(char *state), void *state, int32 count_step,
                                    float32 percent_step)
{
    return register_callback(record, &Ticket::on_progress, {callback, state}, {count_step, percent_step});
}

int32 nb_server_handle_in_use(TessaryServerHandle *handle, int32 own_tickets)
{
    return handle ? std::max(0, tickets.count_running(handle) - own_tickets) : 0;
}
