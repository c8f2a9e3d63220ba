/*
 * Checks the orders that make a device print and the questions about which pages it can print,
 * above all how the library copes with servers that lack a call. Print orders go to a newer call,
 * named with a trailing "2", and fall back to the older one only if the server does not offer it.
 * Page lists and page keys fall back to a feature's bit mask and to names the library holds
 * itself. Bends on the server choose the path, and its log shows which calls arrived and with what
 * arguments.
 */
#include <future>

#include "devices_stage.h"

namespace {

using Feature = printserver::PrintServer::Feature;

// For an order with two calls, the name is the older one's and the arguments are those without the
// user. Arguments stay empty where the table's entries are not compared.
struct Order {
    std::string call;
    TessaryResult (*give)(TessaryServerHandle *);
    std::string arguments{}; // in wire order
};

// The wire order is the reverse of the parameter order: device 1 and page 7 arrive as "7 1 ". The
// trailing space comes from arguments_of().
const Order prints[] = {
    {"DEV_printPage", [](TessaryServerHandle *to) { return DEV_printPage(to, 1, TESSARY_JOB_LOG, nullptr); }, "7 1 "},
    {"DEV_printAlignmentPage", [](TessaryServerHandle *to) { return DEV_printAlignmentPage(to, 1, "Tray1", -2, "A4", nullptr); },
     "A4 -2 Tray1 1 "},
    {"DEV_printAlignmentConfirmationPage",
     [](TessaryServerHandle *to) { return DEV_printAlignmentConfirmationPage(to, 1, nullptr, 0, "A3", nullptr); },
     "A3 0 NULL 1 "}};
const Order without_older_call[] = {
    {"DEV_diagnostic", [](TessaryServerHandle *to) { return DEV_diagnostic(to, 1, TESSARY_DEV_DIAG_MULTIPASS, 30, nullptr); }},
    {"DEV_printOEMPage", [](TessaryServerHandle *to) { return DEV_printOEMPage(to, 1, "chart", nullptr, nullptr, 0, nullptr); }},
    {"DEV_videoActions", [](TessaryServerHandle *to) { return DEV_videoActions(to, 1, "{}", nullptr, nullptr); }}};

std::string arguments_of(const printserver::Received &call)
{
    std::string line;
    for (const Value &value : call.arguments)
        line += (value.kind == Value::Kind::int32 ? std::to_string(value.number) : printserver::text_of(value).value_or("NULL")) +
                " ";
    return line;
}

class DevicePages : public DevicesTest {
protected:
    std::vector<TessaryPage> pages()
    {
        // Both outputs start with values that must be overwritten, and the list has to be null
        // exactly when the count is 0.
        TessaryPage *list = stale<TessaryPage>();
        int32 count = 77;
        EXPECT_EQ(DEV_getAvailablePages(handle, &list, &count, nullptr), 0);
        EXPECT_EQ(list == nullptr, count == 0);
        return taken(list, count);
    }

    // Or the failure.
    std::string key_of(int32 page)
    {
        char *key = stale<char>();
        const TessaryResult result = DEV_getPageName(handle, static_cast<TessaryPage>(page), &key, nullptr);
        // stale<char>() returns the same address at each call, so this tells whether the key was
        // left alone, as it must be on failure only.
        EXPECT_EQ(key == stale<char>(), result != 0);
        return result == 0 ? taken(key) : std::to_string(result);
    }
};

TEST_F(DevicePages, OnlyAServerWithoutTheNewerCallIsAskedWithoutTheUser)
{
    server.set_users({{"ada", "secret"}});
    const Connection ada(server, {.encrypted = true, .copied_inputs = true, .username = "ada", .password = "secret"});
    for (const auto &[older, print, arguments] : prints) {
        const std::string newer = older + "2";
        server.forget();
        ASSERT_EQ(print(ada), 0);
        // The user's name and password are the last parameters, so they end the line in reverse:
        // password, then name.
        EXPECT_EQ(arguments_of(server.log(newer).at(0)), arguments + "secret ada ");
        // An ordinary failure is final. Asking the older call after it would print without the
        // user's rights having been considered.
        server.bend(newer, {.answer = Answer::result(-99)});
        EXPECT_EQ(print(ada), -99);
        EXPECT_THAT(server.log(older), IsEmpty());

        server.bend(newer, not_offered);
        ASSERT_EQ(print(ada), 0);
        EXPECT_EQ(arguments_of(server.log(older).at(0)), arguments);
        EXPECT_EQ(print(nullptr), -12);
    }
    ASSERT_EQ(without_older_call[0].give(ada), 0);
    EXPECT_EQ(arguments_of(server.log("DEV_diagnostic").at(0)), "30 2 1 secret ada ");
}

TEST(DeviceOrders, OneWhoseReplyIsLostHasReachedTheServerOnce)
{
    // Each run builds its own server and connection, so the runs share nothing and can go side by
    // side.
    const auto lose_reply = [](const Order &order, const std::string &call) {
        Stage stage({.automatic = true});
        // To reach the older call, the newer one has to be missing.
        if (call == order.call) stage.server.bend(call + "2", not_offered);
        // Only one reply is lost, so a repeated request would succeed and print a second time. The
        // failure and the single log entry rule that out.
        stage.server.bend(call, {.cut = Bend::Cut::before_reply, .times = 1});
        EXPECT_EQ(order.give(stage.handle), TESSARY_RESULT_CONNECTION_FAILED) << call;
        EXPECT_EQ(stage.server.log(call).size(), 1U) << call;
    };
    // The futures come from std::async, so destroying the vector waits for all nine runs.
    std::vector<std::future<void>> side_by_side;
    for (const Order &order : prints)
        for (const char *ending : {"2", ""})
            side_by_side.push_back(std::async(std::launch::async, lose_reply, order, order.call + ending));
    for (const Order &order : without_older_call)
        side_by_side.push_back(std::async(std::launch::async, lose_reply, order, order.call));
}

TEST_F(DevicePages, AServerThatKnowsItsPagesDecides)
{
    EXPECT_THAT(pages(), ElementsAre(0, 1, 7, 9));
    EXPECT_EQ(key_of(9), "TONERREPORT");
    EXPECT_EQ(key_of(TESSARY_DEMO_PAGE), "-1");

    for (const char *call : {"DEV_getAvailablePages", "DEV_getPageName"}) server.bend(call, without_reply);
    EXPECT_THAT(pages(), IsEmpty());
    // Silence is a success with a null key, not a failure.
    EXPECT_EQ(key_of(0), "NULL");
}

TEST_F(DevicePages, TheLibraryKnowsTheKeysOfAnOlderServer)
{
    // The text that comes with the -100 must not be taken for the key.
    server.bend("DEV_getPageName", answering(-100, "left over"));
    Texts keys;
    // -1, 9 and 21 lie outside the library's own names, although a newer server may well know page
    // 9.
    for (const int32 page : {-1, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 19, 20, 21}) keys.push_back(key_of(page));
    EXPECT_THAT(keys, ElementsAre("-1", "CONFIGTITLE", "PSTESTPAGE", "PCLTESTPAGE", "FONTLISTTITLE", "PCLFONTLIST", "HELPTITLE",
                                  "COLREFTITLE", "JOBLOGTITLE", "DEMOPAGETITLE", "-1", "MAILCOMMLOG", "SFTP_LOGNAME", "-1"));
    EXPECT_EQ(DEV_getPageName(handle, TESSARY_CONFIG_PAGE, nullptr, nullptr), -1);
}

TEST_F(DevicePages, AnOlderServerTellsItsPagesInAFeature)
{
    server.bend("DEV_getAvailablePages", not_offered);
    // Masks are hexadecimal; a leading space, "0x" and trailing characters do no harm. The last
    // readable mask counts: after "1", "2" and "none" it is 2, whose bit 1 stands for page 1.
    // Pages come in the library's fixed order, not by bit, and bit 11, in "800", stands for none.
    const std::pair<Texts, std::vector<int32>> cases[] = {{{"7ff"}, {1, 2, 0, 7, 5, 6, 3, 4, 19, 20, 21}},
                                                          {{" 0x5"}, {0, 5}},
                                                          {{"4A!"}, {1, 2, 3}},
                                                          {{"1", "2", "none"}, {1}},
                                                          {{"1", "0"}, {}},
                                                          {{"800"}, {}},
                                                          {{}, {}}};
    for (const auto &[masks, expected] : cases) {
        std::vector<Feature> features;
        for (const std::string &mask : masks) features.push_back({"LCDPages", mask, ""});
        // The feature's name is case-sensitive. If this one counted, the empty cases would list
        // pages.
        features.push_back({"lcdpages", "ff", ""});
        server.set_features(features);
        EXPECT_THAT(pages(), testing::ElementsAreArray(expected));
    }

    using Entries = std::vector<const char *>;
    // Entries without a name or a value are skipped, so the mask stays 10, and its bit 4 is the
    // job log.
    server.bend("FEAT_getFeatureList", answering(0, Entries{"LCDPages", nullptr, "LCDPages"}, Entries{"10", "1", nullptr}, 3));
    EXPECT_THAT(pages(), ElementsAre(TESSARY_JOB_LOG));

    TessaryPage *list = nullptr;
    int32 count = 0;
    EXPECT_EQ(DEV_getAvailablePages(handle, &list, nullptr, nullptr), -1);
    server.bend("FEAT_getFeatureList", {.answer = Answer::result(-11)});
    // An unreadable feature list is an error, unlike one without the feature, which gives an empty
    // list.
    EXPECT_EQ(DEV_getAvailablePages(handle, &list, &count, nullptr), TESSARY_RESULT_SYSTEM_ERROR);
}

} // namespace
