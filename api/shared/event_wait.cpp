#include "api/shared/event_wait.h"

#include "api/shared/results.h"

namespace zorp10 {

// Until reached() has a result.
template <class Reached>
TessaryResult EventWait::wait(TessaryNBTicket *caller, int32 seconds, Reached reached)
{
    std::optional<TessaryResult> result;
    std::unique_lock held(mutex_);
    const TessaryResult waited = connection_.wait(changed_, held, seconds, [&] {
        result = reached();
        if (!result) result = interruption(caller);
        return result.has_value();
    });
    return result.value_or(waited);
}

TessaryResult EventWait::until_listening(InnerTicket &subscription, TessaryNBTicket *caller)
{
    subscription_ = subscription;
    nb_register_progress_callback(subscription_, wake, this, 1, 0);
    const TessaryResult result = wait(caller, 0, [this] {
        int32 count = 0;
        nb_check_progress(subscription_, nullptr, &count, nullptr);
        return count > 0 ? std::optional(TESSARY_RESULT_OK) : std::nullopt;
    });
    return interruption(caller).value_or(result); // having listened once isn't enough
}

TessaryResult EventWait::await(TessaryNBTicket *caller, int32 seconds)
{
    return wait(caller, seconds, [this] { return outcome(); });
}

void EventWait::end(TessaryResult outcome) { end_after(0, outcome); }

void EventWait::end_after(int32 seconds, TessaryResult outcome)
{
    const std::lock_guard held(mutex_);
    const auto from = Clock::now() + std::chrono::seconds(seconds);
    if (!outcome_ || from < outcome_->from) outcome_ = {from, outcome};
    changed_.notify_all();
}

bool EventWait::has_ended()
{
    const std::lock_guard held(mutex_);
    return outcome().has_value();
}

std::optional<TessaryResult> EventWait::outcome() const
{
    return outcome_ && outcome_->from <= Clock::now() ? std::optional(outcome_->result) : std::nullopt;
}

std::optional<TessaryResult> EventWait::interruption(TessaryNBTicket *caller) const
{
    if (nb_is_canceled(caller)) return TESSARY_RESULT_CANCELED;
    if (!subscription_ || nb_running_work(subscription_) != ZORPCORE_NO_WORK) return std::nullopt;
    TessaryResult result = TESSARY_RESULT_OK;
    nb_check_progress(subscription_, nullptr, nullptr, &result);
    return first_failure(result, TESSARY_RESULT_CONNECTION_FAILED);
}

// When the subscription counts, and at its end.
void EventWait::wake(char *wait)
{
    auto &of = *reinterpret_cast<EventWait *>(wait);
    const std::lock_guard held(of.mutex_);
    of.changed_.notify_all();
}

} // namespace zorp10
