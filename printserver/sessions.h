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

    Sessions(PrintServer &server, std::int32_t first_number);
    void add_samples() override;

    std::vector<User> users{{"guest", ""}}; // under the services' lock

    // The families whose sessions keep nothing are opened and closed here. The others make their own calls of what follows.

    // Refuses a request whose "username" and "password" aren't those of a user. Without a name it is the guest's.
    void log_in(const Request &request) const;
    std::int32_t open(const Request &request, std::any state = {});
    void close(std::int32_t session);
    void close_all();

    // What the session was opened with, for use under the lock. One that is closed, or another service's, is refused.
    template <class State>
    State &state(std::int32_t session, std::int32_t refusal = TESSARY_RESULT_INVALID_HANDLE)
    {
        State *const kept = std::any_cast<State>(&find_or_refuse(open_, session, refusal).state);
        return kept ? *kept : throw Refused{refusal};
    }

    bool is_open(std::int32_t session) const;
    std::vector<std::string> open_ones() const; // each as the call that opened it

private:
    struct Session {
        std::string opened_by;
        std::any state;
    };

    void teach_pair(const char *open_call, const char *close_call);
    void check(const std::string &name, const std::string &password) const;

    std::map<std::int32_t, Session> open_;
    std::int32_t last_;
};

} // namespace printserver
