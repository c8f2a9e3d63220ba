// To which of the application's calls the library's own belong. Those that a body makes, on its own thread or as steps on
// another, end with the call that has led to them, and can keep it from being repeated.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "services/ticket_id.h"

namespace zorp10 {

// One run of a body by its retry layer, for as long as it lives.
class BodyRun {
public:
    explicit BodyRun(const TicketId &ticket); // whose cancel ends the waiting of the body's calls
    ~BodyRun();
    BodyRun(const BodyRun &) = delete;
    BodyRun &operator=(const BodyRun &) = delete;

    bool went_out() const { return went_out_; } // a request that must not be repeated, made on this thread
    bool repeatable() const { return repeatable_; }

    // For a call that finds its connection down. True once a call that it works for has been cancelled, and the connection has
    // stayed down for the grace since. That time runs once for all calls that work for it, until the server answers one of them.
    bool has_outlasted(std::chrono::seconds grace, const TessaryServerHandle *handle) const;

    // What this thread's remote calls tell the runs that they work for.
    static void note_request();
    static void note_answer(const TessaryServerHandle *handle);
    static void note_vain_wait(int32 connection);

    // For a call that is about to ask a server. True once a call that it works for has been cancelled and has waited in vain for
    // that server, which still keeps silent: waiting again would only put off the end.
    static bool waits_no_more_for(int32 connection);

private:
    friend void forbid_repetition();
    friend void forbid_any_repetition();
    friend void keep_for_repetition(std::shared_ptr<void> thing);

    using Clock = std::chrono::steady_clock;

    const TicketId ticket_;
    BodyRun *const outer_;
    const std::thread::id thread_ = std::this_thread::get_id();
    bool went_out_ = false;
    std::atomic<bool> repeatable_ = true;
    std::atomic<int32> silent_ = 0; // the connection over which one of its calls has waited in vain
    std::shared_ptr<void> kept_;

    std::mutex outage_lock_;
    std::atomic<const TessaryServerHandle *> down_ = nullptr; // first found so after the cancel
    Clock::time_point down_since_;
};

// What a thread makes its calls for: a run of a body, or at first the application itself.
struct Caller {
    BodyRun *run = nullptr;
    bool needs_whole_answers = false; // see WholeAnswers
    bool needs_whole_files = false;   // see WholeFiles

    static const Caller &current();
};

// While it lives, this thread's calls are that caller's.
class OnBehalfOf {
public:
    explicit OnBehalfOf(const Caller &caller);
    ~OnBehalfOf();
    OnBehalfOf(const OnBehalfOf &) = delete;
    OnBehalfOf &operator=(const OnBehalfOf &) = delete;

private:
    const Caller before_;
};

// A ticket of a body's own. The call that this thread starts on it has this thread's caller, so it must end before the body does.
class StepTicket {
public:
    StepTicket();
    ~StepTicket();
    StepTicket(const StepTicket &) = delete;
    StepTicket &operator=(const StepTicket &) = delete;

    TessaryNBTicket record{.ID = -1, .server_handle = nullptr};

    // For a call that is about to start. NULL: the ticket is the application's.
    static const Caller *hand_on_caller(const TessaryNBTicket *record);

private:
    Caller caller_;
    StepTicket *next_; // of this thread
};

} // namespace zorp10
