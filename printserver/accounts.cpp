/*
 * Answers the AUTH calls from three collections: users, classes, and a set of rights that join a
 * device, a class name and a user name. The constructor teaches the service a handler for each
 * call, and the handlers find their user or class through shared helpers that throw Refused when
 * there is none. A right exists in the set exactly while access is allowed. Because rights refer
 * to names, deleting a user or class must also delete its rights.
 */
#include "accounts.h"

namespace printserver {

namespace {

// Device indexes run from 0 to 1; right() refuses others.
constexpr std::int64_t devices = 2;

// Gives an iterator, so that callers can erase the entry as well as read it. It is valid only
// until the vector next grows or loses an entry.
template <class Entry>
auto named(std::vector<Entry> &entries, const std::string &name)
{
    const auto found = std::ranges::find(entries, name, &Entry::name);
    if (found == entries.end()) throw Refused{TESSARY_RESULT_ITEM_NOT_FOUND};
    return found;
}

// Keeps names unique and not empty, which is what lets named() stop at the first match. Both
// checks come before the push, so a refused entry leaves the list as it was.
template <class Entry>
void add(std::vector<Entry> &entries, Entry entry)
{
    if (entry.name.empty()) throw Refused{TESSARY_RESULT_BAD_PARAM};
    if (std::ranges::count(entries, entry.name, &Entry::name)) throw Refused{TESSARY_RESULT_ITEM_EXISTS};
    entries.push_back(std::move(entry));
}

// These calls answer a number in place of a result.
Reply count(const auto &entries) { return {count_of(entries)}; }

} // namespace

// users_ is a reference to the list in Sessions, so users created, deleted or given a new password
// here change there at once.
Accounts::Accounts(PrintServer &server, Sessions &sessions) : Service(server), users_(sessions.users)
{
    teach_users();
    teach_classes();
    teach_rights();
}

// Takes the lock because it replaces all three collections together; a call handled in between
// could otherwise see old rights beside new users.
void Accounts::start_over(std::vector<User> users)
{
    const auto held = lock();
    users_ = std::move(users);
    classes_.clear();
    rights_.clear();
}

void Accounts::teach_users()
{
    teach("AUTH_getNumUsers", [this](const Request &) { return count(users_); });
    teach("AUTH_getUserList", [this](const Request &) { return reply(column(users_, &User::name)); });
    teach("AUTH_getPassword", [this](const Request &call) { return reply(user_of(call).password); });
    teach("AUTH_setPassword", [this](const Request &call) { user_of(call).password = call.text("password"); });
    // One unknown name refuses the whole call, not just its own entry.
    teach("AUTH_needPassword", [this](const Request &call) {
        return reply(column(call.texts("usernames"), [&](const auto &name) { return !named(users_, name)->password.empty(); }));
    });
    teach("AUTH_createUser", [this](const Request &call) { add(users_, {call.text("username"), call.text("password")}); });
    teach("AUTH_deleteUser", [this](const Request &call) {
        // The lookup throws for an unknown user before any right is touched. Without the second
        // step, a later user of the same name would inherit the old rights.
        users_.erase(named(users_, call.text("username")));
        std::erase_if(rights_, [&](const Right &right) { return right.user == call.text("username"); });
    });
}

void Accounts::teach_classes()
{
    teach("AUTH_getNumClasses", [this](const Request &) { return count(classes_); });
    teach("AUTH_getClassInfo", [this](const Request &call) {
        const Class &one = class_of(call);
        return reply(one.name, one.short_description, one.long_description);
    });
    teach("AUTH_getClassInfoAll", [this](const Request &) {
        return reply(column(classes_, &Class::name), column(classes_, &Class::short_description),
                     column(classes_, &Class::long_description));
    });
    teach("AUTH_createClass", [this](const Request &call) {
        add(classes_, {call.text("classname"), call.text("short_description"), call.text("long_description")});
    });
    teach("AUTH_deleteClass", [this](const Request &call) {
        // Later classes move down one index: after deleting class 1 of 0, 1 and 2, the old class 2
        // is class 1. Rights are unaffected by the move, as they hold names.
        classes_.erase(named(classes_, call.text("classname")));
        std::erase_if(rights_, [&](const Right &right) { return right.class_name == call.text("classname"); });
    });
}

void Accounts::teach_rights()
{
    teach("AUTH_getUserListByClass", [this](const Request &call) {
        std::vector<std::string> names;
        for (const User &user : users_)
            if (rights_.contains(right(call, class_of(call), user))) names.push_back(user.name);
        return reply(names);
    });
    teach({"AUTH_checkAccessByName", "AUTH_checkAccessByIndex"},
          [this](const Request &call) { return reply(rights_.contains(right(call, class_of(call), user_of(call)))); });
    teach("AUTH_checkAccessAll", [this](const Request &call) {
        return reply(column(classes_, [&](const Class &one) { return rights_.contains(right(call, one, user_of(call))); }));
    });
    teach({"AUTH_setAccessByName", "AUTH_setAccessByIndex"}, [this](const Request &call) {
        // Device, class and user are all checked here, before the set changes. Allowing twice or
        // forbidding what was never allowed changes nothing.
        const Right changed = right(call, class_of(call), user_of(call));
        if (call.number("allowed"))
            rights_.insert(changed);
        else
            rights_.erase(changed);
    });
}

Accounts::User &Accounts::user_of(const Request &request) { return *named(users_, request.text("username")); }

// A class is told by its index or its name.
const Accounts::Class &Accounts::class_of(const Request &request)
{
    // The call's own parameters decide which way is used, so one handler can serve both the ByName
    // and the ByIndex form.
    if (!request.takes("class_index")) return *named(classes_, request.text("classname"));
    const std::int64_t index = request.number("class_index");
    // With three classes, 0 to 2 pass and 3 is refused. The sign is tested before the cast, which
    // would turn -1 into a huge index.
    if (index < 0 || index >= std::ssize(classes_)) throw Refused{TESSARY_RESULT_ITEM_NOT_FOUND};
    return classes_[static_cast<std::size_t>(index)];
}

Accounts::Right Accounts::right(const Request &request, const Class &to, const User &of)
{
    const std::int64_t device = request.number("device_index");
    if (device < 0 || device >= devices) throw Refused{TESSARY_RESULT_BAD_DEVICE_INDEX};
    // Copies the names, so a right does not depend on the entries staying in place. The order must
    // follow the members of Right: swapped names would still compile.
    return {device, to.name, of.name};
}

} // namespace printserver
