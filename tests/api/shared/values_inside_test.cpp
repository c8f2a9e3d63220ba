// What bodies hold, read and build. The address sanitizer sees what an owner loses or releases twice.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "api/shared/attributes.h"
#include "api/shared/fallback.h"
#include "api/shared/numbers.h"
#include "api/shared/payload.h"
#include "traces.h"

using namespace zorp10;
using namespace std::literals;

namespace {

// Both arrays read their size from the same count. Handing the names on moves the array and a
// count of 2 to the caller and leaves names empty, while lists still has 2 elements.
TEST(OwnedArrays, ShareACountAndHandOnOnlyWhatTheCallerTakes)
{
    int32 count = 0;
    OwnedArray<char *> names(&count);
    OwnedArray<TessaryAttributes *> lists(&count);
    *names.out() = allocate<char *>(2);
    *lists.out() = allocate<TessaryAttributes *>(2);
    count = 2;
    // Element 0 is left null on purpose, as an array may have gaps that have to survive being
    // handed on and released.
    names[1] = new_text("second").release();
    lists[0] = ListBuilder().add("key", "value").finish().release();

    OwnedArray<char *> taken;
    names.hand_to(taken.out(), taken.count_out());
    // A null target means that the caller doesn't want the lists, so they stay with their owner,
    // which has to free them.
    lists.hand_to(nullptr);
    EXPECT_THAT(std::vector(taken.begin(), taken.end()), testing::ElementsAre(nullptr, testing::StrEq("second")));
    EXPECT_EQ(names.size(), 0);
    EXPECT_EQ(lists.size(), 2);
}

// A count of 7 without an array and a count of -5 with one both give a size of 0, so loops over
// either do nothing.
TEST(OwnedArrays, HaveNoElementsWithoutAnArrayOrBelowZero)
{
    OwnedArray<char *> texts;
    *texts.count_out() = 7;
    EXPECT_EQ(texts.size(), 0);
    *texts.out() = allocate<char *>(0);
    *texts.count_out() = -5;
    EXPECT_EQ(texts.size(), 0);
    // 2^32 elements are more than an int32 count can express.
    EXPECT_THROW(OwnedArray<char *>::of_zeros(std::size_t{1} << 32), std::bad_alloc);
}

TEST(Owners, ShowInTheTraceOnlyWhenTheyNameAnOperation)
{
    Traces traces;
    // This record's release names no operation and so leaves no trace, unlike the two below.
    new_record<TessaryServerInfo>().reset();
    EXPECT_EQ(traces.text(), "");
    Owned<TessaryServerInfo, SERVER_freeInfo>(allocate<TessaryServerInfo>()).reset();
    Owned<TessaryAttributes, freeTessaryAttributes>(allocate<TessaryAttributes>()).reset();
    EXPECT_THAT(traces.text(),
                testing::AllOf(testing::HasSubstr("SERVER_freeInfo"), testing::HasSubstr("freeTessaryAttributes")));
}

TEST(Attributes, TellNoEntryFromNoValue)
{
    const AttributeList list = ListBuilder()
                                   .add(nullptr, "keyless")
                                   .add("copies", nullptr, true)
                                   .add("copies", "2", false, ListBuilder().add("inner", "").finish())
                                   .finish();
    EXPECT_FALSE(first_entry(list.get(), "missing"));
    // The entry without a key isn't found under an empty one.
    EXPECT_FALSE(first_entry(list.get(), ""));
    EXPECT_TRUE(first_entry(list.get(), "copies")->locked);
    // A null value looks the same as a missing entry here, so first_entry is needed to tell them
    // apart.
    EXPECT_EQ(value_of(list.get(), "copies"), nullptr);
    EXPECT_STREQ(value_of(last_entry(list.get(), "copies")->nested, "inner"), "");
}

TEST(Attributes, AreWalkedWhateverArraysTheyLack)
{
    char key[] = "key";
    char *keys[] = {key};
    // The list has one key but no arrays of values, locks or nested lists, so its entry must be
    // built without reading those.
    const TessaryAttributes only_keys{keys, nullptr, nullptr, nullptr, 1};
    const Attribute entry = *first_entry(&only_keys, "key");
    EXPECT_FALSE(entry.value || entry.locked || entry.nested);

    // The count claims 2147483647 entries without an array of keys, and walking them would read
    // from a null pointer.
    const TessaryAttributes hollow{nullptr, nullptr, nullptr, nullptr, 2147483647};
    const TessaryAttributes negative{keys, nullptr, nullptr, nullptr, -1};
    for (const TessaryAttributes *list : {&hollow, &negative, static_cast<const TessaryAttributes *>(nullptr)})
        EXPECT_EQ(Entries(list).size(), 0);
}

TEST(Numbers, AreReadWithinTheirRange)
{
    // 2147483648 is one more than an int32 holds, and 4294967297 would become 1 if it were cut to
    // 32 bits. Text after the number is allowed, but a second sign or a gap after the sign is not.
    const struct {
        const char *text;
        std::optional<int32> number;
    } cases[] = {{" \t+12 pages", 12}, {"-2147483648", INT32_MIN},
                 {"2147483648", {}},   {"4294967297", {}},
                 {"+-1", {}},          {"- 1", {}},
                 {"x1", {}},           {"", {}},
                 {nullptr, {}}};
    for (const auto &[text, number] : cases) EXPECT_EQ(leading_number<int32>(text), number) << text;
    EXPECT_EQ(leading_number<uint64>("18446744073709551615"), UINT64_MAX);

    // Each call moves the view past the number it took: "595.5 842]" becomes " 842]" and then "]".
    std::string_view size = "595.5 842]";
    EXPECT_EQ(take_number<float32>(size), 595.5F);
    EXPECT_EQ(take_number<float32>(size), 842.F);
    EXPECT_EQ(size, "]");
}

TEST(Payloads, TellAWholeTextFromACutOrMissingOne)
{
    Payload payload("first\0\0cut"sv);
    EXPECT_EQ(payload.whole_text(), "first");
    EXPECT_EQ(payload.whole_text(), "");
    // "cut" has no terminator, so it is no whole text. The failed attempt leaves it in place for
    // text() to read.
    EXPECT_EQ(payload.whole_text(), std::nullopt);
    EXPECT_EQ(payload.text(), "cut");
    EXPECT_TRUE(payload.at_end());
    EXPECT_EQ(payload.text(), "");

    zorpcore_event without_data{};
    // The length claims 5 bytes, but the data pointer is null, so there is nothing to read.
    without_data.data_length = 5;
    EXPECT_TRUE(Payload(without_data).at_end());
}

TEST(Fallback, StartsAfreshOnlyForAMissingCall)
{
    for (const TessaryResult answer : {TESSARY_RESULT_FUNCTION_NOT_AVAILABLE, TESSARY_RESULT_FUNCTION_NOT_COMPATIBLE}) {
        int32 count = 3;
        OwnedArray<char *> texts(&count);
        // Fails after it has already stored an array and changed the count from 3 to 1.
        const auto newer = [&] {
            *texts.out() = allocate<char *>(count = 1);
            texts[0] = new_text("came with the failure").release();
            return answer;
        };
        // Succeeds only if the count is back at 3 and the array is gone, so the result shows
        // whether the fallback cleaned up first. An incompatible call is returned as it is,
        // without a second attempt.
        const auto older = [&] { return count == 3 && !texts.get() ? TESSARY_RESULT_OK : TESSARY_RESULT_BAD_PARAM; };
        EXPECT_EQ(with_fallback(newer, older, texts, &count),
                  answer == TESSARY_RESULT_FUNCTION_NOT_AVAILABLE ? TESSARY_RESULT_OK : answer);
    }
}

} // namespace
