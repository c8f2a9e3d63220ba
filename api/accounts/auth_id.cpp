// Auth ids: the texts under which the server's directory knows users and groups. One is "name" or, in an LDAP domain,
// "domain/:name", with each "/" of either part written twice.
#include <cstring>
#include <string>

#include "api/shared/attributes.h"
#include "services/call.h"

using namespace zorp10;

namespace {

constexpr std::size_t longest_text = 1023; // of an auth id and of each part of one

// "a/b" becomes "a//b". With that, a "/:" inside a part can't be taken for the separator: "a/:b"
// is written "a//:b".
void append_doubled(std::string &id, const char *part)
{
    for (; *part; ++part) id.append(*part == '/' ? 2 : 1, *part);
}

// NULL: no name, or too long.
CoreBlock encode(const char *domain, const char *name)
{
    if (!name || !*name) return nullptr;
    std::string id;
    // An empty domain is the same as none. Domain "corp/eu" and name "ann" give "corp//eu/:ann".
    if (domain && *domain) {
        append_doubled(id, domain);
        id += "/:";
    }
    append_doubled(id, name);
    // The limit counts the doubled slashes: a name of 600 slashes grows to 1200 bytes and gives
    // NULL.
    return CoreBlock(id.size() > longest_text ? nullptr : tessary_core_strdup(id.c_str()));
}

struct Parts {
    std::string domain;
    std::string name;
};

// The reverse of encode: "corp//eu/:ann" gives domain "corp/eu" and name "ann". Both parts empty
// means that the id can't be used.
Parts decode(const char *id)
{
    std::string first;
    std::string second;
    std::string *part = &first;
    for (; *id; ++id) {
        // Just the first "/:" separates; a later one belongs to the name. In "a//:b" the first
        // slash is followed by another, so the pair is consumed below and the ":" is plain text,
        // which gives the name "a/:b".
        if (id[0] == '/' && id[1] == ':' && part == &first) {
            part = &second;
            ++id;
            continue;
        }
        if (id[0] == '/' && id[1] == '/') ++id;
        *part += *id;
    }
    // Without a separator the text collected first is the name. "corp/:" also ends up as the name
    // "corp", while "/:ann" gives nothing.
    if (first.size() > longest_text || second.size() > longest_text || first.empty()) return {};
    return second.empty() ? Parts{"", first} : Parts{first, second};
}

char *copy_unless_empty(const std::string &text) { return text.empty() ? nullptr : tessary_core_strdup(text.c_str()); }

bool is_marked_ldap(const TessaryAttributes *attributes)
{
    const auto kind = last_entry(attributes, "AuthenticationType");
    return kind && kind->value && std::strcmp(kind->value, "ldap") == 0;
}

// The domain as the server writes it. NULL: it doesn't say.
Text resolve(TessaryServerHandle *server_handle, const char *domain)
{
    // The call's result isn't looked at. Whoever asks goes by whether there is a text, and keeps
    // the domain as given if there is none.
    Text resolved;
    if (domain) AUTH_resolveLdapDomain(server_handle, domain, resolved.out(), nullptr);
    return resolved;
}

} // namespace

void trpc_blocking_AUTH_setLdapNameEx(const char *name, const char *domain, char **auth_id)
{
    if (auth_id) *auth_id = encode(domain, name).release();
}

void trpc_blocking_AUTH_getLdapNameEx(const char *auth_id, char **name, char **domain)
{
    const Parts parts = auth_id ? decode(auth_id) : Parts{};
    if (name) *name = copy_unless_empty(parts.name);
    if (domain) *domain = copy_unless_empty(parts.domain);
}

TessaryResult trpc_blocking_AUTH_getAuthID(const char *id, const char *domain, TessaryAuthType type, TessaryAttributes *attr,
                                           char **auth_id, TessaryAuthType *auth_type, TessaryNBTicket *)
{
    if (!id || !*id || !auth_id) return TESSARY_RESULT_BAD_PARAM;
    // The attribute list can make any type LDAP, but the value must be exactly "ldap", in small
    // letters.
    const bool is_ldap = type == TESSARY_AUTH_TYPE_LDAP || is_marked_ldap(attr);
    const bool has_id = is_ldap || type == TESSARY_AUTH_TYPE_USER || type == TESSARY_AUTH_TYPE_GROUP;
    // A domain is enough for the reported type to be LDAP: a user "ann" with domain "corp" is
    // reported so, though the type passed in was that of a user.
    if (auth_type) *auth_type = is_ldap || (domain && *domain) ? TESSARY_AUTH_TYPE_LDAP : type;
    *auth_id = has_id ? encode(domain, id).release() : nullptr;
    return *auth_id ? TESSARY_RESULT_OK : TESSARY_RESULT_BAD_PARAM;
}

TessaryResult trpc_blocking_AUTH_getAuthIDEx(TessaryServerHandle *server_handle, const char *id, const char *domain,
                                             TessaryAuthType type, TessaryAttributes *attr, char **auth_id,
                                             TessaryAuthType *auth_type, TessaryNBTicket *)
{
    // Held in a variable because the call below borrows its text.
    const Text resolved = resolve(server_handle, domain);
    return trpc_blocking_AUTH_getAuthID(id, resolved ? resolved.get() : domain, type, attr, auth_id, auth_type, nullptr);
}

TessaryResult trpc_blocking_AUTH_getAuthIDAndType(TessaryServerHandle *, const char *id, const char *domain, TessaryAuthType type,
                                                  TessaryAttributes *attr, char **auth_id, TessaryAuthType *auth_type,
                                                  TessaryNBTicket *)
{
    return trpc_blocking_AUTH_getAuthID(id, domain, type, attr, auth_id, auth_type, nullptr);
}
