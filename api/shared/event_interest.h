// Events of one class that the server pushes over a connection.
#pragma once

#include "services/call.h"

namespace zorp10 {

// While it lives the server sends the events of the class, and the callback gets them on the connection's event thread, among
// all others that arrive there. At its end the callback neither runs nor will run.
class EventInterest {
public:
    EventInterest(TessaryServerHandle *handle, int32 event_class, zorpcore_event_callback callback, void *state)
        : handle_(handle), uid_(read(handle->uid)), encrypted_(read(handle->encrypted)), class_(event_class), callback_(callback),
          state_(state)
    {
        con_add_callback(uid_, callback_, state_); // first, so that no event is missed
        code_ = con_set_interest(handle_, uid_, class_, 1, 0, encrypted_);
    }
    ~EventInterest()
    {
        con_delete_callback(uid_, callback_, state_);
        con_unset_interest(handle_, uid_, class_, 1, 0, encrypted_);
    }
    EventInterest(const EventInterest &) = delete;
    EventInterest &operator=(const EventInterest &) = delete;

    // Below 0, a code of the core: the server doesn't know of it, and sends nothing before the connection is re-established.
    int32 code() const { return code_; }

private:
    TessaryServerHandle *const handle_;
    const int32 uid_;
    const int32 encrypted_;
    const int32 class_;
    const zorpcore_event_callback callback_;
    void *const state_;
    int32 code_ = 0;
};

} // namespace zorp10
