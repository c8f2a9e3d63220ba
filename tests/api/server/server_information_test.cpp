// What a server says of itself, whichever of the newer calls it has.
#include <zorp10/server.h>

#include "server_test.h"

namespace {

using printserver::Answer;
using printserver::ServerControl;
using testing::ElementsAre;

const std::vector<std::string> newer_calls{"SERVER_getInfo64", "SERVER_getDiskInfoEx", "SERVER_getDiskInfo",
                                           "SERVER_getProductID"};

class Information : public ServerTest {
protected:
    void make_old()
    {
        for (const std::string &call : newer_calls) server.bend(call, {.not_offered = true});
    }

    // The text, or the result of a failure.
    std::string product()
    {
        char stale[] = "stale", *text = stale;
        const TessaryResult result = SERVER_getProductID(handle, &text, nullptr);
        EXPECT_EQ(text == nullptr, result != 0);
        const std::string answer = text ? text : std::to_string(result);
        tessary_free(text);
        return answer;
    }

    struct Disks {
        char **servers = nullptr;
        int64 *free = nullptr, *total = nullptr;
        int32 count = -1;
        ~Disks() { freeStringList(servers, count), tessary_free(free), tessary_free(total); }
    };
    TessaryResult read(Disks &to) { return SERVER_getDiskInfoEx(handle, &to.servers, &to.free, &to.total, &to.count, nullptr); }
};

TEST_F(Information, IsTheSameFromServersOfEveryAge)
{
    const ServerControl::Information set{"Atlas",   "2.1", "77",      "de",      "CET", 5LL << 32,
                                         9LL << 32, -1024, 1LL << 40, 1LL << 33, 12};
    server.control.set(set);
    server.files.write("/not-scsi0/product.name", ServerControl::product);
    for (std::size_t lacking = 0; lacking <= newer_calls.size(); ++lacking) {
        SCOPED_TRACE(lacking);
        if (lacking > 0) server.bend(newer_calls[lacking - 1], {.not_offered = true});
        server.forget();

        TessaryServerInfo64 *info = nullptr;
        ASSERT_EQ(SERVER_getInfo64(handle, &info, nullptr), 0);
        EXPECT_THAT((std::vector<std::string>{info->name, info->version, info->serial_number, info->locale, info->timezone}),
                    ElementsAre("Atlas", "2.1", "77", "de", "CET"));
        EXPECT_THAT((std::vector{info->disk_available, info->disk_total, info->memory_available, info->memory_total,
                                 info->epoch_time, info->uptime}),
                    ElementsAre(set.disk_available, set.disk_total, -1024, set.memory_total, set.epoch_time, 12));
        SERVER_freeInfo64(handle, info, nullptr);
        EXPECT_EQ(server.log("SERVER_getInfo").size(), lacking == 0 ? 0u : lacking < 3 ? 1u : 2u);
        EXPECT_EQ(SERVER_getInfo64(handle, nullptr, nullptr), 0);

        int64 free = 0, total = 0;
        EXPECT_EQ(SERVER_getDiskInfo(handle, &free, nullptr, nullptr), 0);
        EXPECT_EQ(SERVER_getDiskInfo(handle, nullptr, &total, nullptr), 0);
        EXPECT_EQ(std::pair(free, total), std::pair(set.disk_available, set.disk_total));

        Disks disks;
        ASSERT_EQ(read(disks), 0);
        ASSERT_EQ(disks.count, 1);
        EXPECT_STREQ(disks.servers[0], lacking < 2 ? "Atlas" : handle->hostname);
        EXPECT_EQ(std::pair(disks.free[0], disks.total[0]), std::pair(free, total));
        EXPECT_EQ(SERVER_getDiskInfoEx(handle, nullptr, nullptr, nullptr, &disks.count, nullptr), lacking < 2 ? 0 : -1);

        EXPECT_EQ(product(), ServerControl::product);
        EXPECT_EQ(server.log("FT_openSession").size(), lacking < 4 ? 0u : 1u);
    }
}

TEST_F(Information, TakesTheDiskFiguresFromTheDiskCallWhereThereIsOne)
{
    server.control.set({.disk_available = (1LL << 50) + 1});
    server.bend("SERVER_getInfo64", {.not_offered = true});
    TessaryServerInfo64 *info = nullptr;
    ASSERT_EQ(SERVER_getInfo64(handle, &info, nullptr), 0);
    EXPECT_EQ(info->disk_available, (1LL << 50) + 1);
    SERVER_freeInfo64(nullptr, info, nullptr);
}

TEST_F(Information, FallsBackOnlyForAMissingCall)
{
    for (const std::string &call : newer_calls) server.bend(call, {.answer = Answer::result(-99)});
    Disks disks;
    EXPECT_EQ(SERVER_getInfo64(handle, nullptr, nullptr), -99);
    EXPECT_EQ(SERVER_getDiskInfo(handle, nullptr, nullptr, nullptr), -99);
    EXPECT_EQ(read(disks), -99);
    EXPECT_EQ(product(), "-99");
    EXPECT_EQ(server.log().size(), 4u);
}

TEST_F(Information, FailsWithoutTheOlderRecord)
{
    const auto text = printserver::Value::of("text");
    const auto record = printserver::record(text, text, text, text, text, 1, 1, 1, 1, int64{1}, int64{1});
    const std::pair<Answer, int> cases[] = {
        {Answer::result(0), -10}, {Answer::only(0), -10}, {Answer::with({printserver::Value::of(-2), record}), -2}};
    make_old();
    for (const auto &[answer, expected] : cases) {
        server.bend("SERVER_getInfo", {.answer = answer});
        int64 free = 7;
        EXPECT_EQ(SERVER_getDiskInfo(handle, &free, nullptr, nullptr), expected);
        EXPECT_EQ(free, 7);
        Disks disks;
        EXPECT_EQ(read(disks), expected);
        EXPECT_EQ(disks.count, 0);

        TessaryServerInfo64 own{}, *info = &own;
        EXPECT_EQ(SERVER_getInfo64(handle, &info, nullptr), expected);
        EXPECT_EQ(info, &own) << "the disk call failed";
        server.bend("SERVER_getInfo", {.answer = answer, .after = 1});
        EXPECT_EQ(SERVER_getInfo64(handle, &info, nullptr), expected);
        EXPECT_EQ(info, nullptr);
    }
}

TEST_F(Information, ReadsTheProductOfAnOlderServerFromItsFiles)
{
    make_old();
    EXPECT_EQ(product(), "-5");
    server.files.write("/not-scsi0/persist/product.name", "Second\n");
    EXPECT_EQ(product(), "Second\n");
    const std::pair<std::string, std::string> firsts[] = {
        {"", ""}, {{"a\0b", 3}, "a"}, {std::string(2000, 'x'), std::string(1023, 'x')}};
    for (const auto &[bytes, expected] : firsts) {
        server.files.write("/not-scsi0/product.name", bytes);
        EXPECT_EQ(product(), expected);
    }
    EXPECT_EQ(left_behind(), "");

    server.bend("FT_openSession", {.answer = Answer::result(-2)});
    EXPECT_EQ(product(), "-2");
    EXPECT_EQ(SERVER_getProductID(handle, nullptr, nullptr), -1);
}

TEST_F(Information, ComesAsTextsAndBytes)
{
    char *level = nullptr, *page = nullptr;
    int8 *serial = nullptr;
    int32 length = 0;
    ASSERT_EQ(SERVER_getTessarySupportLevel(handle, &level, nullptr), 0);
    ASSERT_EQ(SERVER_getConfigPageFilename(handle, &page, nullptr), 0);
    ASSERT_EQ(SERVER_getSerialString(handle, &serial, &length, nullptr), 0);
    EXPECT_STREQ(level, ServerControl::support_level);
    EXPECT_STREQ(page, ServerControl::configuration_page);
    EXPECT_EQ(std::string(serial, serial + length), ServerControl::serial_string);
    tessary_free(level), tessary_free(page), tessary_free(serial);
}

TEST(NoServer, IsRefusedByEveryComposedOperation)
{
    char *text = nullptr;
    boolean asleep = 0;
    EXPECT_THAT(
        (std::vector{SERVER_getInfo64(nullptr, nullptr, nullptr), SERVER_getProductID(nullptr, &text, nullptr),
                     SERVER_getDiskInfo(nullptr, nullptr, nullptr, nullptr),
                     SERVER_getDiskInfoEx(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), SERVER_restart(nullptr, nullptr),
                     SERVER_restoreDefaults(nullptr, nullptr), SERVER_checkSleepState(nullptr, &asleep),
                     SERVER_isIdle(nullptr, nullptr), SERVER_setServerName(nullptr, "a", nullptr),
                     SERVER_saveConfiguration(nullptr, "a", nullptr), SERVER_restoreConfiguration(nullptr, "a", nullptr)}),
        testing::Each(TESSARY_RESULT_INVALID_HANDLE));
}

} // namespace
