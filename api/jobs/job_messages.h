// What turns a connection's messages into the job events of one subscription.
#pragma once

#include <condition_variable>
#include <map>
#include <mutex>

#include <zorp10/jobm.h>

#include "api/shared/subscription.h"

namespace zorp10 {

namespace job_message {
enum Class : int32 {
    new_job = 68501,
    initial = 68502, // of a list that the server sends by itself; the library never asks for one
    changed = 68503,
    deleted = 68505,
    page_printed = 68506,
    rip_progress = 68507,
    coalesced = 68511,
    raster_progress = 68512,
    redirect_start = 68513,
    redirect_end = 68514,
    page_committed = 68515,
    document_page_printed = 68516,
    list_changed = 68517,
    sheet_fed = 68518
};
} // namespace job_message

// Keeps the event thread waiting, from its beginning until it is given or given up. The first of the two stands.
class HoldBack {
public:
    void give() { end(State::given); }
    void give_up() { end(State::given_up); }
    // False: the event is to be dropped.
    bool wait() const
    {
        std::unique_lock held(mutex_);
        ended_.wait(held, [this] { return state_ != State::holding; });
        return state_ == State::given;
    }

private:
    enum class State { holding, given, given_up };

    void end(State state)
    {
        const std::lock_guard held(mutex_);
        if (state_ == State::holding) state_ = state;
        ended_.notify_all();
    }

    mutable std::mutex mutex_;
    mutable std::condition_variable ended_;
    State state_ = State::holding;
};

// Over which connections the initial list has come. It makes up for what earlier ones have brought: behind it that would be old
// news, and what corrected it may be lost.
struct InitialList {
    int32 locked_over = 0;                                    // 0: there is no list
    std::map<std::string, int32, std::less<>> resumed_over{}; // the jobs that were read after a reconnection

    bool makes_up_for(const zorpcore_event &message, std::string_view job_id) const
    {
        // A deleted job is in the locked list all the same.
        const auto resumed = message.code == job_message::deleted ? resumed_over.end() : resumed_over.find(job_id);
        return message.connection < (resumed == resumed_over.end() ? locked_over : resumed->second);
    }
};

struct JobSubscription {
    TessaryServerHandle *server;
    int32 session_id;
    Subscriber<TessaryJobEvent> subscriber;
    bool coalesces = false;
    TessaryAttributes *filter = nullptr; // the caller's
    bool every_deletion = false;         // passes the filter
    HoldBack hold_back{};                // until the initial list has been delivered
    InitialList list{};
};

} // namespace zorp10

ZORP_BEGIN

void trpc_callback_JOBM_getEvents(zorpcore_event *message, void *subscription);

boolean filter_blocks_event(TessaryJobEvent *event, TessaryAttributes *filter);

// Over the protocol "plq4" a job's ID can change. Tells such an event as a deletion and a new job, and gives 1 if it was one.
int32 plq4_hack_for_lame_id_change_handling(void *subscription, TessaryJobEvent *event);

ZORP_END
