// Auth ids: the texts under which the server's directory knows users and groups. One is "name" or, in an LDAP domain,
// "domain/:name", with each "/" of either part written twice.
#include <string>

#include "api/shared/attributes.h"
#include "api/shared/texts.h"

using namespace zorp10;

namespace {

constexpr std::size_t longest_text = 1023; // of an auth id and of each part of one

void append_doubled(std::string &id, const char *part)
{
    for (; *part; ++part) id.append(*part == '/' ? 2 : 1, *part);
}

// NULL: no name, or too long.
Text encode(const char *domain, const char *name)
{
    if (is_blank(name)) return nullptr;
    std::string id;
    if (!is_blank(domain)) {
        append_doubled(id, domain);
        id += "/:";
    }
    append_doubled(id, name);
    return id.size() > longest_text ? nullptr : new_text(id);
}

struct Parts {
    Text domain;
    Text name;
};

// Nothing: no id, or a part is too long. An id whose first part is empty is accepted, but has no parts.
std::optional<Parts> decode(const char *id)
{
    if (!id) return std::nullopt;
    std::string first;
    std::string second;
    std::string *part = &first;
    for (; *id; ++id) {
        if (id[0] == '/' && id[1] == ':' && part == &first) {
            part = &second;
            ++id;
            continue;
        }
        if (id[0] == '/' && id[1] == '/') ++id;
        *part += *id;
    }
    if (first.size() > longest_text || second.size() > longest_text) return std::nullopt;
    if (first.empty()) return Parts{};
    if (second.empty()) return Parts{nullptr, new_text(first)};
    Text domain = new_text(first);
    return Parts{std::move(domain), new_text(second)};
}

TessaryResult encode_into(const char *domain, const char *name, char **id_place)
{
    clear(id_place);
    Text id = encode(domain, name);
    if (!id) return TESSARY_RESULT_BAD_PARAM;
    id.hand_to(id_place);
    return TESSARY_RESULT_OK;
}

TessaryResult decode_into(const char *id, char **domain_place, char **name_place)
{
    clear(domain_place, name_place);
    std::optional<Parts> parts = decode(id);
    if (!parts) return TESSARY_RESULT_BAD_PARAM;
    parts->domain.hand_to(domain_place);
    parts->name.hand_to(name_place);
    return TESSARY_RESULT_OK;
}

// The length of a conversion's lists. 0: it is refused.
std::size_t length_of(const int32 *count) { return count && *count > 0 ? static_cast<std::size_t>(*count) : 0; }

bool is_marked_ldap(const TessaryAttributes *attributes)
{
    const auto kind = last_entry(attributes, "AuthenticationType");
    return kind && are_equal(kind->value, "ldap");
}

// A domain as the server writes it, or as it was given when the server doesn't say. An empty text says nothing: without a domain
// its user would be the local one of the same name.
class ResolvedDomain {
public:
    ResolvedDomain(TessaryServerHandle *server_handle, const char *given) : given_(given)
    {
        if (given) AUTH_resolveLdapDomain(server_handle, given, servers_.out(), nullptr);
    }
    const char *text() const { return is_blank(servers_.get()) ? given_ : servers_.get(); }

private:
    const char *const given_;
    Owned<char, tessary_free> servers_;
};

} // namespace

TessaryResult trpc_blocking_AUTH_setLdapName(TessaryServerHandle *server_handle, const char *ldap_name, const char *ldap_domain,
                                             char **name, TessaryNBTicket *)
{
    const ResolvedDomain resolved(server_handle, ldap_domain);
    return encode_into(resolved.text(), ldap_name, name);
}

void trpc_blocking_AUTH_setLdapNameEx(const char *name, const char *domain, char **auth_id)
{
    encode_into(domain, name, auth_id);
}

TessaryResult trpc_blocking_AUTH_setLdapNames(TessaryServerHandle *, char **ldap_names, char **ldap_domains, char ***names,
                                              int32 *num_names, TessaryNBTicket *)
{
    const std::size_t length = length_of(num_names);
    if (!ldap_names || !ldap_domains || !names || length == 0) return TESSARY_RESULT_BAD_PARAM;
    clear(names);
    auto ids = OwnedArray<char *>::of_zeros(length);
    for (std::size_t i = 0; i < length; ++i) encode_into(ldap_domains[i], ldap_names[i], &ids[i]);
    ids.hand_to(names);
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_AUTH_getLdapName(TessaryServerHandle *, const char *name, char **ldap_name, char **ldap_domain,
                                             TessaryNBTicket *)
{
    return decode_into(name, ldap_domain, ldap_name);
}

void trpc_blocking_AUTH_getLdapNameEx(const char *auth_id, char **name, char **domain) { decode_into(auth_id, domain, name); }

TessaryResult trpc_blocking_AUTH_getLdapNames(TessaryServerHandle *, char **names, char ***ldap_names, char ***ldap_domains,
                                              int32 *num_names, TessaryNBTicket *)
{
    const std::size_t length = length_of(num_names);
    if (!names || !ldap_names || !ldap_domains || length == 0) return TESSARY_RESULT_BAD_PARAM;
    clear(ldap_names, ldap_domains);
    auto found_domains = OwnedArray<char *>::of_zeros(length);
    auto found_names = OwnedArray<char *>::of_zeros(length);
    TessaryResult of_the_last = TESSARY_RESULT_OK;
    for (std::size_t i = 0; i < length; ++i) of_the_last = decode_into(names[i], &found_domains[i], &found_names[i]);
    found_domains.hand_to(ldap_domains);
    found_names.hand_to(ldap_names);
    return of_the_last;
}

TessaryResult trpc_blocking_AUTH_getAuthID(const char *id, const char *domain, TessaryAuthType type, TessaryAttributes *attr,
                                           char **auth_id, TessaryAuthType *auth_type, TessaryNBTicket *)
try {
    if (is_blank(id) || !auth_id) return TESSARY_RESULT_BAD_PARAM;
    clear(auth_id);
    const bool is_ldap = type == TESSARY_AUTH_TYPE_LDAP || is_marked_ldap(attr);
    const bool has_id = is_ldap || type == TESSARY_AUTH_TYPE_USER || type == TESSARY_AUTH_TYPE_GROUP;
    if (auth_type) *auth_type = is_ldap || !is_blank(domain) ? TESSARY_AUTH_TYPE_LDAP : type;
    return has_id ? encode_into(domain, id, auth_id) : TESSARY_RESULT_BAD_PARAM;
} catch (const std::bad_alloc &) {
    return TESSARY_RESULT_BAD_PARAM; // callers know one result for "no id", whatever the reason
}

TessaryResult trpc_blocking_AUTH_getAuthIDEx(TessaryServerHandle *server_handle, const char *id, const char *domain,
                                             TessaryAuthType type, TessaryAttributes *attr, char **auth_id,
                                             TessaryAuthType *auth_type, TessaryNBTicket *)
{
    const ResolvedDomain resolved(server_handle, domain);
    return trpc_blocking_AUTH_getAuthID(id, resolved.text(), type, attr, auth_id, auth_type, nullptr);
}

TessaryResult trpc_blocking_AUTH_getAuthIDAndType(TessaryServerHandle *, const char *id, const char *domain, TessaryAuthType type,
                                                  TessaryAttributes *attr, char **auth_id, TessaryAuthType *auth_type,
                                                  TessaryNBTicket *)
{
    return trpc_blocking_AUTH_getAuthID(id, domain, type, attr, auth_id, auth_type, nullptr);
}
