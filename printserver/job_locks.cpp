/*
 * Keeps locks and labels that clients share, all in memory. Flags are stored by job, with the
 * empty ID for global ones, and each flag holds the tag of the context that set it. The system
 * lock and ownership each remember one session; nothing clears them when it closes, as keeps_out
 * asks at each use whether it is still open. Other services call admit before work that the system
 * lock guards. Changes to flags and to the system lock are pushed as events, while ownership and
 * groups change silently.
 */
#include "job_locks.h"

#include <utility>

#include "sessions.h"

namespace printserver {
namespace {

// Worked out from the session's number and never put in contexts_. The prefix keeps "session.3"
// apart from the "context.3" of an added context.
std::string session_context(const Request &call) { return "session." + std::to_string(call.session()); }

Reply both_columns(const JobLocks::Texts &texts) { return reply(std::views::keys(texts), std::views::values(texts)); }

} // namespace

JobLocks::JobLocks(PrintServer &server, Jobs &jobs) : Service(server), jobs_(jobs)
{
    teach_flags();
    teach_contexts();
    teach_system_lock();
    teach_groups();
    jobs_.on_removal([this](const std::string &id) {
        flags_.erase(id);
        groups_.erase(id);
    });
}

// A plain flag is held by its session's context, but anybody may clear it.
void JobLocks::teach_flags()
{
    teach("JOBM_testAndSetLockFlag", [this](const Request &call) {
        // emplace leaves an existing flag alone, so test and set are one step. Even the holder is
        // told BUSY when it sets its flag again.
        if (!flags_[flagged_job(call)].emplace(call.text("flagname"), session_context(call)).second)
            throw Refused{TESSARY_RESULT_BUSY};
        announce_flag(call.text("flagname"), session_context(call), false);
    });
    teach("JOBM_clearLockFlag", [this](const Request &call) {
        // Clearing a flag that isn't set succeeds, but sends no event.
        if (flags_[flagged_job(call)].erase(call.text("flagname"))) announce_flag(call.text("flagname"), "", false);
    });
    teach("JOBM_readGlobalLockFlags", [this](const Request &) { return both_columns(flags()); });
    teach("JOBM_readJobLockFlags", [this](const Request &call) { return both_columns(flags(flagged_job(call))); });
}

void JobLocks::teach_contexts()
{
    teach("JOBM_getSessionContext", [](const Request &call) { return reply(session_context(call)); });
    // The counter only goes up, so the tag of a removed context isn't given out again.
    teach("JOBM_addLockContext",
          [this](const Request &) { return reply(*contexts_.insert("context." + std::to_string(++last_context_)).first); });
    teach("JOBM_removeLockContext", [this](const Request &call) {
        const std::string &context = call.text("context_tag");
        if (!contexts_.erase(context)) throw Refused{TESSARY_RESULT_ITEM_NOT_FOUND};
        // Frees what the context held in every job and among the global flags, with an event for
        // each flag.
        for (auto &[id, flags] : flags_)
            std::erase_if(flags, [&](const auto &flag) {
                if (flag.second == context) announce_flag(flag.first, "", false);
                return flag.second == context;
            });
    });
    teach("JOBM_testAndSetContextLock", [this](const Request &call) { return change_flag(call, true); });
    teach("JOBM_clearContextLock", [this](const Request &call) { return change_flag(call, false); });
}

JobLocks::Texts JobLocks::flags(const std::string &id) const
{
    const auto held = lock();
    const auto found = flags_.find(id);
    return found == flags_.end() ? Texts() : found->second;
}

// Empty: none is named, and the flag is a global one.
std::string JobLocks::flagged_job(const Request &call) const
{
    const std::string &id = call.text("job_id");
    // Asks has() instead of known() to refuse with a result of its own choice.
    return id.empty() || jobs_.has(id) ? id : throw Refused{TESSARY_RESULT_ITEM_NOT_FOUND};
}

// Lock conflicts come back as a result code together with the flag's previous context, not as a
// refusal.
Reply JobLocks::change_flag(const Request &call, bool set)
{
    const std::string context = call.optional_text("context_tag").value_or(session_context(call));
    // A client can name its own session's context or an added one. Session 7 naming "session.8"
    // gets ERROR.
    if (context != session_context(call) && !contexts_.contains(context)) return reply(TESSARY_LOCK_RESULT_ERROR, std::nullopt);
    Texts &flags = flags_[flagged_job(call)];
    const std::string &name = call.text("flagname");
    const auto previous = flags.contains(name) ? std::optional(flags[name]) : std::nullopt;

    // Setting finds the flag in this very context, or clearing finds no flag: nothing changes and
    // no event is sent.
    if (set ? previous == context : !previous) return reply(TESSARY_LOCK_RESULT_ALREADY, previous);
    const bool is_anothers = previous && previous != context;
    // If context.1 holds the flag and session 7 sets it, the answer is LOCKOUT. With
    // force_override it is FORCED, still with context.1 as the previous one, and the flag is now
    // in session.7.
    if (is_anothers && !call.number("force_override")) return reply(TESSARY_LOCK_RESULT_LOCKOUT, previous);
    // Needed before the emplace, which would keep the old context.
    flags.erase(name);
    if (set) flags.emplace(name, context);
    announce_flag(name, set ? context : "", is_anothers);
    return reply(is_anothers ? TESSARY_LOCK_RESULT_FORCED : TESSARY_LOCK_RESULT_OK, previous);
}

// Those of jobs too. One that is cleared has no context.
void JobLocks::announce_flag(const std::string &name, const std::string &context, bool forced)
{
    // A flag "edit" set by session 7 is sent as "edit/session.7", and as "edit/" once cleared.
    push_event(flag_message, 0, forced, 0, name + '/' + context);
}

void JobLocks::teach_system_lock()
{
    teach("JOBM_setSystemLock", [this](const Request &call) {
        const std::string &client = call.text("client_tag");
        if (keeps_out(system_lock_, call) && !call.number("force_flag")) {
            // Sent before the throw, so a request that fails is still made known.
            announce(TESSARY_SYSTEM_LOCK_EVENT_TYPE_REQUESTED, call, client);
            throw Refused{TESSARY_RESULT_LOCKOUT};
        }
        // The exchange hands back the former holder while storing the new one. The same session
        // gets ALREADY, though its client name is updated; a lock taken from another by force is
        // announced as LOCKED.
        const bool again = std::exchange(system_lock_, {call.session(), client}).session == call.session();
        announce(again ? TESSARY_SYSTEM_LOCK_EVENT_TYPE_ALREADY : TESSARY_SYSTEM_LOCK_EVENT_TYPE_LOCKED, call, client);
        return reply(1);
    });
    teach("JOBM_releaseSystemLock", [this](const Request &call) {
        if (!call.number("force_flag")) admit(call);
        // The lock is emptied in any case, but the event is sent only if the former holder's
        // session was still open.
        if (server.sessions().is_open(std::exchange(system_lock_, {}).session))
            announce(TESSARY_SYSTEM_LOCK_EVENT_TYPE_UNLOCKED, call, call.text("client_tag"));
    });

    teach("JOBM_acquireOwnership", [this](const Request &call) {
        // The owner may acquire again, which replaces its name and gives the same token.
        if (keeps_out(owner_, call)) throw Refused{TESSARY_RESULT_BUSY};
        owner_ = {call.session(), call.text("myname")};
        return reply("token." + std::to_string(call.session()));
    });
    teach("JOBM_releaseOwnership", [this](const Request &call) {
        if (keeps_out(owner_, call)) throw Refused{TESSARY_RESULT_ACCESS_DENIED};
        owner_ = {};
    });
}

// A holder counts only while its session is open and isn't the caller's own. So a lock left behind
// by a closed session is free to take.
bool JobLocks::keeps_out(const Holder &holder, const Request &call) const
{
    return holder.session != call.session() && server.sessions().is_open(holder.session);
}

void JobLocks::admit(const Request &call)
{
    const auto held = lock();
    if (!keeps_out(system_lock_, call)) return;
    // The event has the name of the client that holds the lock, but the call and connection of the
    // one kept out.
    announce(TESSARY_SYSTEM_LOCK_EVENT_TYPE_LOCKOUT, call, system_lock_.name);
    throw Refused{TESSARY_RESULT_LOCKOUT};
}

// The action is the call, and the client's number that of its connection.
void JobLocks::announce(TessarySystemLockEventType type, const Request &call, const std::string &client)
{
    push_event(system_lock_message, 0, type, call.connection(), ended(call.name(), client));
}

// A job has one value under a name. None takes it out of the group.
void JobLocks::teach_groups()
{
    // The return type has to be a reference, or the handlers would change a copy. An unknown job
    // is refused before an entry is made for it. The handlers capture this lambda by value, as it
    // is gone when teach_groups returns.
    const auto groups_of = [this](const Request &call) -> Texts & { return groups_[jobs_.known(call.text("JobID"))]; };
    teach("JOBM_setJobGroup", [groups_of](const Request &call) {
        // Erasing first lets emplace store the new value; without "val" the erase is all that
        // happens.
        groups_of(call).erase(call.text("name"));
        if (call.optional_text("val")) groups_of(call).emplace(call.text("name"), call.text("val"));
    });
    teach("JOBM_getJobGroup", [groups_of](const Request &call) {
        return reply(find_or_refuse(groups_of(call), call.text("name"), TESSARY_RESULT_ITEM_NOT_FOUND));
    });
    teach("JOBM_getJobGroups", [groups_of](const Request &call) { return both_columns(groups_of(call)); });
    teach("JOBM_findJobsByGroup", [this](const Request &call) {
        std::vector<std::string> found;
        for (const auto &[id, groups] : groups_)
            if (const auto group = groups.find(call.text("name")); group != groups.end() && group->second == call.text("val"))
                found.push_back(id);
        return reply(found);
    });
    teach("JOBM_getGroupInfo", [this](const Request &) { return group_info(); });
}

Reply JobLocks::group_info() const
{
    // Turns the map round, from job to name into name to values. If two jobs have "customer" as
    // "A" and a third has it as "B", the answer is one record for "customer" with the values A and
    // B.
    std::map<std::string, std::set<std::string>> values;
    for (const auto &[id, groups] : groups_)
        for (const auto &[name, value] : groups) values[name].insert(value);
    return reply(column(values, [](const auto &group) { return record(group.first, group.second, count_of(group.second)); }));
}

} // namespace printserver
