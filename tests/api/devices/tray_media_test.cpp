#include "tray_media.h"

namespace {

using Choice = printserver::Settings::Choice;
using testing::FloatNear;

class TrayMediaSizes : public DevicesTest {
protected:
    void set(const std::string &key, const std::string &text) { server.settings.add_text(0, "vidInput" + key, text); }
};

TEST_F(TrayMediaSizes, EveryTrayIsMeasuredInPointsWithOneRequest)
{
    const TrayMedia found(handle);
    ASSERT_EQ(found.result, 0);
    EXPECT_THAT(found.trays, ElementsAre("Tray1", "Tray2"));
    EXPECT_THAT(found.media, ElementsAre("A4", "Card"));
    EXPECT_THAT(found.across, ElementsAre(FloatNear(841.891F, 0.001F), FloatNear(288.0036F, 0.0001F)));
    EXPECT_THAT(found.along, ElementsAre(FloatNear(595.277F, 0.001F), FloatNear(432.0036F, 0.0001F)));
    EXPECT_THAT(found.custom, ElementsAre(0, 1));
    EXPECT_THAT(new_calls(server, "trpc_ping"), ElementsAre("ATTR_openSession", "ATTR_getAttributeKey", "ATTR_getDefault",
                                                            "ATTR_getMultipleDefaults", "ATTR_closeSession"));
}

TEST_F(TrayMediaSizes, AMediumIsStandardWhenItsPageSizeFits)
{
    set("NumOfTrays", "1");
    set("1MediaName", "Letter");
    set("1DimUnit", "");
    set("1MediaDimXFeedDirDeclared", "8");
    set("1MediaDimFeedDirDeclared", "10 inches"); // 612 by 756 points

    const auto paper = [](const char *text, int32 flags = 0) {
        return Choice{"Letter", flags, Attributes{{"PaperDimension", text}}};
    };
    const auto command = [](const char *text, const char *size) {
        return Choice{"Letter", 0, Attributes{{"PaperDimension", size}, {"command", text}}};
    };
    const char *const fits = "612 756";
    const std::pair<std::vector<Choice>, bool> cases[] = {
        {{paper("613.9 754.1 and more")}, true},
        {{paper("\"612 756\"")}, true},
        {{paper("\"\"612 756")}, false},
        {{paper("614 756")}, false},
        {{paper("612 754")}, false},
        {{paper("756 612")}, false},
        {{paper(fits, TESSARY_ATTR_FLAG_VALUE_CUSTOM), paper(fits)}, false},
        {{paper("612"), {"Letter"}, paper(fits)}, true},
        {{{"letter", 0, Attributes{{"PaperDimension", fits}}}}, false},
        {{{"Letter", 0, Attributes{{"PaperDimension", fits}, {"CustomPrintSize", ""}}}}, false},
        {{command("[1 1] /PageSize x [612 756] /Box [0 0]", "1 1")}, true},
        {{command("/PageSize [\"612 756]", fits)}, false},
        {{command("/PageSize ] [1 1", fits)}, true},
        {{command("/Size [1 1]", fits)}, true}};
    for (const auto &one : cases) {
        server.settings.add(0, {.name = "PageSize", .values = one.first});
        EXPECT_THAT(TrayMedia(handle).custom, ElementsAre(!one.second)) << "case " << &one - cases;
    }
}

TEST_F(TrayMediaSizes, TheServersNumbersAreNotTrusted)
{
    for (const char *side : {"0", "-5", "wide", "2147483648"}) {
        set("1MediaDimXFeedDirDeclared", side);
        EXPECT_EQ(TrayMedia(handle).across.at(0), 0) << side;
    }
    EXPECT_EQ(DEV_getTrayMediaDimensions(handle, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), -1);

    server.forget();
    const std::pair<const char *, int32> counts[] = {{"0", 0},       {"-99999999999", 0}, {"some", 0},
                                                     {"65536", -10}, {"4294967297", -10}, {"99999999999999999999999", -10}};
    for (const auto &[count, result] : counts) {
        set("NumOfTrays", count);
        const TrayMedia found(handle);
        EXPECT_EQ(found.result, result) << count;
        EXPECT_THAT(found.trays, IsEmpty());
    }
    EXPECT_THAT(server.log("ATTR_getMultipleDefaults"), IsEmpty());
}

TEST_F(TrayMediaSizes, WhatTheServerLeavesOutIsUnknown)
{
    server.bend("ATTR_getAttributeKey", {.answer = Answer::result(0)});
    server.bend("ATTR_getMultipleDefaults", answering(0, std::vector<const char *>{nullptr, "A4", "8"}, 3));
    const TrayMedia found(handle);
    EXPECT_THAT(found.trays, ElementsAre("NULL", "NULL"));
    EXPECT_THAT(found.media, ElementsAre("A4", "NULL"));
    EXPECT_THAT(found.across, ElementsAre(612, 0));
    EXPECT_THAT(found.along, ElementsAre(0, 0));
    EXPECT_THAT(found.custom, ElementsAre(1, 1));
}

TEST(TrayMediaFaults, ARefusalIsTheResultAndLeavesNoSession)
{
    sweep(refusals, {}, [](Round &round) {
        round.server.devices.add_samples();
        const TrayMedia found = round.disturb([&] { return TrayMedia(round.handle); });
        const bool is_done = round.failed.empty() || round.failed == "ATTR_closeSession";
        EXPECT_EQ(found.result, is_done ? 0 : round.refusal);
        EXPECT_EQ(found.trays.size(), is_done ? 2U : 0U);
        EXPECT_EQ(round.left_behind().empty(), round.failed != "ATTR_closeSession");
    });
}

TEST_F(TrayMediaSizes, TheKeyIsReleasedAlsoWhenTheConnectionHasGone)
{
    server.bend("ATTR_getAttributeKey", {.cut = Bend::Cut::after_reply});
    EXPECT_EQ(TrayMedia(handle).result, TESSARY_RESULT_CONNECTION_FAILED); // the leak checker tells the rest
}

} // namespace
