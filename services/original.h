// The handle of a kept event is a copy, which only stands for its original. The frame puts that in its place, so neither the
// inner layers nor any body ever meets a copy, and it keeps the original from being disconnected meanwhile.
#pragma once

#include <array>
#include <optional>

#include "services/call.h"

namespace zorp10 {

// The handle that a given one stands for, safe to use while this lives. Any but a copy stands for itself, and takes no lock.
class Original {
public:
    enum class Use {
        call,  // a disconnect is refused meanwhile
        moment // a disconnect waits, so nothing may block
    };

    Original(TessaryServerHandle *given, Use use) : given_(given), handle_(given), use_(use)
    {
        if (given && read(given->self) == given && !tessary_get_tshx(given)) look_up();
    }
    ~Original()
    {
        if (is_held()) let_go();
    }
    Original(const Original &) = delete;
    Original &operator=(const Original &) = delete;

    TessaryServerHandle *get() const { return handle_; }
    bool is_gone() const { return given_ && !handle_; }           // it has been disconnected
    bool is_held() const { return handle_ && handle_ != given_; } // for a copy

    // The step to a disconnect. Gives the number of calls on the handle, less the caller's own tickets. With 0 its copies are cut
    // off in the same instant, and none of them uses it any more.
    static int32 claim(TessaryServerHandle *handle, int32 own_tickets);

private:
    void look_up();
    void let_go();
    static int32 count(const TessaryServerHandle *handle, Use use);

    TessaryServerHandle *const given_;
    TessaryServerHandle *handle_;
    const Use use_;
    Original *next_ = nullptr; // among all that are held
};

inline bool is_copy(TessaryServerHandle *handle) { return tessary_original_of(handle) != handle; }

// The handle whose state decides about a call. An unchecked operation gets a copy as it is: it may release it, or refuse it.
inline TessaryServerHandle *checked_connection_of(const Operation &operation, const Slot *arguments)
{
    return operation.unchecked ? nullptr : connection_of(operation, arguments);
}

// A call's arguments as its body gets them: with the original for a copy, and with a stand-in that names the original for a
// session that names a copy. A session that the body opens names the copy in the end.
class BodyArguments {
public:
    BodyArguments(const Operation &operation, const Slot *given, Original::Use use);
    ~BodyArguments();
    BodyArguments(const BodyArguments &) = delete;
    BodyArguments &operator=(const BodyArguments &) = delete;

    const Slot *get() const { return replaced_ ? replaced_->arguments.data() : given_; }
    const Original &carrier() const { return carrier_; }
    bool lack_original() const { return carrier_.is_gone() || other_.is_gone(); }

    // For a body that knows a session by its record's address: the caller's record, if this is a stand-in. On the body's thread.
    static const TessarySessionHandle *callers_record(const TessarySessionHandle *session);

private:
    struct Replaced {
        std::array<Slot, max_parameters> arguments;
        std::array<TessarySessionHandle, max_parameters> sessions; // the stand-ins, each at its parameter's index
        const BodyArguments *outer;
    };

    void replace_copies();
    void deliver_new_sessions() const;

    const Operation &operation_;
    const Slot *const given_;
    const Original carrier_;
    const Original other_;
    std::optional<Replaced> replaced_;
};

} // namespace zorp10
