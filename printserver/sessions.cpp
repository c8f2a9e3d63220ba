#include "sessions.h"

namespace printserver {

Sessions::Sessions(PrintServer &server, std::int32_t first_number) : Service(server), last_(first_number - 1)
{
    teach({"AUTH_verifyPassword", "AUTH_verifyPasswordUTF8"},
          [this](const Request &request) { check(request.text("username"), request.text("password")); });

    // Even the smallest server opens these: a connection's set-up looks for them.
    teach_pair("AUTH_login", "AUTH_logout");
    teach_pair("ACCT_openSession", "ACCT_closeSession");
    teach_pair("ATTR_openSession", "ATTR_closeSession");
    teach_pair("FONT_openSession", "FONT_closeSession");
    teach_pair("FT_openSession", "FT_closeSession");
    teach_pair("JOBM_openSession", "JOBM_closeSession");
    teach_pair("LP_openSession", "LP_closeSession");
}

void Sessions::add_samples() { users.push_back({"operator", "letterpress"}); }

void Sessions::teach_pair(const char *open_call, const char *close_call)
{
    teach(open_call, [this](const Request &request) {
        log_in(request);
        return reply(open(request));
    });
    teach(close_call, [this](const Request &request) { close(request.session()); });
}

void Sessions::check(const std::string &name, const std::string &password) const
{
    const auto held = lock();
    const auto user = std::ranges::find(users, name, &User::name);
    if (user == users.end() || user->password != password) throw Refused{TESSARY_RESULT_ACCESS_DENIED};
}

void Sessions::log_in(const Request &request) const
{
    check(request.optional_text("username").value_or("guest"), request.text("password"));
}

std::int32_t Sessions::open(const Request &request, std::any state)
{
    const auto held = lock();
    open_[++last_] = {request.name(), std::move(state)};
    return last_;
}

void Sessions::close(std::int32_t session)
{
    const auto held = lock();
    open_.erase(session);
}

void Sessions::close_all()
{
    const auto held = lock();
    open_.clear();
}

bool Sessions::is_open(std::int32_t session) const
{
    const auto held = lock();
    return open_.contains(session);
}

std::vector<std::string> Sessions::open_ones() const
{
    const auto held = lock();
    std::vector<std::string> calls;
    for (const auto &[number, session] : open_) calls.push_back(session.opened_by);
    return calls;
}

} // namespace printserver
