// The server's users, its user classes, and who is allowed which class on which device.
#include "printserver.h"

#include <algorithm>
#include <mutex>
#include <set>

#include <zorp10/common.h>

namespace printserver {
namespace {

using User = PrintServer::User;
using Arguments = std::vector<Value>;

constexpr std::int64_t devices = 2;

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

struct Accounts {
    std::mutex mutex;
    std::vector<User> users;
    std::vector<Class> classes;
    std::set<Right> rights;
    std::set<std::int64_t> sessions;
    std::int32_t last_session = 0;
};

struct Refused {
    TessaryResult result;
};

template <class Entry>
auto find(std::vector<Entry> &entries, const Value &name)
{
    const auto found = std::ranges::find(entries, name.text, &Entry::name);
    if (found == entries.end()) throw Refused{TESSARY_RESULT_ITEM_NOT_FOUND};
    return found;
}

template <class Entry>
Answer add(std::vector<Entry> &entries, Entry entry)
{
    if (entry.name.empty()) throw Refused{TESSARY_RESULT_BAD_PARAM};
    if (std::ranges::find(entries, entry.name, &Entry::name) != entries.end()) throw Refused{TESSARY_RESULT_ITEM_EXISTS};
    entries.push_back(std::move(entry));
    return Answer::result(TESSARY_RESULT_OK);
}

const Class &class_at(const Accounts &all, const Value &index)
{
    if (index.number < 0 || index.number >= std::ssize(all.classes)) throw Refused{TESSARY_RESULT_ITEM_NOT_FOUND};
    return all.classes[static_cast<std::size_t>(index.number)];
}

std::int64_t device(const Value &index)
{
    if (index.number < 0 || index.number >= devices) throw Refused{TESSARY_RESULT_BAD_DEVICE_INDEX};
    return index.number;
}

// The class is told by its name or its index.
Right right(Accounts &all, const Value &device_index, const Value &which, const Value &user)
{
    const bool by_index = which.kind == Value::Kind::int32;
    const std::string &class_name = by_index ? class_at(all, which).name : find(all.classes, which)->name;
    return {device(device_index), class_name, find(all.users, user)->name};
}

Value text(const std::string &text) { return Value::of(std::string_view(text)); }

// What the caller has room for.
template <class Entry, class Show>
Value column(const std::vector<Entry> &entries, const Value &room, Show show)
{
    std::vector<Value> values;
    for (const Entry &entry : entries)
        if (std::ssize(values) < room.number) values.push_back(show(entry));
    return Value::array(std::move(values));
}

// An answer of columns begins with their length.
Answer columns(std::vector<Value> values)
{
    const Value length = Value::of(static_cast<std::int32_t>(values.front().items.size()));
    values.insert(values.begin(), {Value::of(TESSARY_RESULT_OK), length});
    return Answer::with(std::move(values));
}

Answer user_names(const std::vector<User> &users, const Value &room)
{
    return columns({column(users, room, [](const User &user) { return Value::credential(user.name); })});
}

template <class Entries>
Answer count(const Entries &entries)
{
    return Answer::with({Value::of(static_cast<std::int32_t>(entries.size()))});
}

Answer log_in(Accounts &all, const Value &password, const Value &user)
{
    const auto found = std::ranges::find(all.users, user.text, &User::name);
    const bool valid = found != all.users.end() && found->password == password.text;
    return Answer::result(valid ? TESSARY_RESULT_OK : TESSARY_RESULT_ACCESS_DENIED);
}

Answer verify(Accounts &all, const Arguments &a) { return log_in(all, a.at(0), a.at(1)); }

Answer open_session(Accounts &all, const Arguments &a)
{
    Answer answer = log_in(all, a.at(1), a.at(2));
    if (answer.values[0].number != TESSARY_RESULT_OK) return answer;
    all.sessions.insert(++all.last_session);
    answer.values.push_back(Value::of(all.last_session));
    return answer;
}

Answer close_session(Accounts &all, const Arguments &a)
{
    all.sessions.erase(a.back().number);
    return Answer::result(TESSARY_RESULT_OK);
}

Answer get_password(Accounts &all, const Arguments &a)
{
    return Answer::with({Value::of(TESSARY_RESULT_OK), Value::credential(find(all.users, a.at(1))->password)});
}

Answer set_password(Accounts &all, const Arguments &a)
{
    find(all.users, a.at(1))->password = a.at(0).text;
    return Answer::result(TESSARY_RESULT_OK);
}

Answer need_password(Accounts &all, const Arguments &a)
{
    return columns(
        {column(a.at(2).items, a.at(0), [&](const Value &user) { return Value::of(!find(all.users, user)->password.empty()); })});
}

Answer list_users(Accounts &all, const Arguments &a) { return user_names(all.users, a.at(0)); }

Answer list_users_by_class(Accounts &all, const Arguments &a)
{
    std::vector<User> users = all.users;
    std::erase_if(users, [&](const User &user) { return !all.rights.contains(right(all, a.at(3), a.at(2), text(user.name))); });
    return user_names(users, a.at(0));
}

Answer class_info(Accounts &all, const Arguments &a)
{
    const Class &one = class_at(all, a.at(3));
    return Answer::with({Value::of(TESSARY_RESULT_OK), text(one.long_description), text(one.short_description), text(one.name)});
}

Answer class_info_all(Accounts &all, const Arguments &a)
{
    const auto texts = [&](std::string Class::*member) {
        return column(all.classes, a.at(0), [member](const Class &one) { return text(one.*member); });
    };
    return columns({texts(&Class::long_description), texts(&Class::short_description), texts(&Class::name)});
}

Answer check_access(Accounts &all, const Arguments &a)
{
    return Answer::with({Value::of(TESSARY_RESULT_OK), Value::of(all.rights.contains(right(all, a.at(3), a.at(2), a.at(1))))});
}

Answer check_access_all(Accounts &all, const Arguments &a)
{
    return columns({column(all.classes, a.at(0), [&](const Class &one) {
        return Value::of(all.rights.contains(right(all, a.at(3), text(one.name), a.at(2))));
    })});
}

Answer set_access(Accounts &all, const Arguments &a)
{
    const Right changed = right(all, a.at(3), a.at(2), a.at(1));
    if (a.at(0).number)
        all.rights.insert(changed);
    else
        all.rights.erase(changed);
    return Answer::result(TESSARY_RESULT_OK);
}

Answer create_user(Accounts &all, const Arguments &a) { return add(all.users, User{a.at(1).text, a.at(0).text}); }

Answer delete_user(Accounts &all, const Arguments &a)
{
    all.users.erase(find(all.users, a.at(0)));
    std::erase_if(all.rights, [&](const Right &right) { return right.user == a.at(0).text; });
    return Answer::result(TESSARY_RESULT_OK);
}

Answer create_class(Accounts &all, const Arguments &a)
{
    return add(all.classes, Class{a.at(2).text, a.at(1).text, a.at(0).text});
}

Answer delete_class(Accounts &all, const Arguments &a)
{
    all.classes.erase(find(all.classes, a.at(0)));
    std::erase_if(all.rights, [&](const Right &right) { return right.class_name == a.at(0).text; });
    return Answer::result(TESSARY_RESULT_OK);
}

struct Call {
    const char *name;
    Answer (*work)(Accounts &, const Arguments &);
};

constexpr Call open_calls[] = {
    {"AUTH_login", open_session},
    {"ACCT_openSession", open_session},
    {"ATTR_openSession", open_session},
    {"FONT_openSession", open_session},
    {"FT_openSession", open_session},
    {"JOBM_openSession", open_session},
    {"LP_openSession", open_session},
    {"AUTH_verifyPassword", verify},
    {"AUTH_verifyPasswordUTF8", verify},
    {"AUTH_getPassword", get_password},
    {"AUTH_needPassword", need_password},
    {"AUTH_getNumClasses", [](Accounts &all, const Arguments &) { return count(all.classes); }},
    {"AUTH_getClassInfo", class_info},
    {"AUTH_getClassInfoAll", class_info_all},
};

constexpr Call session_calls[] = {
    {"AUTH_logout", close_session},
    {"ACCT_closeSession", close_session},
    {"ATTR_closeSession", close_session},
    {"FONT_closeSession", close_session},
    {"FT_closeSession", close_session},
    {"JOBM_closeSession", close_session},
    {"LP_closeSession", close_session},
    {"AUTH_setPassword", set_password},
    {"AUTH_getNumUsers", [](Accounts &all, const Arguments &) { return count(all.users); }},
    {"AUTH_getUserList", list_users},
    {"AUTH_getUserListByClass", list_users_by_class},
    {"AUTH_checkAccessByName", check_access},
    {"AUTH_checkAccessByIndex", check_access},
    {"AUTH_checkAccessAll", check_access_all},
    {"AUTH_setAccessByName", set_access},
    {"AUTH_setAccessByIndex", set_access},
    {"AUTH_createUser", create_user},
    {"AUTH_deleteUser", delete_user},
    {"AUTH_createClass", create_class},
    {"AUTH_deleteClass", delete_class},
};

} // namespace

void PrintServer::set_users(std::vector<User> users)
{
    const auto accounts = std::make_shared<Accounts>();
    accounts->users = std::move(users);
    const auto teach_call = [&](const Call &call, bool in_session) {
        teach(call.name, [accounts, work = call.work, in_session](const Received &received) {
            const std::lock_guard lock(accounts->mutex);
            if (in_session && !accounts->sessions.contains(received.arguments.at(received.arguments.size() - 1).number))
                return Answer::result(TESSARY_RESULT_INVALID_HANDLE);
            try {
                return work(*accounts, received.arguments);
            } catch (const Refused &refused) {
                return Answer::result(refused.result);
            }
        });
    };
    for (const Call &call : open_calls) teach_call(call, false);
    for (const Call &call : session_calls) teach_call(call, true);
}

} // namespace printserver
