// How long the library's own calls may take, and whether they are repeated. The handle's fields stay the application's.
#pragma once

#include "services/body_run.h"

namespace zorp10 {

struct Terms {
    int32 seconds = 0;    // above 0: the limit of each call and of its repetitions, in place of the handle's
    bool waits = true;    // for a lost connection to be re-established
    bool insists = false; // also a call that begins while it is down waits for it, for as long as patience_of allows
    int32 grace = 0;      // above 0: for how many seconds they go on waiting after a cancel, in place of the usual few
    int32 connection = 0; // not 0: the only one that they may go over
    // The server only has to be told: one that keeps silent isn't waited for again and again.
    bool unless_silent = false;
    // The calls set up the connection that they go over. Only they get through before it is ready. They don't wait for it and
    // don't keep it from being closed. What other servers have said of their interfaces doesn't count for them, and they leave no
    // such answer behind.
    bool sets_up = false;
};

// While it lives, the calls that this thread runs over the handle have these terms. A call on a ticket runs on another thread.
// What inner terms leave open stays as the outer ones have it.
class CallTerms {
public:
    CallTerms(const TessaryServerHandle *handle, const Terms &terms);
    ~CallTerms();
    CallTerms(const CallTerms &) = delete;
    CallTerms &operator=(const CallTerms &) = delete;

    static Terms of(const TessaryServerHandle *handle);

    // Around an application's callback: its calls are the application's own, and have none of the library's terms.
    class Lifted {
    public:
        Lifted();
        ~Lifted();
        Lifted(const Lifted &) = delete;
        Lifted &operator=(const Lifted &) = delete;

    private:
        const CallTerms *const hidden_;
        const OnBehalfOf application_{{}};
    };

private:
    const TessaryServerHandle *const handle_;
    Terms terms_;
    mutable const CallTerms *outer_;
};

// The time limit of a call that this thread makes now. Below 1: none.
int32 time_limit(TessaryServerHandle *handle);

// The handle's time limit, for a wait that has to end also where the application has set none.
int32 patience_of(TessaryServerHandle *handle);
int32 patience_of(int32 seconds); // the same for a limit that isn't the handle's

} // namespace zorp10
