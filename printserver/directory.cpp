#include "directory.h"

namespace printserver {

namespace {

using Key = Directory::Key;
using Table = std::map<std::string, std::string>;

const Table application_keys{{"Imposer", "quarto"}, {"Job Monitor", "octavo"}};
const std::vector<std::string> authentication_types{"local", "ldap", "sso"};
const std::string own_domain = "print.example";
const Table domain_spellings{{"print", own_domain}, {"sales", "sales.example"}, {"SALES", "sales.example"}};

TessaryAuthType known_type(std::int64_t type)
{
    if (type <= TESSARY_AUTH_TYPE_NONE || type >= TESSARY_AUTH_TYPE_MAX) throw Refused{TESSARY_RESULT_AUTH_INVALID_TYPE};
    return static_cast<TessaryAuthType>(type);
}

Key key_of(const Value &name, const Value &type)
{
    Key key{name.text, known_type(type.number)};
    return key.name.empty() ? throw Refused{TESSARY_RESULT_BAD_PARAM} : key;
}

Key key_of(const Request &request, std::string_view name = "name", std::string_view type = "type")
{
    return key_of(request[name], request[type]);
}

// Where a type chooses among entries, "none" chooses all.
auto of_type(std::int64_t wanted)
{
    if (wanted != TESSARY_AUTH_TYPE_NONE) known_type(wanted);
    return [wanted](const Key &key) { return wanted == TESSARY_AUTH_TYPE_NONE || key.type == wanted; };
}

} // namespace

Directory::Directory(PrintServer &server) : Service(server)
{
    teach_entries();
    teach_members();
    teach_lists();
    teach_rights();
    teach_domains();
}

void Directory::add_samples()
{
    const Key user{"operator", TESSARY_AUTH_TYPE_USER};
    const Key group{"Operators", TESSARY_AUTH_TYPE_GROUP};
    put({"guest", TESSARY_AUTH_TYPE_USER}, {.flags = TESSARY_AUTH_FLAG_LOCKED | TESSARY_AUTH_FLAG_DEFAULT});
    put(user, {.attributes = {{"AuthenticationType", "local"}}});
    put(group, {.flags = TESSARY_AUTH_FLAG_DEFAULT, .members = {user}});
    put({"Manage jobs", TESSARY_AUTH_TYPE_RIGHT}, {.flags = TESSARY_AUTH_FLAG_LOCKED, .members = {group}});
}

void Directory::put(const Key &key, Entry entry)
{
    const auto held = lock();
    entries_[key] = std::move(entry);
}

void Directory::teach_entries()
{
    teach("AUTH_create", [this](const Request &call) {
        if (entries_.contains(key_of(call))) throw Refused{TESSARY_RESULT_AUTH_ITEM_EXISTS};
        store(key_of(call), std::nullopt);
    });
    teach("AUTH_delete", [this](const Request &call) { erase(existing(key_of(call))); });
    teach("AUTH_getAttributes", [this](const Request &call) { return reply(entry(key_of(call)).attributes); });
    teach("AUTH_setAttributes", [this](const Request &call) { store(existing(key_of(call)), call.attributes("attrs")); });
}

void Directory::teach_members()
{
    teach({"AUTH_add", "AUTH_remove"}, [this](const Request &call) {
        const Key member = existing(key_of(call, "src_name", "src_type"));
        set_member(key_of(call, "dst_name", "dst_type"), member, call.name() == "AUTH_add");
    });
    teach("AUTH_addAndCreateWithAttributes", [this](const Request &call) {
        const Key holder = existing(key_of(call, "dst_auth_id", "dst_auth_type"));
        const Key member = key_of(call, "src_auth_id", "src_auth_type");
        store(member, call.attributes("attr"));
        set_member(holder, member, true);
    });
    teach("AUTH_clear", [this](const Request &call) {
        const Key holder = key_of(call, "dst_name", "dst_type");
        std::set<Key> members = entry(holder).members;
        std::erase_if(members, of_type(call.number("src_type")));
        set_members(holder, members);
    });
    teach({"AUTH_replace", "AUTH_replaceAndCreateWithAttributes"}, &Directory::replace_members);
}

void Directory::teach_lists()
{
    teach("AUTH_list", [this](const Request &call) { return reply(column(matches(call), &Key::name)); });
    teach("AUTH_listWithAttributes", [this](const Request &call) {
        const std::vector<Key> found = matches(call);
        const auto attributes = [this](const Key &key) { return entry(key).attributes; };
        return reply(column(found, &Key::name), column(found, &Key::type), column(found, attributes));
    });
    teach("AUTH_listWithSelectedAttributes", [this](const Request &call) {
        const std::vector<Key> found = matches(call);
        const auto flags = [this](const Key &key) { return entry(key).flags; };
        const auto attributes = [&](const Key &key) { return entry(key).attributes.masked(call.attributes("name_mask_attr")); };
        return reply(column(found, &Key::name), column(found, &Key::type), column(found, flags), column(found, attributes));
    });
    // A query is the key of an attribute: does one of the entries have it?
    teach("AUTH_query", [this](const Request &call) {
        const auto has_it = [&](const Key &key) { return entry(key).attributes.find(call.text("query_string")) != nullptr; };
        if (std::ranges::none_of(matches(call), has_it)) throw Refused{TESSARY_RESULT_AUTH_ITEM_NOT_FOUND};
    });
}

void Directory::teach_rights()
{
    answer("AUTH_getAuthenticationTypes", reply(authentication_types));
    teach("AUTH_validateUser", [this](const Request &call) { rights_of(call.text("username")); });
    teach("AUTH_getUserRights", [this](const Request &call) { return reply(rights_of(call.text("username"))); });
    teach("AUTH_checkApplicationRights", [this](const Request &call) {
        const auto application = application_keys.find(call.text("application_name"));
        const bool is_known = application != application_keys.end() && application->second == call.text("application_key");
        if (!is_known || std::ranges::count(rights_of(call.text("username")), call.text("right_name")) == 0)
            throw Refused{TESSARY_RESULT_ACCESS_DENIED};
    });
}

void Directory::teach_domains()
{
    answer("AUTH_getServerLdapDomain", reply(own_domain));
    teach("AUTH_resolveLdapDomain", [](const Request &call) {
        return reply(find_or_refuse(domain_spellings, call.text("ldap_domain"), TESSARY_RESULT_AUTH_ITEM_NOT_FOUND));
    });
}

Directory::Entry &Directory::entry(const Key &key) { return find_or_refuse(entries_, key, TESSARY_RESULT_AUTH_ITEM_NOT_FOUND); }

Key Directory::existing(Key key)
{
    entry(key);
    return key;
}

// A mask is a whole name or "*". Without a container the whole directory is searched.
std::vector<Key> Directory::matches(const Request &request)
{
    const std::string &mask = request.text("name_mask");
    const auto has_type = of_type(request.number("name_type"));
    const bool has_container = request.takes("container_name") && request.optional_text("container_name");
    const Entry *const container = has_container ? &entry(key_of(request, "container_name", "container_type")) : nullptr;
    std::vector<Key> found;
    for (const auto &[key, one] : entries_)
        if ((mask == "*" || mask == key.name) && has_type(key) && (!container || container->members.contains(key)))
            found.push_back(key);
    return found;
}

// Those that hold the user or one of the user's groups. Refuses a name that is no user's.
std::vector<std::string> Directory::rights_of(const std::string &user) const
{
    std::set<Key> acts_as;
    for (const TessaryAuthType type : {TESSARY_AUTH_TYPE_USER, TESSARY_AUTH_TYPE_LDAP, TESSARY_AUTH_TYPE_SSO})
        if (entries_.contains({user, type})) acts_as.insert({user, type});
    if (acts_as.empty()) throw Refused{TESSARY_RESULT_AUTH_ITEM_NOT_FOUND};

    const auto holders = [&](TessaryAuthType type) {
        std::vector<std::string> names;
        for (const auto &[key, holder] : entries_)
            if (key.type == type && std::ranges::any_of(holder.members, [&](const Key &one) { return acts_as.contains(one); }))
                names.push_back(key.name);
        return names;
    };
    for (const std::string &group : holders(TESSARY_AUTH_TYPE_GROUP)) acts_as.insert({group, TESSARY_AUTH_TYPE_GROUP});
    return holders(TESSARY_AUTH_TYPE_RIGHT);
}

// Creates the entry where needed. Attributes that are given replace its own.
void Directory::store(const Key &key, const std::optional<Attributes> &attributes)
{
    const auto [stored, is_new] = entries_.try_emplace(key);
    if (attributes) stored->second.attributes = *attributes;
    if (is_new || attributes) announce(is_new ? TESSARY_AUTH_EVENT_TYPE_NEW : TESSARY_AUTH_EVENT_TYPE_CHANGED, key, key.name);
}

void Directory::erase(const Key &key)
{
    for (const auto &[holder, one] : entries_) set_member(holder, key, false);
    entries_.erase(key);
    announce(TESSARY_AUTH_EVENT_TYPE_DELETED, key, key.name);
}

// The whole list is checked first, so that a refusal changes nothing.
void Directory::replace_members(const Request &request)
{
    const Key holder = existing(key_of(request));
    const bool creates = request.takes("attr");
    std::vector<Key> members;
    for (const Value &name : request["replace_names"].items) {
        const Key member = key_of(name, request["replace_types"].items.at(members.size()));
        members.push_back(creates ? member : existing(member));
    }
    for (std::size_t i = 0; creates && i < members.size(); ++i) {
        const std::vector<Value> &lists = request["attr"].items;
        store(members[i], i < lists.size() ? Attributes::from(lists[i]) : std::nullopt);
    }
    set_members(holder, {members.begin(), members.end()});
}

void Directory::set_members(const Key &holder, const std::set<Key> &members)
{
    for (const Key &former : std::set(entry(holder).members)) set_member(holder, former, members.contains(former));
    for (const Key &member : members) set_member(holder, member, true);
}

// What is so already is neither an error nor news.
void Directory::set_member(const Key &holder, const Key &member, bool belongs)
{
    std::set<Key> &members = entry(holder).members;
    const bool changed = belongs ? members.insert(member).second : members.erase(member) > 0;
    if (!changed) return;
    announce(belongs ? TESSARY_AUTH_EVENT_TYPE_ITEM_ADDED : TESSARY_AUTH_EVENT_TYPE_ITEM_REMOVED, holder,
             ended("name", holder.name, "member", member.name, "type", std::to_string(member.type)));
}

void Directory::announce(TessaryAuthEventType change, const Key &of, const std::string &data)
{
    push_event(event_class, change, of.type, 0, data);
}

} // namespace printserver
