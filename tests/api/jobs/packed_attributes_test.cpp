// The decoders and list helpers that the library exports.
#include <gtest/gtest.h>

#include "api/jobs/attribute_helpers.h"
#include "api/jobs/packed_attributes.h"
#include "attribute_lists.h"
#include "heap_watch.h"
#include "job_messages.h"
#include "wire_text.h"

namespace {

// Copies the list and releases it at once, so callers can compare freely and the heap checks see
// just what a decoder left behind.
std::optional<Attributes> taken(TessaryAttributes *list)
{
    const auto read = attributes_of(list);
    freeTessaryAttributes(list);
    return read;
}

// Key and value are followed by markers: L or U for locked or not, S or T for an inner list or
// none, P or N for more entries or the end. Both decoders have to agree on every row. The row with
// "xxyy" shows that unknown markers read as locked and without an inner list, and that the second
// byte of a marker is not looked at.
TEST(PackedList, IsReadByItsMarkers)
{
    const std::pair<const char *, std::optional<Attributes>> cases[] = {
        {"|", std::nullopt},
        {"a|1|L|T|P|b||U|T|N|", Attributes{{"a", "1", {}, true}, {"b", ""}}},
        {"a||U|S||N|", Attributes{{"a"}}},
        {"a|1|U|S||P||", Attributes{{"a", "1"}}},
        {"a||U|S|b|2|L|T|N|P|c|3|U|T|N|", Attributes{{"a", "", Attributes{{"b", "2", {}, true}}}, {"c", "3"}}},
        {"a|1|xxyyP|b|2|U|T|z|", Attributes{{"a", "1", {}, true}, {"b", "2"}}},
    };
    for (const auto &[text, expected] : cases) {
        const std::string packed = wire(text);
        EXPECT_EQ(taken(tessary_unpack_attributes(packed.data(), nullptr)), expected) << text;
        PackedAttribute *nodes = nullptr;
        // The tally is the number of bytes read, which here must be the whole text.
        EXPECT_EQ(tessary_tally_and_unpack_vkt_attributes(packed.data(), &nodes), std::ssize(packed)) << text;
        EXPECT_EQ(taken(tessary_vkt_createAttributes(nodes)), expected) << text;
        // The list is built separately from the nodes, so they need a release of their own.
        vkt_free_attributes(nodes, 1);
    }
    EXPECT_TRUE(heap_watch::blocks().empty());
}

// "2" gives way to " +5x", which reads as 5. The later entries don't count: two have no number,
// 4294967297 is too large for 32 bits, and the 9 is in an inner list.
TEST(PackedList, NamesTheDeviceInItsLastEntryWithANumber)
{
    const char *const key = "device index";
    const Attributes list{{key, "2"}, {key, " +5x"}, {key, "x"}, {key}, {key, "4294967297"}, {"a", "", Attributes{{key, "9"}}}};
    int32 device = 0;
    EXPECT_EQ(taken(tessary_unpack_attributes(packed(list).data(), &device)), list);
    EXPECT_EQ(device, 5);
}

// Each part of the path becomes a list within the one before, and just the innermost entry is
// locked. Empty parts are skipped, and a separator of 0 leaves the path whole. A 0 after the
// device takes the value away. The pairs at the end replace values by key just when the separator
// is 5, and a pair that is cut changes nothing.
TEST(SingleChange, BecomesAChainOfLists)
{
    const auto chain = [](const char *upper, std::optional<std::string> lower) {
        return Attributes{{"x", upper, Attributes{{"y", lower, {}, true}}}};
    };
    const auto single = [](const char *key) { return Attributes{{key, "v", {}, true}}; };
    const struct {
        const char *text;
        char separator;
        std::optional<Attributes> expected;
        int32 device = -1;
    } cases[] = {
        {"/x/y|v|3|1", '/', chain("", "v"), 3},
        {"/x/y|v|3|0", '/', chain("", {}), 3},
        {"x//y/|v|", '/', chain("", "v")},
        {"/x/y|v|", 0, single("/x/y")},
        {"x/y|v|3", '/', chain("", "v")},
        {"x/y|v|3|1x|A|y|B|", '/', chain("", "v"), 3},
        {"x\5y|v|3|1x|A|y|B|", 5, chain("A", "B"), 3},
        {"x\5y|v|3|0x|A|y|B|", 5, chain("A", {}), 3},
        {"x\5y|v|3|1x|A|y|B", 5, chain("A", "v"), 3},
        {"x|v|3|1x|A|", 5, single("x"), 3},
        {"x|v", 0, std::nullopt},
    };
    for (const auto &[text, separator, expected, device] : cases) {
        const std::string bytes = wire(text);
        // Stays -1 when the text names no device, as the rows without a number expect.
        int32 found = -1;
        const auto length = static_cast<int32>(bytes.size());
        EXPECT_EQ(taken(tessary_unpack_attribute(bytes.data(), length, separator, 0x101, &found, 0, nullptr)), expected) << text;
        EXPECT_EQ(found, device) << text;
        EXPECT_EQ(bytes, wire(text));
    }
}

// Allows one allocation more each time until the list is made. Every attempt before that must give
// null and release what it had already built.
TEST(JobLists, AreWholeOrNothingWhenMemoryEnds)
{
    const std::string list = wire("a||U|S|b|2|L|T|N|P|c|3|U|T|N|"), change = wire("x/y|v|");
    const std::function<TessaryAttributes *()> makers[] = {
        [&] { return tessary_unpack_attributes(list.data(), nullptr); },
        [&] { return tessary_unpack_attribute(change.data(), 6, '/', 0, nullptr, 0, nullptr); },
        [] { return create_blank_attr(3); },
    };
    for (const auto &make : makers) {
        const auto whole = taken(make());
        std::optional<Attributes> made;
        // The bound of 100 ends the loop if a maker never succeeds, and the comparison below then
        // fails.
        for (int allowed = 0; !made && allowed < 100; ++allowed) {
            heap_watch::allocations_left = allowed;
            made = taken(make());
            // The limit is lifted before the check, which may need memory itself.
            heap_watch::allocations_left = -1;
            ASSERT_TRUE(heap_watch::blocks().empty());
        }
        EXPECT_EQ(made, whole);
    }
}

// Entries 0 and 3 stay blank, and 1 and 2 share a key, so a search has to pass over a missing key
// and stop at the first match.
TEST(ListHelpers, FindTheFirstEntryAndPassOverBlankOnes)
{
    EXPECT_EQ(create_blank_attr(-1), nullptr);
    TessaryAttributes *const list = create_blank_attr(4);
    for (const int i : {1, 2}) {
        list->keys[i] = tessary_core_strdup("key");
        list->values[i] = tessary_core_strdup(std::to_string(i).c_str());
    }
    EXPECT_EQ(jobm_find_attr_index(list, "key"), 1);
    // The value is the list's own string and not a copy, unlike the one find_key hands out below.
    EXPECT_EQ(jobm_find_attr_val(list, "key"), list->values[1]);
    char *copy = nullptr;
    EXPECT_EQ(find_key(list, "key", nullptr), 1);
    EXPECT_EQ(find_key(list, "key", &copy), 1);
    // Misses leave the copy alone, which is why it still reads "1" at the end.
    for (const char *const key : {"Key", "", static_cast<const char *>(nullptr)}) EXPECT_EQ(find_key(list, key, &copy), 0);
    EXPECT_EQ(jobm_find_attr_val(nullptr, "key"), nullptr);
    // Just the second match has an inner list now. The search stops at the first, so it finds
    // none.
    list->subattrs[2] = create_blank_attr(0);
    EXPECT_EQ(jobm_find_subattrs(list, "key"), nullptr);
    list->subattrs[1] = create_blank_attr(0);
    EXPECT_EQ(jobm_find_subattrs(list, "key"), list->subattrs[1]);
    freeTessaryAttributes(list);
    // The copy belongs to the caller: it outlives the list and is released separately.
    EXPECT_STREQ(copy, "1");
    tessary_free(copy);
}

} // namespace
