// The base of the server's services: how one teaches its calls and pushes its events.
#pragma once

#include <zorp10/common.h>

#include "request.h"

namespace printserver {

// A service teaches the server its calls in its constructor. All services of a server work under one lock, so they can use
// one another freely. A public member takes that lock itself, since tests call it too.
class Service {
public:
    virtual ~Service() = default;
    Service(const Service &) = delete;

    // What the program starts with. Tests begin without it.
    virtual void add_samples() {}

protected:
    using Pace = PrintServer::Pace;

    // One name, or several in braces.
    struct Calls {
        Calls(const char *name) : names{name} {}
        Calls(std::initializer_list<const char *> several) : names(several) {}
        std::vector<const char *> names;
    };

    explicit Service(PrintServer &server, std::int32_t unknown_session = TESSARY_RESULT_INVALID_HANDLE);

    // The work takes a Request and returns a Reply, or nothing for plain success, or throws Refused. A call in a session gets
    // to it only if that session is open. Slow work, which may wait, runs without the lock.
    template <std::invocable<const Request &> Work>
    void teach(const Calls &calls, Work work, Pace pace = Pace::quick)
    {
        if constexpr (std::is_void_v<std::invoke_result_t<Work, const Request &>>)
            teach_work(
                calls, [work](const Request &request) { return work(request), Reply(); }, pace);
        else
            teach_work(calls, std::move(work), pace);
    }
    // The same for a member of the service.
    template <class Member, class Derived>
    void teach(const Calls &calls, Member Derived::*work, Pace pace = Pace::quick)
    {
        teach(calls, std::bind_front(work, static_cast<Derived *>(this)), pace);
    }
    // Always the same answer; at first plain success.
    void answer(const Calls &calls, Reply fixed = {});

    // To every connection that is interested in the class.
    void push_event(std::int32_t code, std::int32_t sub_state, std::int32_t value, std::int32_t index,
                    const std::optional<std::string> &data = {}) const;

    [[nodiscard]] std::unique_lock<std::recursive_mutex> lock() const { return server.lock_services(); }

    PrintServer &server;

private:
    void teach_work(const Calls &calls, const std::function<Reply(const Request &)> &work, Pace pace);

    const std::int32_t unknown_session_;
};

} // namespace printserver
