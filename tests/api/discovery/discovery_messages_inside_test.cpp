// What a search sends, and how it reads what comes from outside: datagrams, the ini file, addresses.
#include <gmock/gmock.h>

#include <cstdlib>
#include <fstream>
#include <random>

#include <arpa/inet.h>
#include <unistd.h>

#include "api/discovery/addresses.h"
#include "api/discovery/ini.h"
#include "api/discovery/messages.h"
#include "discovery_replies.h"

using namespace zorp10;
using namespace std::string_literals;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

std::vector<std::string> texts(char **array, int32 count) { return {array, array + count}; }

std::vector<std::string> read_ini(const std::string &contents)
{
    const std::string path = testing::TempDir() + "zorp10_ini_" + std::to_string(getpid());
    std::ofstream(path, std::ios::binary) << contents;
    std::vector<std::string> found;
    for (const Server &server : read_ini_file(path.c_str())) found.push_back(summary(*server));
    unlink(path.c_str());
    return found;
}

const std::string good_reply = probe_reply("press", {"Left", "Right", "dev0", "dev1"});

} // namespace

TEST(SnmpQueries, AreWholeMessages)
{
    const std::string arc = "\x2b\x06\x01\x04\x01\x81\xfd\x59"; // 1.3.6.1.4.1.32473
    EXPECT_EQ(server_name_query({}), "\x30\x2f\x02\x01\x00\x04\x06tandem"
                                     "\xa0\x22\x02\x04\x5d\xda\xd6\x9b\x02\x01\x00\x02\x01\x00"
                                     "\x30\x14\x30\x12\x06\x0e"s +
                                         arc + "\x01\x01\x01\x03\x01\x00\x05\x00"s);
    EXPECT_THAT(device_name_query({}, 127), HasSubstr("\x06\x0f" + arc + "\x01\x03\x02\x01\x01\x04\x7f\x05\x00"s));
    EXPECT_THAT(device_name_query({}, 128), HasSubstr("\x06\x10" + arc + "\x01\x03\x02\x01\x01\x04\x81\x00\x05\x00"s));

    const std::string longer = server_name_query({.community = std::string(300, 'c'), .enterprise = 0xffffffff});
    EXPECT_THAT(longer, testing::StartsWith("\x30\x82\x01\x59\x02\x01\x00\x04\x82\x01\x2c\x63"s));
    EXPECT_EQ(longer.size(), 4u + 0x159);
    EXPECT_THAT(longer, HasSubstr("\x2b\x06\x01\x04\x01\x8f\xff\xff\xff\x7f\x01"s));
}

TEST(SnmpQueries, FollowTheEnvironment)
{
    setenv("ZORP_SNMP_COMMUNITY", "proofing", 1);
    setenv("ZORP_SNMP_ENTERPRISE_ARC", "1.3.6.1.4.1.4294967295", 1);
    EXPECT_EQ(snmp_settings().community, "proofing");
    EXPECT_EQ(snmp_settings().enterprise, 4294967295);
    for (const char *const wrong : {"32473", "1.3.6.1.4.1.", "1.3.6.1.4.1.5.6", "1.3.6.1.4.1.4294967296", "1.3.6.1.4.2.5"}) {
        setenv("ZORP_SNMP_ENTERPRISE_ARC", wrong, 1);
        testing::internal::CaptureStderr();
        EXPECT_EQ(snmp_settings().enterprise, 32473u) << wrong;
        EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr(wrong));
    }
    unsetenv("ZORP_SNMP_COMMUNITY");
    unsetenv("ZORP_SNMP_ENTERPRISE_ARC");
}

TEST(SnmpReplies, GiveTheTextAtTheirEnd)
{
    const struct {
        std::string reply;
        std::string server;
        std::string device;
    } cases[] = {
        {"..\x04\x05press", "press", "press"},
        {"..\x04\x01p", "p", ""},
        {"..\x04\x02pq", "pq", "pq"},
        {"..\x04\x7f" + std::string(127, 'x'), std::string(127, 'x'), std::string(127, 'x')},
        {"..\x04\x80" + std::string(128, 'x'), "", ""},
        {"..\x04\x00"s, "", ""},
        {"..\x05\x00"s, "", ""},
        {"..\x04\x02\x05\x00"s, "", ""}, // the second device's number and an empty value
        {"..\x04\x02\x04\x00"s, "", ""}, // and an empty text
        {"..\x04\x06press", "", ""},
        {"\x04\x05press", "", ""}, // nothing before it: no message
        {"", "", ""},
    };
    for (const auto &[reply, server, device] : cases) {
        EXPECT_EQ(read_server_name(reply), server) << testing::PrintToString(reply);
        EXPECT_EQ(read_device_name(reply), device) << testing::PrintToString(reply);
    }
}

TEST(ProbeReplies, FillTheWholeRecord)
{
    const Server server = read_probe_reply(good_reply);
    ASSERT_TRUE(server);
    EXPECT_STREQ(server->server_name, "press");
    EXPECT_THAT(texts(server->device_pretty_names, server->num_devices), ElementsAre("Left", "Right"));
    EXPECT_THAT(texts(server->device_ugly_names, server->num_devices), ElementsAre("dev0", "dev1"));
    const TessaryAttributes &info = *server->quarn_info;
    EXPECT_THAT(texts(info.keys, info.num_attributes),
                ElementsAre("trpc version", "serial number", "server version", "operating system", "build type", "VKT version"));
    EXPECT_THAT(texts(info.values, info.num_attributes), ElementsAreArray(server_versions));
    EXPECT_EQ(info.locked, nullptr);
    EXPECT_EQ(info.subattrs, nullptr);

    const Server without_devices = read_probe_reply(probe_reply("press", {}));
    ASSERT_TRUE(without_devices);
    EXPECT_EQ(without_devices->num_devices, 0);
    EXPECT_STREQ(without_devices->quarn_info->values[0], "20");
}

TEST(ProbeReplies, AreRefusedWhenTheyLie)
{
    for (std::size_t size = 0; size < good_reply.size(); ++size) {
        std::string cut = good_reply.substr(0, size);
        if (size >= 4) cut.replace(0, 4, big_endian(static_cast<unsigned>(size)));
        EXPECT_FALSE(read_probe_reply(cut)) << size;
    }
    const std::size_t count = good_reply.find("press") + 6;
    for (const unsigned devices : {3u, 40u, 0x7fffffffu, 0x80000000u, 0xffffffffu}) {
        std::string reply = good_reply;
        EXPECT_FALSE(read_probe_reply(reply.replace(count, 4, big_endian(devices)))) << devices;
    }
    testing::internal::CaptureStderr();
    EXPECT_FALSE(read_probe_reply(good_reply + '\0'));
    const std::string size = std::to_string(good_reply.size());
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "ERROR: packet sizes do not match: " + size + " != " + std::to_string(good_reply.size() + 1) + "\n");
}

TEST(Replies, OfAnyKindAreReadSafely)
{
    std::mt19937 random(5);
    const auto below = [&](std::size_t limit) { return random() % limit; };
    const std::string seeds[] = {good_reply, snmp_reply(device_name_query({}, 2), "Left")};
    for (int round = 0; round < 20000; ++round) {
        std::string reply = seeds[below(2)];
        for (std::size_t changes = 1 + below(4); changes > 0; --changes)
            reply[below(reply.size())] = static_cast<char>(below(4) ? below(8) : below(256));
        reply.resize(below(4) ? reply.size() : below(reply.size() + 1));
        if (reply.size() >= 4) reply.replace(0, 4, big_endian(static_cast<unsigned>(reply.size())));

        // A block of its own size, so that the sanitizers see every read beyond it.
        const std::vector<char> block(reply.begin(), reply.end());
        const std::string_view datagram(block.data(), block.size());
        if (const Server server = read_probe_reply(datagram)) {
            ASSERT_LE(server->num_devices, static_cast<int32>(reply.size()));
            texts(server->device_pretty_names, server->num_devices);
            texts(server->device_ugly_names, server->num_devices);
        }
        ASSERT_LT(read_server_name(datagram).size(), 128u);
        ASSERT_LT(read_device_name(datagram).size(), 128u);
    }
}

TEST(IniFile, ListsItsServers)
{
    const std::string first = "[one]\r\nServerName=  10.0.0.5 \r\nDevice1=Left\r\nDevice2=no\r\nDevice1=Right\r\nIPXAddr=0\r\n";
    const std::string second = "[two]\nServerName=10.0.0.6\nIPXAddr="; // no line end
    const struct {
        std::string contents;
        std::vector<std::string> found;
    } cases[] = {
        {"", {}},
        {"title\n" + first + second, {"one at 10.0.0.5 : Left Right", "two at 10.0.0.6:"}},
        {first + second, {"two at 10.0.0.6:"}}, // the first line is never a section
        {"\n[lost]\nServerName=10.0.0.4\n" + second, {"two at 10.0.0.6:"}},
        {"\n[lost]\nIPXAddr=\nServerName=10.0.0.4\nIPXAddr=\n[lost]\nServerName= \nIPXAddr=\n", {}},
        {"\n[open\nServerName=10.0.0.4\nIPXAddr=\n", {"open at 10.0.0.4:"}},
        {"\n[]\nServerName=1\nServerName=2\n servername=3\nIPXAddr=\n", {" at 2:"}},
        {"\n[" + std::string(600, 'n') + "\nServerName=1\nIPXAddr=\n", {std::string(510, 'n') + " at 1:"}},
        {"\n[nul]\nServerName=1\0002\nIPXAddr=\n"s, {"nul at 1:"}},
    };
    for (const auto &[contents, found] : cases) EXPECT_EQ(read_ini(contents), found) << contents;
    EXPECT_THAT(read_ini_file("/nowhere/at/all"), IsEmpty());
}

TEST(IniFile, OfAnySizeEnds)
{
    std::string section = "\n[big]\nServerName=1\n";
    for (int i = 0; i < 300000; ++i) section += "Device1=\n";
    EXPECT_THAT(read_ini(section + "IPXAddr=\n"), IsEmpty());
    EXPECT_THAT(read_ini_file("/dev/zero"), IsEmpty());
}

TEST(Addresses, AreReadAsNumbers)
{
    for (const char *const valid : {"10.0.0.1", "255.255.255.255", "10.0.0.1/24", "010.0.0.01"})
        EXPECT_EQ(is_valid_ip(valid), 1) << valid;
    for (const char *const wrong : {"0.0.0.0", "10.0.0.256", "10.0.0", "10.0.0.-1", "", "press", "4294967306.0.0.1"})
        EXPECT_EQ(is_valid_ip(wrong), 0) << wrong;
}

TEST(Addresses, LieInRangesWithBothEnds)
{
    const struct {
        const char *address, *first, *last;
        int32 inside;
    } cases[] = {
        {"10.0.0.5", "10.0.0.5", "10.0.1.9", 1},     {"10.0.1.9", "10.0.0.5", "10.0.1.9", 1},
        {"10.0.0.4", "10.0.0.5", "10.0.1.9", 0},     {"10.0.1.10", "10.0.0.5", "10.0.1.9", 0},
        {"10.0.0.7", "10.0.0.9", "10.0.0.5", 0},     {"press", "10.0.0.5", "10.0.1.9", 0},
        {"press", "10.0.0.5", "255.255.255.255", 1}, {"press", "255.255.255.255", "10.0.0.5", 1},
    };
    for (const auto &[address, first, last, inside] : cases)
        EXPECT_EQ(inIpRange(address, first, last), inside) << address << " in " << first << " to " << last;
}

TEST(Addresses, WithAPrefixOrAMaskAreDirectedBroadcasts)
{
    const struct {
        const char *text;
        int32 result;
        const char *broadcast;
    } cases[] = {
        {"192.168.1.7/24", 1, "192.168.1.255"},
        {"192.168.1.7/255.255.255.0", 1, "192.168.1.255"},
        {"192.168.1.7/32", 1, "192.168.1.7"},
        {"192.168.1.7/0", 1, "255.255.255.255"},
        {"192.168.1.7", 0, "0.0.0.0"},
        {"192.168.1.7/33", -1, "0.0.0.0"},
        {"192.168.1.7/-1", -1, "0.0.0.0"},
        {"192.168.1.7/255.255", -1, "0.0.0.0"},
        {"192.168.1.7/255.255.256.0", -1, "0.0.0.0"},
        {"0.0.0.0/8", -1, "0.0.0.0"},
        {"press", -1, "0.0.0.0"},
    };
    for (const auto &[text, result, broadcast] : cases) {
        uint32 address = 0;
        EXPECT_EQ(isDirectedBroadcast(text, &address), result) << text;
        EXPECT_EQ(address, inet_addr(broadcast)) << text;
    }
}
