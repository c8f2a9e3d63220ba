// The directory of users, groups, scopes and rights, and what it allows to whom. Every change is pushed to those who listen.
#pragma once

#include <map>
#include <set>

#include <zorp10/auth.h>

#include "service.h"

namespace printserver {

class Directory : public Service {
public:
    static constexpr std::int32_t event_class = 68916;

    struct Key {
        std::string name;
        TessaryAuthType type;
        auto operator<=>(const Key &) const = default;
    };
    struct Entry {
        std::int32_t flags = TESSARY_AUTH_FLAG_OPEN;
        Attributes attributes{};
        std::set<Key> members{}; // all of them are entries
    };

    explicit Directory(PrintServer &server);
    void add_samples() override;

    void put(const Key &key, Entry entry); // pushes nothing

private:
    void teach_entries();
    void teach_members();
    void teach_lists();
    void teach_rights();
    void teach_domains();

    Entry &entry(const Key &key);
    Key existing(Key key);
    std::vector<Key> matches(const Request &request);
    std::vector<std::string> rights_of(const std::string &user) const;

    void store(const Key &key, const std::optional<Attributes> &attributes);
    void erase(const Key &key);
    void replace_members(const Request &request);
    void set_members(const Key &holder, const std::set<Key> &members);
    void set_member(const Key &holder, const Key &member, bool belongs);
    void announce(TessaryAuthEventType change, const Key &of, const std::string &data);

    std::map<Key, Entry> entries_;
};

} // namespace printserver
