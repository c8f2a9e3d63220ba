// Entries, their members and attributes, and the rights that follow from them.
#include "server_test.h"

#include <zorp10/auth.h>

using namespace printserver;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr auto any = TESSARY_AUTH_TYPE_NONE;
constexpr auto user = TESSARY_AUTH_TYPE_USER;
constexpr auto group = TESSARY_AUTH_TYPE_GROUP;
constexpr auto ldap = TESSARY_AUTH_TYPE_LDAP;

// The places for a list of names.
struct Names {
    char **list = nullptr;
    int32 count = 0;

    ~Names() { freeStringList(list, count); }
    std::vector<std::string> read() const { return {list, list + count}; }
};

// The parameter: whether inputs are copied and the connection is encrypted.
class DirectoryCalls : public ServerTest, public testing::WithParamInterface<bool> {
protected:
    DirectoryCalls() : ServerTest({.encrypted = GetParam(), .copied_inputs = GetParam()})
    {
        server.directory.put({"staff", group}, {});
    }

    std::vector<std::string> staff()
    {
        Names names;
        EXPECT_EQ(AUTH_list(session, "*", any, "staff", group, &names.list, &names.count, nullptr), 0);
        return names.read();
    }

    OpenSession session{handle, AUTH_openSession, AUTH_closeSession};
    char ann[4] = "ann";
    char bob[11] = "sales/:bob";
    char *both[2] = {ann, bob};
    TessaryAuthType types[2] = {user, ldap};
};

INSTANTIATE_TEST_SUITE_P(Copied, DirectoryCalls, testing::Bool());

TEST_P(DirectoryCalls, CreateChangeAndDeleteAnEntry)
{
    const Attributes nested{{"room", "12"}, {"quota", std::nullopt, Attributes{{"colour", "50"}}, true}};
    EXPECT_EQ(AUTH_create(session, "ann", user, nullptr), 0);
    EXPECT_EQ(AUTH_create(session, "ann", user, nullptr), TESSARY_RESULT_AUTH_ITEM_EXISTS);
    EXPECT_EQ(AUTH_create(session, "ann", static_cast<TessaryAuthType>(9), nullptr), TESSARY_RESULT_AUTH_INVALID_TYPE);
    EXPECT_EQ(AUTH_query(session, "*", user, "room", nullptr), TESSARY_RESULT_AUTH_ITEM_NOT_FOUND);

    EXPECT_EQ(AUTH_setAttributes(session, "ann", user, AttributeList(nested), nullptr), 0);
    AttributeList read;
    EXPECT_EQ(AUTH_getAttributes(session, "ann", user, read.out(), nullptr), 0);
    EXPECT_EQ(read.read(), nested);
    EXPECT_EQ(AUTH_query(session, "*", user, "room", nullptr), 0);

    EXPECT_EQ(AUTH_delete(session, "ann", group, nullptr), TESSARY_RESULT_AUTH_ITEM_NOT_FOUND);
    EXPECT_EQ(AUTH_delete(session, "ann", user, nullptr), 0);
    EXPECT_EQ(AUTH_getAttributes(session, "ann", user, read.out(), nullptr), TESSARY_RESULT_AUTH_ITEM_NOT_FOUND);
}

TEST_P(DirectoryCalls, ChangeAndReplaceMembers)
{
    EXPECT_EQ(AUTH_addAndCreateWithAttributes(session, "staff", group, "cy", user, nullptr, nullptr), 0);
    EXPECT_EQ(AUTH_replace(session, "staff", group, both, types, 2, nullptr), TESSARY_RESULT_AUTH_ITEM_NOT_FOUND);
    EXPECT_THAT(staff(), ElementsAre("cy"));
    EXPECT_EQ(AUTH_replaceAndCreateWithAttributes(session, "staff", group, both, types, nullptr, 2, nullptr), 0);
    EXPECT_THAT(staff(), ElementsAre("ann", "sales/:bob"));
    EXPECT_EQ(AUTH_add(session, "staff", group, "cy", user, nullptr), 0);
    EXPECT_EQ(AUTH_remove(session, "staff", group, "ann", user, nullptr), 0);
    EXPECT_THAT(staff(), ElementsAre("cy", "sales/:bob"));
    EXPECT_EQ(AUTH_clear(session, "staff", group, user, nullptr), 0);
    EXPECT_THAT(staff(), ElementsAre("sales/:bob"));
    EXPECT_EQ(AUTH_replace(session, "staff", group, both, types, 1, nullptr), 0);
    EXPECT_THAT(staff(), ElementsAre("ann"));
    EXPECT_EQ(AUTH_replace(session, "staff", group, nullptr, nullptr, 0, nullptr), 0);
    EXPECT_THAT(staff(), IsEmpty());
}

TEST_P(DirectoryCalls, SendNoReplacementThatAServerCouldTakeForAnEmptyOne)
{
    const struct {
        char **names;
        TessaryAuthType *types;
        int32 count;
    } cases[] = {{nullptr, types, 2}, {both, nullptr, 2}, {both, types, -1}};
    server.forget();
    for (const auto &each : cases) {
        EXPECT_EQ(AUTH_replace(session, "staff", group, each.names, each.types, each.count, nullptr), -88);
        EXPECT_EQ(
            AUTH_replaceAndCreateWithAttributes(session, "staff", group, each.names, each.types, nullptr, each.count, nullptr),
            -88);
    }
    EXPECT_THAT(server.log(), IsEmpty());
}

TEST_P(DirectoryCalls, ListEntriesWithTypesFlagsAndAttributes)
{
    const Attributes anns{{"room", "12"}, {"phone", "345"}}, bobs{{"room", "7"}};
    const int32 hidden = TESSARY_AUTH_FLAG_LOCKED | TESSARY_AUTH_FLAG_INVISIBLE;
    server.directory.put({bob, ldap}, {.flags = hidden, .attributes = bobs});
    const AttributeList given(anns);
    TessaryAttributes *lists[] = {given, nullptr};
    ASSERT_EQ(AUTH_replaceAndCreateWithAttributes(session, "staff", group, both, types, lists, 2, nullptr), 0);

    const AttributeList rooms(Attributes{{"room"}});
    for (const bool selects : {false, true}) {
        Names names;
        TessaryAuthType *found_types = nullptr;
        TessaryAuthFlag *flags = nullptr;
        TessaryAttributes **attributes = nullptr;
        ASSERT_EQ(selects ? AUTH_listWithSelectedAttributes(session, "*", any, rooms, "staff", group, nullptr, &names.list,
                                                            &found_types, &flags, &attributes, &names.count, nullptr)
                          : AUTH_listWithAttributes(session, "*", any, "staff", group, &names.list, &found_types, &attributes,
                                                    &names.count, nullptr),
                  0);
        ASSERT_THAT(names.read(), ElementsAre("ann", "sales/:bob"));
        EXPECT_THAT(std::vector(found_types, found_types + 2), ElementsAre(user, ldap));
        EXPECT_EQ(attributes_of(attributes[0]), (selects ? Attributes{{"room", "12"}} : anns));
        EXPECT_EQ(attributes_of(attributes[1]), bobs);
        if (selects) {
            EXPECT_THAT(std::vector<int32>(flags, flags + 2), ElementsAre(TESSARY_AUTH_FLAG_OPEN, hidden));
        }
        std::for_each_n(attributes, names.count, freeTessaryAttributes);
        for (void *array : std::initializer_list<void *>{found_types, flags, attributes}) tessary_free(array);
    }

    Names anywhere;
    EXPECT_EQ(AUTH_list(session, "staff", group, nullptr, any, &anywhere.list, &anywhere.count, nullptr), 0);
    EXPECT_THAT(anywhere.read(), ElementsAre("staff"));
}

TEST_P(DirectoryCalls, TellWhatUsersAndApplicationsMayDo)
{
    server.directory.add_samples();
    server.directory.put({"Calibrate", TESSARY_AUTH_TYPE_RIGHT}, {.members = {{"operator", user}}});
    Names rights, ways;
    EXPECT_EQ(AUTH_getUserRights(session, "operator", &rights.list, &rights.count, nullptr), 0);
    EXPECT_THAT(rights.read(), ElementsAre("Calibrate", "Manage jobs"));
    EXPECT_EQ(AUTH_getAuthenticationTypes(session, &ways.list, &ways.count, nullptr), 0);
    EXPECT_THAT(ways.read(), ElementsAre("local", "ldap", "sso"));
    EXPECT_EQ(AUTH_validateUser(handle, "operator", nullptr), 0);
    EXPECT_EQ(AUTH_validateUser(handle, "staff", nullptr), TESSARY_RESULT_AUTH_ITEM_NOT_FOUND);

    const auto check = [&](const char *name, const char *key) {
        return AUTH_checkApplicationRights(handle, name, "Imposer", key, "Manage jobs", nullptr);
    };
    EXPECT_EQ(check("operator", "quarto"), 0);
    EXPECT_EQ(check("operator", "octavo"), TESSARY_RESULT_ACCESS_DENIED);
    EXPECT_EQ(check("guest", "quarto"), TESSARY_RESULT_ACCESS_DENIED);
    EXPECT_EQ(check("nobody", "quarto"), TESSARY_RESULT_AUTH_ITEM_NOT_FOUND);
}

TEST_P(DirectoryCalls, NeverTakeSilenceForAYes)
{
    for (const char *call : {"AUTH_checkApplicationRights", "AUTH_validateUser", "AUTH_query"})
        server.bend(call, {.answer = Answer::only(0)});
    EXPECT_EQ(AUTH_checkApplicationRights(handle, "ann", "Imposer", "quarto", "Print", nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
    EXPECT_EQ(AUTH_validateUser(handle, "ann", nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
    EXPECT_EQ(AUTH_query(session, "*", user, "room", nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
}

} // namespace
