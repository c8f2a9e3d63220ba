/*
 * Carries out actions on jobs and rearranges the queues. An action passes the system lock first,
 * then the interceptors, and only then the switch in perform, which turns it into a new status, a
 * removal or work for Printing. Queues aren't stored anywhere: queue() filters the job list by
 * status, so setting a status is what moves a job from one queue to another. The calls that change
 * the order take such a filtered list, rearrange it and hand it to Jobs.
 */
#include "job_actions.h"

#include <set>

#include "feature_list.h"

namespace printserver {
namespace {

std::set<std::string> statuses_in(JobQueue queue)
{
    switch (queue) {
    case QUEUE_HELD: return {"held", "done spooling", "done ripping"};
    case QUEUE_WAITING_TO_RIP: return {"waiting to rip"};
    case QUEUE_WAITING_TO_PRINT: return {"waiting to print"};
    }
    // The queue's number is cast from the request unchecked, so one that fits no case ends up
    // here.
    throw Refused{TESSARY_RESULT_BAD_PARAM};
}

// Not checked here: perform refuses values outside the known range, after the interceptors have
// seen them.
TessaryJobAction action_of(const Request &call) { return static_cast<TessaryJobAction>(call.number("action")); }

} // namespace

JobActions::JobActions(PrintServer &server, Jobs &jobs, Printing &printing, JobLocks &locks)
    : Service(server), jobs_(jobs), printing_(printing), locks_(locks)
{
    teach({"JOBM_performAction", "JOBM_performAction2"},
          [this](const Request &call) { perform_all(call, call.texts("joblist"), action_of(call)); });
    teach("JOBM_performActionWithAttrs", [this](const Request &call) {
        // Admission comes before the merge, so a client that is locked out changes no attributes.
        // The merge comes before the action, so a duplicate made by the action has the new
        // attributes too.
        locks_.admit(call);
        jobs_.merge(call.text("job_id"), call.attributes("attr").value_or(Attributes()));
        perform(call.text("job_id"), action_of(call));
    });
    teach("JOBM_duplicateJob", [this](const Request &call) {
        locks_.admit(call);
        return reply(duplicate(call.text("job_id")));
    });
    teach("JOBM_cancelAllRipping", [this](const Request &call) { cancel_all(call, "ripping"); });
    teach("JOBM_cancelAllPrinting", [this](const Request &call) { cancel_all(call, "printing"); });
    teach({"JOBM_getJobVisibilityList", "JOBM_getJobVisStatList"}, &JobActions::visibility);

    teach("JOBM_getJobOrder", [this](const Request &call) { return reply(queue_with(call, {})); });
    teach("JOBM_setJobOrder", &JobActions::set_order);
    teach("JOBM_setJobPosition", &JobActions::set_position);
    teach("JOBM_moveJobsRelative", [this](const Request &call) { move(call, call.number("relative_move_amount")); });
    teach("JOBM_moveJobs", [this](const Request &call) {
        // More places than a queue has; move cuts it down to what is free. As a 64-bit value it
        // can be negated without overflow.
        constexpr std::int64_t all_the_way = std::numeric_limits<std::int32_t>::max();
        move(call, call.number("action") == MOVE_TO_TOP ? all_the_way : -all_the_way);
    });
}

// One unknown job refuses the whole list.
void JobActions::perform_all(const Request &call, const Ids &ids, TessaryJobAction action)
{
    locks_.admit(call);
    if (action == TESSARY_JOBACTION_PROOF_PRINT && !knows_proof_prints_) throw Refused{TESSARY_RESULT_BAD_PARAM};
    // A pass of its own, so that nothing has been done yet when an unknown ID is met.
    for (const std::string &id : ids) jobs_.known(id);
    for (const std::string &id : ids) perform(id, action);
}

// A RIP and a print-and-hold work on a new job, unless the feature "rip and hold generates new job" is "no".
void JobActions::perform(const std::string &id, TessaryJobAction action)
{
    jobs_.known(id);
    // Asked in the order they were added. The first that returns true ends the action, and the
    // switch is not reached.
    for (const Interceptor &interceptor : interceptors_)
        if (interceptor(id, action)) return;
    switch (action) {
    case TESSARY_JOBACTION_RIP:
    case TESSARY_JOBACTION_RUSH_RIP: return rip(job_to_rip(id));
    case TESSARY_JOBACTION_PRINT_AND_HOLD: return printing_.print(job_to_rip(id));
    case TESSARY_JOBACTION_PRINT:
    case TESSARY_JOBACTION_PRINT_RUSH:
    case TESSARY_JOBACTION_FORCE_PRINT:
    case TESSARY_JOBACTION_PRESS_PRINT:
    case TESSARY_JOBACTION_START_PRINT: return printing_.print(id);
    case TESSARY_JOBACTION_PROOF_PRINT:
    case TESSARY_JOBACTION_RUSH_PROOF:
        // The proof is a hidden copy of its own, so the job itself keeps its status and its number
        // of copies.
        return printing_.print(duplicate(id, {{"display hidden?", "yes"}, {"print type", "proof print"}, {"num copies", "1"}}));
    // Printing has to come first, while the job still exists. If it throws, the job isn't deleted.
    case TESSARY_JOBACTION_PRINT_AND_DELETE: printing_.print(id); [[fallthrough]];
    case TESSARY_JOBACTION_DELETE: return jobs_.remove(id);
    case TESSARY_JOBACTION_DUPLICATE: return void(duplicate(id));
    case TESSARY_JOBACTION_CANCEL_PROCESSING: return cancel(id);
    case TESSARY_JOBACTION_HOLD:
    case TESSARY_JOBACTION_PRESS_RECALL: return jobs_.set(id, "status", "held");
    case TESSARY_JOBACTION_REMOVE_RASTER: return jobs_.set(id, "status", "done spooling");
    // Nothing takes jobs from these two queues, so they wait for a further action.
    case TESSARY_JOBACTION_RIP_NEXT: return jobs_.set(id, "status", "waiting to rip");
    case TESSARY_JOBACTION_UNHOLD:
    case TESSARY_JOBACTION_PRINT_NEXT:
    case TESSARY_JOBACTION_PRESS_WAITING: return jobs_.set(id, "status", "waiting to print");
    default: // the others have nothing to act on here
        // Actions inside the range that have no case succeed without effect. The test relies on
        // RIP being the lowest value and RUSH_PROOF the highest.
        if (action < TESSARY_JOBACTION_RIP || action > TESSARY_JOBACTION_RUSH_PROOF) throw Refused{TESSARY_RESULT_BAD_PARAM};
    }
}

std::string JobActions::duplicate(const std::string &id, const Attributes &changes)
{
    const auto held = lock();
    Attributes attributes = jobs_.attributes(id);
    attributes["original job ID"].value = id;
    attributes["status"].value = "done spooling";
    attributes.erase("has been canceled?");
    // Applied last, so a caller's changes win even over the status and the original ID set above.
    // That ID is of the direct source: a copy of a copy names the first copy.
    for (const Attribute &change : changes.entries) attributes[change.key] = change;
    return printing_.add_job(std::move(attributes), printing_.data(id));
}

std::string JobActions::job_to_rip(const std::string &id)
{
    return server.features().value("rip and hold generates new job") == "no" ? id : duplicate(id);
}

void JobActions::rip(const std::string &id)
{
    jobs_.set(id, "status", "waiting to rip");
    // While rips are held the job stops at "ripping", the status by which hold_rips finds it
    // later.
    holds_rips_ ? jobs_.set(id, "status", "ripping") : printing_.rip(id);
}

void JobActions::intercept(Interceptor interceptor)
{
    const auto held = lock();
    interceptors_.push_back(std::move(interceptor));
}

void JobActions::hold_rips(bool held)
{
    const auto locked = lock();
    holds_rips_ = held;
    if (held) return;
    // Picks up the jobs that were stopped in rip. One that was canceled meanwhile has another
    // status and is passed over.
    for (const std::string &id : jobs_.ids({{"status", "ripping"}})) printing_.rip(id);
}

void JobActions::refuse_proof_prints()
{
    const auto held = lock();
    knows_proof_prints_ = false;
}

void JobActions::cancel(const std::string &id) { jobs_.merge(id, {{"has been canceled?", "yes"}, {"status", "canceled"}}); }

void JobActions::cancel_all(const Request &call, const std::string &work)
{
    // Goes through perform_all, so the system lock and the interceptors apply here as well. With
    // no job at this work, only the lock is checked.
    perform_all(call, jobs_.ids({{"status", work}}), TESSARY_JOBACTION_CANCEL_PROCESSING);
}

Reply JobActions::visibility(const Request &call) const
{
    const Ids ids = jobs_.ids();
    // Every column is made from the same list of IDs, so the rows match. A job without the
    // attribute counts as visible.
    const Value hidden =
        column(ids, [this](const std::string &id) { return jobs_.value(id, "display hidden?") == "yes" ? 1 : 0; });
    if (!call.takes("status")) return reply(ids, hidden);
    return reply(ids, column(ids, [this](const std::string &id) { return jobs_.value(id, "status"); }), hidden);
}

std::vector<std::string> JobActions::queue(JobQueue which) const
{
    const auto held = lock();
    const std::set<std::string> statuses = statuses_in(which);
    Ids ids = jobs_.ids();
    // A job without a status counts as "", which no queue has, and is left out.
    std::erase_if(ids, [&](const std::string &id) { return !statuses.contains(jobs_.value(id, "status").value_or("")); });
    return ids;
}

// The queue that the call names, which has to hold these jobs.
JobActions::Ids JobActions::queue_with(const Request &call, const Ids &ids) const
{
    const Ids order = queue(static_cast<JobQueue>(call.number("which_queue")));
    const std::set<std::string> queued(order.begin(), order.end());
    for (const std::string &id : ids)
        if (!queued.contains(id)) throw Refused{TESSARY_RESULT_JOB_NOT_FOUND};
    return order;
}

// Towards the front. The jobs keep their order among themselves, also where they pile up at an end.
void JobActions::move(const Request &call, std::int64_t places)
{
    const Ids ids = call.texts("job_list");
    const std::set<std::string> moved(ids.begin(), ids.end());
    Ids order = queue_with(call, ids);
    // A move to the back is a move to the front of the reversed list, so one loop does for both.
    if (places < 0) std::ranges::reverse(order);
    auto first_free = order.begin();
    for (auto job = order.begin(); job != order.end(); ++job) {
        if (!moved.contains(*job)) continue;
        // No job passes first_free, the place behind the last one moved. With A B C D, moving C
        // and D by 5: C goes min(5, 2 - 0) = 2 places to the front, then D goes min(5, 3 - 1) = 2
        // places and lands behind it, giving C D A B. Without that limit D would end up before C.
        const auto place = job - std::min<std::int64_t>(std::abs(places), job - first_free);
        // Shifts the jobs in between back by one. They have been visited already, so the loop can
        // go on from here.
        std::rotate(place, job, job + 1);
        first_free = place + 1;
    }
    if (places < 0) std::ranges::reverse(order);
    jobs_.reorder(order);
}

// Jobs that aren't named keep their places.
void JobActions::set_order(const Request &call)
{
    // Called for its check alone: a job outside the queue refuses the call before anything is
    // reordered.
    queue_with(call, call.texts("job_list"));
    jobs_.reorder(call.texts("job_list"));
}

void JobActions::set_position(const Request &call)
{
    const std::string &id = call.text("job_id");
    const auto reference = call.optional_text("ref_job_id");
    const bool before = call.number("direction_flag") == 0;
    // Without a reference the job stands in for it, so a single check covers both cases.
    Ids order = queue_with(call, {id, reference.value_or(id)});
    // Has to come before the erase, after which the reference could no longer be found.
    if (reference == id) return;
    std::erase(order, id);
    const auto end = before ? order.begin() : order.end();
    // Positions are taken after the erase, which shifts the list. Putting A after C in A B C D:
    // the erase leaves B C D, C is at 1, and A goes in at 1 + 1 = 2, giving B C A D. Without a
    // reference the job goes to the very front or back.
    order.insert(reference ? std::ranges::find(order, *reference) + (before ? 0 : 1) : end, id);
    jobs_.reorder(order);
}

} // namespace printserver
