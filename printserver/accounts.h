// The management of the server's users, its user classes, and who is allowed which class on which device.
#pragma once

#include <set>

#include "sessions.h"

namespace printserver {

class Accounts : public Service {
public:
    using User = PrintServer::User;

    Accounts(PrintServer &server, Sessions &sessions);

    void start_over(std::vector<User> users); // with these users, and no classes

private:
    struct Class {
        std::string name;
        std::string short_description;
        std::string long_description;
    };
    struct Right {
        std::int64_t device;
        std::string class_name;
        std::string user;
        auto operator<=>(const Right &) const = default;
    };

    void teach_users();
    void teach_classes();
    void teach_rights();
    User &user_of(const Request &request);
    const Class &class_of(const Request &request);
    static Right right(const Request &request, const Class &to, const User &of);

    std::vector<User> &users_;
    std::vector<Class> classes_;
    std::set<Right> rights_;
};

} // namespace printserver
