// The server's users and their sessions, for all services. A session belongs to no connection: it stays open until it is
// closed, also over a reconnection.
#pragma once

#include <any>
#include <map>

#include "service.h"

namespace printserver {

class Sessions : public Service {
public:
    using User = PrintServer::User;

    explicit Sessions(PrintServer &server);
    void add_samples() override;

    std::vector<User> users{{"guest", ""}}; // under the services' lock

    // Teaches a pair of calls whose sessions need a login and keep nothing. Other opens and closes are a service's own work,
    // made of what follows.
    void teach_pair(const char *open_call, const char *close_call);

    // Refuses a request whose "username" and "password" aren't those of a user. Without a name it is the guest's.
    void log_in(const Request &request) const;
    std::int32_t open(const Request &request, std::any state = {});
    void close(std::int32_t session);
    void close_all();

    // What the request's session was opened with, for use under the lock. Another service's session is refused.
    template <class State>
    State &state(const Request &request, std::int32_t refusal = TESSARY_RESULT_INVALID_HANDLE)
    {
        const auto session = open_.find(request.session());
        State *const kept = session == open_.end() ? nullptr : std::any_cast<State>(&session->second.state);
        return kept ? *kept : throw Refused{refusal};
    }

    bool is_open(std::int32_t session) const;
    std::vector<std::string> open_ones() const; // each as the call that opened it

private:
    struct Session {
        std::string opened_by;
        std::any state;
    };

    void check(const std::string &name, const std::string &password) const;

    std::map<std::int32_t, Session> open_;
    std::int32_t last_ = 0;
};

} // namespace printserver
