// From names and domains to auth ids, and back.
#include "connected.h"
#include "server_test.h"

#include <zorp10/auth.h>

using namespace printserver;

namespace {

// An auth id and its parts. Texts may be NULL.
struct AuthId {
    const char *id;
    const char *domain;
    const char *name;
};

constexpr AuthId auth_ids[] = {
    {"sales/:u//1", "sales", "u/1"}, {"a////b", nullptr, "a//b"}, {"corp///:ops", "corp/", "ops"},
    {"corp/://ops", "corp", "/ops"}, {"a//:b", nullptr, "a/:b"},  {"u1", nullptr, "u1"},
};

struct Text {
    char *text = nullptr;
    ~Text() { tessary_free(text); }
};

TEST(AuthIds, LeadToTheirPartsAndBack)
{
    for (const AuthId &each : auth_ids) {
        Text id, domain, name;
        AUTH_setLdapNameEx(each.name, each.domain, &id.text);
        EXPECT_STREQ(id.text, each.id);
        AUTH_getLdapNameEx(each.id, &name.text, &domain.text);
        EXPECT_STREQ(name.text, each.name) << each.id;
        EXPECT_STREQ(domain.text, each.domain) << each.id;
    }
}

TEST(AuthIds, AreReadAsFarAsTheyMakeSense)
{
    const std::string longest(1023, 'n');
    const std::string too_long(1024, 'n');
    const AuthId cases[] = {
        {"a/:b/:c", "a", "b/:c"},
        {"a/b", nullptr, "a/b"},
        {"dom/:", nullptr, "dom"},
        {"/:ops", nullptr, nullptr},
        {"", nullptr, nullptr},
        {nullptr, nullptr, nullptr},
        {longest.c_str(), nullptr, longest.c_str()},
        {too_long.c_str(), nullptr, nullptr},
    };
    for (const AuthId &each : cases) {
        Text domain, name;
        AUTH_getLdapNameEx(each.id, &name.text, &domain.text);
        EXPECT_STREQ(name.text, each.name) << (each.id ? each.id : "NULL");
        EXPECT_STREQ(domain.text, each.domain);
    }
    Text id;
    AUTH_setLdapNameEx((longest.substr(1) + "/").c_str(), nullptr, &id.text);
    EXPECT_EQ(id.text, nullptr);
}

struct Derivation {
    TessaryAuthType type;
    const char *domain;
    const char *marked_as; // the value of its attribute, NULL: none
    const char *id;        // expected, of "u/1"
    TessaryAuthType found_type;
};

TEST(AuthIds, AreDerivedFromAnEntry)
{
    const Derivation cases[] = {
        {TESSARY_AUTH_TYPE_USER, nullptr, nullptr, "u//1", TESSARY_AUTH_TYPE_USER},
        {TESSARY_AUTH_TYPE_USER, "", nullptr, "u//1", TESSARY_AUTH_TYPE_USER},
        {TESSARY_AUTH_TYPE_GROUP, "corp", nullptr, "corp/:u//1", TESSARY_AUTH_TYPE_LDAP},
        {TESSARY_AUTH_TYPE_SCOPE, nullptr, "ldap", "u//1", TESSARY_AUTH_TYPE_LDAP},
        {TESSARY_AUTH_TYPE_SCOPE, nullptr, "LDAP", nullptr, TESSARY_AUTH_TYPE_SCOPE},
        {TESSARY_AUTH_TYPE_SSO, "corp", nullptr, nullptr, TESSARY_AUTH_TYPE_LDAP},
    };
    char first[] = "AuthenticationType", id[] = "u/1", ldap[] = "ldap";
    char *keys[] = {first, first};
    for (const Derivation &each : cases) {
        char *values[] = {ldap, const_cast<char *>(each.marked_as)}; // the last one counts
        TessaryAttributes attributes{.keys = keys, .values = values, .locked = nullptr, .subattrs = nullptr, .num_attributes = 2};
        Text found;
        auto type = TESSARY_AUTH_TYPE_MAX;
        const TessaryResult result = AUTH_getAuthID(id, each.domain, each.type, &attributes, &found.text, &type, nullptr);
        EXPECT_EQ(result, each.id ? TESSARY_RESULT_OK : TESSARY_RESULT_BAD_PARAM);
        EXPECT_STREQ(found.text, each.id);
        EXPECT_EQ(type, each.found_type);
    }
}

TEST(AuthIds, TakeTheDomainAsTheServerWritesIt)
{
    PrintServer server;
    Connected handle(server);
    char id[] = "ops", domain[] = "corp";
    for (const char *expected : {"corp/:ops", "corp.example/:ops"}) {
        Text found;
        EXPECT_EQ(AUTH_getAuthIDEx(handle, id, domain, TESSARY_AUTH_TYPE_LDAP, nullptr, &found.text, nullptr, nullptr), 0);
        EXPECT_STREQ(found.text, expected);
        server.teach("AUTH_resolveLdapDomain", [](const Received &call) {
            return Answer::with({Value::of(0), Value::of(std::string_view(call.arguments.at(1).text + ".example"))});
        });
    }

    Text unresolved;
    TessaryAuthType type = TESSARY_AUTH_TYPE_NONE;
    EXPECT_EQ(AUTH_getAuthIDAndType(handle, id, domain, TESSARY_AUTH_TYPE_USER, nullptr, &unresolved.text, &type, nullptr), 0);
    EXPECT_STREQ(unresolved.text, "corp/:ops");
    EXPECT_EQ(type, TESSARY_AUTH_TYPE_LDAP);
}

using OptionalTexts = std::vector<std::optional<std::string>>;

OptionalTexts take(char **list, int32 count)
{
    OptionalTexts texts;
    for (int32 i = 0; list && i < count; ++i) texts.push_back(list[i] ? std::optional<std::string>(list[i]) : std::nullopt);
    freeStringList(list, count);
    return texts;
}

// The parameter: whether inputs are copied.
class LdapNames : public ServerTest, public testing::WithParamInterface<bool> {
protected:
    LdapNames() : ServerTest({.encrypted = GetParam(), .copied_inputs = GetParam()}) {}

    std::string too_long = std::string(1024, 'n');
    char stale[6] = "stale";
};

INSTANTIATE_TEST_SUITE_P(Copied, LdapNames, testing::Bool());

TEST_P(LdapNames, GetTheServersSpellingOfTheirDomain)
{
    const struct {
        const char *name;
        const char *domain;
        const char *id;
    } cases[] = {{"a/b", "SALES", "sales.example/:a//b"},
                 {"x", "unknown", "unknown/:x"},
                 {"x", "", "x"},
                 {"x", nullptr, "x"},
                 {"", "sales", nullptr},
                 {nullptr, "sales", nullptr},
                 {too_long.c_str(), nullptr, nullptr}};
    for (const auto &each : cases) {
        server.forget();
        Text id{stale};
        EXPECT_EQ(AUTH_setLdapName(handle, each.name, each.domain, &id.text, nullptr), each.id ? 0 : TESSARY_RESULT_BAD_PARAM);
        EXPECT_STREQ(id.text, each.id);
        EXPECT_EQ(server.log("AUTH_resolveLdapDomain").size(), each.domain ? 1u : 0u);
    }

    Text despite_failure, despite_silence, without_handle, own;
    server.bend("AUTH_resolveLdapDomain", {.answer = Answer::with(to_values(TESSARY_RESULT_BUSY, "other"))});
    EXPECT_EQ(AUTH_setLdapName(handle, "x", "sales", &despite_failure.text, nullptr), 0);
    EXPECT_STREQ(despite_failure.text, "other/:x");
    server.bend("AUTH_resolveLdapDomain", {.answer = Answer::with(to_values(TESSARY_RESULT_OK, ""))});
    EXPECT_EQ(AUTH_setLdapName(handle, "x", "sales", &despite_silence.text, nullptr), 0);
    EXPECT_STREQ(despite_silence.text, "sales/:x");
    EXPECT_EQ(AUTH_setLdapName(nullptr, "x", "sales", &without_handle.text, nullptr), 0);
    EXPECT_STREQ(without_handle.text, "sales/:x");
    EXPECT_EQ(AUTH_setLdapName(handle, "x", nullptr, nullptr, nullptr), 0);
    EXPECT_EQ(AUTH_getServerLdapDomain(handle, &own.text, nullptr), 0);
    EXPECT_STREQ(own.text, "print.example");
}

TEST_P(LdapNames, TellARefusedIdFromOneWithoutParts)
{
    const std::string long_name = "sales/:" + too_long;
    const std::pair<const char *, int> cases[] = {
        {"/:ops", 0}, {"", 0}, {nullptr, -1}, {too_long.c_str(), -1}, {long_name.c_str(), -1}};
    for (const auto &[id, result] : cases) {
        char *name = stale, *domain = stale;
        EXPECT_EQ(AUTH_getLdapName(handle, id, &name, &domain, nullptr), result);
        EXPECT_EQ(name, nullptr);
        EXPECT_EQ(domain, nullptr);
    }
    Text domain;
    EXPECT_EQ(AUTH_getLdapName(handle, "sales/:x", nullptr, &domain.text, nullptr), 0);
    EXPECT_STREQ(domain.text, "sales");
}

TEST_P(LdapNames, GoThereAndBackInListsWithGapsForWhatIsRefused)
{
    char ann[] = "a/nn", bob[] = "bob", sales[] = "sales", empty[] = "";
    char *names[] = {ann, empty, bob, too_long.data()};
    char *domains[] = {sales, sales, nullptr, nullptr};
    int32 count = 4;
    char **ids = nullptr;
    ASSERT_EQ(AUTH_setLdapNames(handle, names, domains, &ids, &count, nullptr), 0);
    EXPECT_EQ(count, 4);
    EXPECT_TRUE(server.log().empty());

    // Only the last one's refusal shows in the result.
    for (int32 length : {3, 4}) {
        char **found_names = nullptr, **found_domains = nullptr;
        EXPECT_EQ(AUTH_getLdapNames(handle, ids, &found_names, &found_domains, &length, nullptr), length == 3 ? 0 : -1);
        OptionalTexts expected_names{"a/nn", std::nullopt, "bob"}, expected_domains{"sales"};
        expected_names.resize(static_cast<std::size_t>(length));
        expected_domains.resize(static_cast<std::size_t>(length));
        EXPECT_EQ(take(found_names, length), expected_names);
        EXPECT_EQ(take(found_domains, length), expected_domains);
    }
    EXPECT_EQ(take(ids, count), (OptionalTexts{"sales/:a//nn", std::nullopt, "bob", std::nullopt}));
}

TEST_P(LdapNames, WriteNothingForARefusedList)
{
    char *list[] = {stale};
    char **first = list, **second = list;
    int32 zero = 0, negative = -1, one = 1;
    const std::pair<char **, int32 *> cases[] = {{list, &zero}, {list, &negative}, {list, nullptr}, {nullptr, &one}};
    for (const auto &[input, count] : cases) {
        EXPECT_EQ(AUTH_setLdapNames(handle, input, list, &first, count, nullptr), TESSARY_RESULT_BAD_PARAM);
        EXPECT_EQ(AUTH_setLdapNames(handle, list, input, &first, count, nullptr), TESSARY_RESULT_BAD_PARAM);
        EXPECT_EQ(AUTH_getLdapNames(handle, input, &first, &second, count, nullptr), TESSARY_RESULT_BAD_PARAM);
    }
    EXPECT_EQ(AUTH_setLdapNames(handle, list, list, nullptr, &one, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(AUTH_getLdapNames(handle, list, nullptr, &second, &one, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(AUTH_getLdapNames(handle, list, &first, nullptr, &one, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(first, list);
    EXPECT_EQ(second, list);
}

} // namespace
