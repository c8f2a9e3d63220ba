/*
 * Checks how a tray's alignment is written and read back, with a server that takes fractions and
 * with an older one that knows whole steps only. For the older one the library falls back to other
 * calls, cuts the values to integers and builds the tray list itself from DEV_getTrayInfo. The
 * tests set values, read them back through alignment(), and look at the server's log to see what
 * was sent.
 */
#include <cmath>

#include "devices_stage.h"

namespace {

class TrayAlignment : public DevicesTest {
protected:
    // Only the newer calls go missing; the older ones the library turns to still work.
    void make_server_older()
    {
        for (const char *call : {"DEV_getFineAlignTrayInfo", "DEV_setFineAlignment", "DEV_setDuplexFineAlignment"})
            server.bend(call, not_offered);
    }

    // Of the second tray, whose other fields are checked on the way.
    std::vector<float32> alignment()
    {
        // An empty result fails the caller's comparison, so a failed read cannot pass unnoticed.
        if (DEV_getFineAlignTrayInfo(handle, 1, &trays, &count, nullptr) != 0 || count != 2) return {};
        const TessaryFineAlignTrayInfo &tray = *trays[1];
        EXPECT_THAT((Texts{tray.tray_name, tray.tray_alias, tray.media_name[0], tray.media_alias[0]}),
                    ElementsAre("Tray2", "Bypass", "Card", "Postcard"));
        EXPECT_THAT((std::vector{tray.tray_number, tray.num_media, trays[0]->duplex, trays[0]->media_duplex[0]}),
                    ElementsAre(2, 1, 1, 1));
        // Holds only once an alignment has been set, so call this after a setter. The next check
        // takes a duplex A of 0 as never set, so a test that sets duplex values needs another
        // number there.
        EXPECT_NE(tray.alignment_timestamp, 0U);
        EXPECT_EQ(tray.duplex_alignment_timestamp != 0, tray.duplex_alignment_A != 0);
        // Copied before the trays are freed below.
        const std::vector values{tray.alignment_A,        tray.alignment_B,        tray.alignment_C,
                                 tray.duplex_alignment_A, tray.duplex_alignment_B, tray.duplex_alignment_C};
        for (TessaryFineAlignTrayInfo *one : taken(trays, count)) DEV_freeFineAlignTrayInfo(handle, one, nullptr);
        return values;
    }

    TessaryFineAlignTrayInfo **trays = stale<TessaryFineAlignTrayInfo *>();
    int32 count = 77;
};

TEST_F(TrayAlignment, FractionsAreReadBackAsTheyWereSet)
{
    ASSERT_EQ(DEV_setFineAlignment(handle, 1, 2, 0.25F, -1.5F, 3, "A4", nullptr), 0);
    // The simplex setter leaves the duplex values at 0.
    EXPECT_THAT(alignment(), ElementsAre(0.25, -1.5, 3, 0, 0, 0));
    ASSERT_EQ(DEV_setDuplexFineAlignment(handle, 1, 2, 1, 2, 3, 4.5F, 5.5F, 6.5F, nullptr, nullptr), 0);
    EXPECT_THAT(alignment(), ElementsAre(1, 2, 3, 4.5, 5.5, 6.5));
}

TEST_F(TrayAlignment, AnOlderServerGetsAndGivesWholeSteps)
{
    make_server_older();
    ASSERT_EQ(DEV_setFineAlignment(handle, 1, 2, 2.75F, -2.75F, 0.5F, "A4", nullptr), 0);
    EXPECT_EQ(server.log("DEV_setAlignmentValuesWithPageSize").at(0).arguments.at(0).text, "A4");
    // Values are cut toward zero: -2.75 becomes -2, where rounding down would give -3, and 0.5
    // becomes 0.
    EXPECT_THAT(alignment(), ElementsAre(2, -2, 0, 0, 0, 0));
    ASSERT_EQ(DEV_setDuplexFineAlignment(handle, 1, 2, 1.9F, 2.9F, 3.9F, -4.9F, 5.9F, 6.9F, nullptr, nullptr), 0);
    EXPECT_THAT(alignment(), ElementsAre(1, 2, 3, -4, 5, 6));
}

TEST_F(TrayAlignment, WhatIsNoWholeStepIsNotSentToAnOlderServer)
{
    make_server_older();
    // The last two are the closest floats outside int32: 2147483648 and -2147483904. Converting
    // such a value to an integer is undefined in C++, so it has to be refused first.
    for (const float32 value : {NAN, INFINITY, 0x1p31F, -0x1.000002p31F}) {
        EXPECT_EQ(DEV_setFineAlignment(handle, 1, 2, 0, 0, value, "A4", nullptr), -1);
        EXPECT_EQ(DEV_setDuplexFineAlignment(handle, 1, 2, 0, 0, 0, 0, value, 0, "A4", nullptr), -1);
        // The newer calls are tried, as they would take any float. The refusal comes before an
        // older call is sent.
        EXPECT_THAT(new_calls(server, "trpc_ping"), ElementsAre("DEV_setFineAlignment", "DEV_setDuplexFineAlignment"));
    }
    // Exactly -2147483648 still fits. It is the last of the three values, so it comes right after
    // the page size on the wire.
    DEV_setFineAlignment(handle, 1, 2, 0, 0, -0x1p31F, "A4", nullptr);
    EXPECT_EQ(server.log("DEV_setAlignmentValuesWithPageSize").at(0).arguments.at(1).number, INT32_MIN);
}

TEST_F(TrayAlignment, OnlyTraysThatCameAreHandedOut)
{
    server.bend("DEV_getFineAlignTrayInfo", without_reply);
    ASSERT_EQ(DEV_getFineAlignTrayInfo(handle, 1, &trays, &count, nullptr), 0);
    EXPECT_FALSE(trays || count);

    make_server_older();
    EXPECT_EQ(DEV_getFineAlignTrayInfo(handle, 1, &trays, nullptr, nullptr), -1);
    const std::vector absent_tray{Value::none()};
    server.bend("DEV_getTrayInfo", answering(-11, absent_tray, 1));
    EXPECT_EQ(DEV_getFineAlignTrayInfo(handle, 1, &trays, &count, nullptr), -11);
    // Trays that come with a failure are not handed out.
    EXPECT_FALSE(trays || count);

    server.bend("DEV_getTrayInfo", answering(0, absent_tray, 1));
    ASSERT_EQ(DEV_getFineAlignTrayInfo(handle, 1, &trays, &count, nullptr), 0);
    // A missing tray keeps its place as a null entry, so callers have to expect one.
    EXPECT_THAT(taken(trays, count), ElementsAre(nullptr));

    server.bend("DEV_getTrayInfo", without_reply);
    ASSERT_EQ(DEV_getFineAlignTrayInfo(handle, 1, &trays, &count, nullptr), 0);
    // Here an empty reply gives a list with no entries, while the newer call gives null. Callers
    // should go by the count.
    EXPECT_NE(trays, nullptr);
    EXPECT_THAT(taken(trays, count), IsEmpty());
}

} // namespace
