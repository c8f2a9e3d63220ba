// Browsing, checking and editing a device's settings.
#include "settings_stage.h"

namespace {

class Schema : public SettingsTest {
protected:
    // Every test starts from the samples, which include the keys Duplex and MediaType and a
    // constraint between Duplex=Yes and Transparency.
    Schema() { settings.add_samples(); }
};

TEST_F(Schema, AnApplicationFindsAConflictAndSetsASolution)
{
    char **names = nullptr, **scopes = nullptr;
    int32 count = 0;
    ASSERT_EQ(ATTR_getScopes(session, 1, &names, &count, nullptr), 0);
    EXPECT_THAT(taken(names, count), ElementsAre("print"));
    ASSERT_EQ(ATTR_getGroups(session, 1, "print", &names, &count, nullptr), 0);
    EXPECT_THAT(taken(names, count), ElementsAre("Layout", "Media"));
    ASSERT_EQ(ATTR_getAttributeKeys(session, 1, "print", &names, &scopes, nullptr, &count, nullptr), 0);
    EXPECT_THAT(taken(names, count), ElementsAre("Duplex", "MediaType"));
    EXPECT_THAT(taken(scopes, count), ElementsAre("print", "print"));

    // This default on device 1 creates the conflict. Device 0 doesn't get it, so the same question
    // there is answered with 0.
    ASSERT_EQ(ATTR_setDefault(session, 1, "Duplex", "Yes", nullptr), 0);
    char *key = nullptr, *value = nullptr;
    EXPECT_EQ(ATTR_checkConstraint(session, 0, "MediaType", "Transparency", &key, &value, &names, &count, nullptr), 0);
    ASSERT_EQ(ATTR_checkConstraint(session, 1, "MediaType", "Transparency", &key, &value, &names, &count, nullptr),
              TESSARY_RESULT_CONSTRAINTS_VIOLATED);
    EXPECT_EQ(taken(key) + "=" + taken(value), "Duplex=Yes");
    // Kept as a copy, because names is filled anew by the call for the values further down.
    const Texts solutions = taken(names, count);
    ASSERT_THAT(solutions, ElementsAre("Plain", "Coated"));

    ASSERT_EQ(ATTR_setDefault(session, 1, "MediaType", solutions[1].c_str(), nullptr), 0);
    TessaryAttributeFlag *flags = nullptr;
    ASSERT_EQ(ATTR_getAttributeValues(session, 1, "MediaType", &names, &flags, &count, nullptr), 0);
    EXPECT_THAT(taken(names, count), ElementsAre("Plain", "Coated", "Transparency"));
    // Setting a default moves the current flag to "Coated", while "Plain" keeps its factory flag.
    EXPECT_THAT(std::vector<int32>(flags, flags + count), ElementsAre(factory, current, 0));
    tessary_free(flags);
    // The session must be closed before the check, or it would itself count among what is left
    // behind.
    session.close();
    EXPECT_EQ(left_behind(), "");
}

TEST_F(Schema, ListsOfSettingsAreCheckedAndConstraintsListed)
{
    const AttributeList asked({{"Duplex", "Yes"}, {"MediaType", "Transparency"}});
    AttributeList conflict;
    TessaryAttributes *solutions = nullptr;
    int32 count = 0;
    ASSERT_EQ(ATTR_checkConstraints(session, 1, asked, conflict.out(), &solutions, &count, nullptr),
              TESSARY_RESULT_CONSTRAINTS_VIOLATED);
    // The two settings exclude each other, so the conflict consists of the whole list that was
    // asked about.
    EXPECT_EQ(conflict.read(), asked.read());
    ASSERT_EQ(count, 1);
    EXPECT_EQ(attributes_of(solutions), (Attributes{{"Duplex", "No"}}));
    freeTessaryAttributes(solutions); // a block of one is a list like any other

    char *key = nullptr;
    // Here the list is the context and Duplex=Yes the candidate, so the other side of the pair is
    // named. The outputs that aren't wanted may be null.
    EXPECT_EQ(ATTR_checkConstraintsEx(session, asked, "Duplex", "Yes", &key, nullptr, nullptr, nullptr, nullptr),
              TESSARY_RESULT_CONSTRAINTS_VIOLATED);
    EXPECT_EQ(taken(key), "MediaType");

    TessaryAttrKeyConstraint **pairs = nullptr;
    ASSERT_EQ(ATTR_getKeyConstraints(session, 0, "MediaType", &pairs, &count, nullptr), 0);
    ASSERT_EQ(count, 1);
    // The pair is told from the side of the key asked about, which therefore stands first.
    EXPECT_THAT((Texts{pairs[0]->key_1, pairs[0]->value_1, pairs[0]->key_2, pairs[0]->value_2}),
                ElementsAre("MediaType", "Transparency", "Duplex", "Yes"));
    EXPECT_EQ(ATTR_freeKeyConstraints(handle, pairs, count, nullptr), 0);
}

TEST_F(Schema, ATreeTravelsWholeInBothDirections)
{
    const Settings::Key weight{.name = "Weight", .values = {{"80", current}}, .type = TESSARY_ATTR_TYPE_INTEGER};
    // The value has an attribute and a key of its own below it, so a copy that stops at the first
    // level would show.
    settings.add(0, {"Stock", {"media", "tray"}, {{"Card", custom, Attributes{{"colour", "ivory"}}, {weight}}}});
    TessaryValue *card = nullptr;
    TessaryAttributeFlag flag{};
    ASSERT_EQ(ATTR_getTessaryValue(session, 0, "Stock", "Card", &card, &flag, nullptr), 0);
    // What was read from one device goes unchanged to another key on another device, where it
    // replaces all values: one is left afterwards.
    EXPECT_EQ(ATTR_setTessaryValuesEx(session, 1, "MediaType", &card, &flag, 1, nullptr), 0);
    // Freed before the key is read back, so the checks below depend on what the server holds. The
    // key at the end is freed without a handle.
    ATTR_freeValue(handle, card, nullptr);

    TessaryKey *key = nullptr;
    ASSERT_EQ(ATTR_getAttributeKey(session, 1, "MediaType", &key, nullptr, nullptr), 0);
    ASSERT_EQ(key->num_values, 1);
    EXPECT_EQ(key->flags[0], custom);
    EXPECT_EQ(attributes_of(key->values[0]->attributes), (Attributes{{"colour", "ivory"}}));
    ASSERT_EQ(key->values[0]->num_subkeys, 1);
    const TessaryKey &below = *key->values[0]->subkeys[0];
    EXPECT_EQ(below.type, TESSARY_ATTR_TYPE_INTEGER);
    EXPECT_STREQ(below.values[0]->name, "80");
    // Attributes that were absent come back as null, not as an empty list.
    EXPECT_EQ(below.values[0]->attributes, nullptr);
    ATTR_freeKey(nullptr, key, nullptr);
}

TEST_F(Schema, EditsShowInTheKey)
{
    const auto values = [&] { return values_on(settings, 1, "MediaType"); };
    ASSERT_EQ(ATTR_setValues(session, 1, "MediaType", TextArray{"A", "B", "C"}, 3, nullptr), 0);
    TessaryAttributeFlag flags[] = {TESSARY_ATTR_FLAG_UNPUBLISHED, TESSARY_ATTR_FLAG_CURRENT};
    // Flags belong to the names beside them and not to the order in the key: C gets 8, A gets 1,
    // and B keeps 0.
    ASSERT_EQ(ATTR_setTessaryValuesFlag(session, 1, "MediaType", TextArray{"C", "A"}, flags, 2, nullptr), 0);
    EXPECT_THAT(values(), ElementsAre("A/1", "B/0", "C/8"));

    char name[] = "B";
    TessaryValue edited{name, nullptr, nullptr, 0};
    ASSERT_EQ(ATTR_editTessaryValue(session, 1, "MediaType", &edited, TESSARY_ATTR_FLAG_VALUE_CUSTOM, nullptr), 0);
    // One unknown name stops the whole deletion: "A" is still there in the final check.
    EXPECT_EQ(ATTR_deleteTessaryValues(session, 1, "MediaType", TextArray{"A", "Z"}, 2, nullptr), TESSARY_RESULT_VALUE_NOT_FOUND);
    ASSERT_EQ(ATTR_deleteTessaryValue(session, 1, "MediaType", "C", nullptr), 0);
    EXPECT_THAT(values(), ElementsAre("A/1", "B/16"));
}

// The server would take the missing array for "no values", and empty the key.
TEST_F(Schema, AReplacementThatCountsValuesButLacksThemIsNotSent)
{
    // Each replacement is refused with -88 and the key keeps its values. Null with a count of 0,
    // further down, is a valid way to empty it.
    TessaryAttributeFlag flags[] = {TESSARY_ATTR_FLAG_CURRENT};
    EXPECT_EQ(ATTR_setValues(session, 1, "Duplex", nullptr, 1, nullptr), -88);
    EXPECT_EQ(ATTR_setTessaryValues(session, 1, "Duplex", nullptr, 1, nullptr), -88);
    EXPECT_EQ(ATTR_setTessaryValuesEx(session, 1, "Duplex", nullptr, flags, 1, nullptr), -88);
    EXPECT_THAT(values_on(settings, 1, "Duplex"), ElementsAre("No/3", "Yes/0"));

    EXPECT_EQ(ATTR_setValues(session, 1, "Duplex", nullptr, 0, nullptr), 0);
    EXPECT_THAT(values_on(settings, 1, "Duplex"), IsEmpty());
}

TEST_F(Schema, GeneratedSettingsFillTheCallersRecordEvenWhenNoneCome)
{
    // The caller provides the record, and its memory isn't initialised, so the call may not read
    // or free what it finds there. It comes from tessary_malloc because freeTessaryAttributes
    // later frees the record along with its contents.
    auto *const record = static_cast<TessaryAttributes *>(tessary_malloc(sizeof(TessaryAttributes)));
    ASSERT_EQ(ATTR_generatedSettingsWithSelectedAttrs(session, nullptr, "all", record, nullptr, nullptr), 0);
    EXPECT_EQ(attributes_of(record), (Attributes{{"generated", "yes"}}));

    // The copy shares its arrays with the record. The call must clear the copy without freeing
    // them, since the record still owns them and frees them at the end.
    TessaryAttributes stale = *record;
    answer("ATTR_generatedSettingsWithSelectedAttrs", 0, none);
    ASSERT_EQ(ATTR_generatedSettingsWithSelectedAttrs(session, nullptr, "all", &stale, nullptr, nullptr), 0);
    EXPECT_FALSE(stale.keys || stale.values || stale.locked || stale.subattrs || stale.num_attributes);
    freeTessaryAttributes(record);
}

} // namespace
