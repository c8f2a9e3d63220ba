// Searches for print servers, as applications make them. The network is this test's own: its interfaces and hosts lie in
// 127.0.0.0/8, and what goes to any other address is noted and dropped.
#include <gmock/gmock.h>

#include <chrono>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <thread>

#include <arpa/inet.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <sys/resource.h>
#include <unistd.h>

#include "api/discovery/addresses.h"
#include "comes_true.h"
#include "discovery_replies.h"
#include "layers.h"

using namespace std::chrono_literals;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Le;
using testing::Not;
using testing::UnorderedElementsAre;

namespace {

using Clock = std::chrono::steady_clock;
using Texts = std::vector<std::string>;

const auto real_sendto = reinterpret_cast<decltype(&sendto)>(dlsym(RTLD_NEXT, "sendto"));

sockaddr_in loopback(const std::string &address)
{
    sockaddr_in to{};
    to.sin_family = AF_INET;
    to.sin_addr.s_addr = inet_addr(address.c_str());
    EXPECT_EQ(ntohl(to.sin_addr.s_addr) >> 24, 127u) << address;
    return to;
}

std::string text_of(const sockaddr_in &address)
{
    char text[INET_ADDRSTRLEN];
    return inet_ntop(AF_INET, &address.sin_addr, text, sizeof text);
}

// A machine that may be a print server, have an SNMP agent, or both. It answers at once, in the sending thread.
class Host {
public:
    explicit Host(const std::string &address, std::string probe_reply = "", std::string name = "", Texts devices = {})
        : probe_reply_(std::move(probe_reply)), name_(std::move(name)), devices_(std::move(devices)), own_(loopback(address))
    {
        EXPECT_EQ(bind(socket_, reinterpret_cast<sockaddr *>(&own_), sizeof own_), 0);
        socklen_t size = sizeof own_;
        getsockname(socket_, reinterpret_cast<sockaddr *>(&own_), &size);
    }
    ~Host() { close(socket_); }
    Host(const Host &) = delete;
    Host &operator=(const Host &) = delete;

    std::string address() const { return text_of(own_); }

    void take(int from, const std::string &datagram, int port)
    {
        real_sendto(from, datagram.data(), datagram.size(), 0, reinterpret_cast<const sockaddr *>(&own_), sizeof own_);
        char buffer[1000];
        sockaddr_in asker{};
        socklen_t size = sizeof asker;
        const ssize_t length = recvfrom(socket_, buffer, sizeof buffer, 0, reinterpret_cast<sockaddr *>(&asker), &size);
        const std::string reply = answer({buffer, static_cast<std::size_t>(length)}, port);
        if (!reply.empty()) send(reply, asker);
    }
    void send(const std::string &datagram, const sockaddr_in &to) const
    {
        real_sendto(socket_, datagram.data(), datagram.size(), 0, reinterpret_cast<const sockaddr *>(&to), sizeof to);
    }

private:
    std::string answer(const std::string &question, int port) const
    {
        if (port == 9906) return question == std::string("Knock Knock!", 13) ? probe_reply_ : "";
        if (name_.empty()) return "";
        if (question.find("\x5d\xda\xd6\x9b") != std::string::npos) return snmp_reply(question, name_);
        // Its number from 0, as far as the last byte tells.
        const auto device = (static_cast<std::size_t>(question[question.size() - 3]) + 127) % 128;
        return snmp_reply(question, device < devices_.size() ? devices_[device] : "");
    }

    const std::string probe_reply_;
    const std::string name_;
    const Texts devices_;
    const int socket_ = socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in own_;
};

struct Sent {
    std::string to; // "address:port"
    sockaddr_in from;
    bool may_broadcast;
    Clock::time_point when;
};

struct Network {
    std::mutex lock;
    Texts interfaces;
    bool readable = true;
    std::deque<Host> hosts;
    std::vector<Sent> sent;

    void carry(int from, const std::string &datagram, const sockaddr_in &to)
    {
        const std::lock_guard held(lock);
        const int port = ntohs(to.sin_port);
        for (Host &host : hosts)
            if (host.address() == text_of(to) || text_of(to) == "255.255.255.255") host.take(from, datagram, port);
        sockaddr_in own{};
        socklen_t size = sizeof own;
        getsockname(from, reinterpret_cast<sockaddr *>(&own), &size);
        int may_broadcast = 0;
        socklen_t option_size = sizeof may_broadcast;
        getsockopt(from, SOL_SOCKET, SO_BROADCAST, &may_broadcast, &option_size);
        sent.push_back({text_of(to) + ":" + std::to_string(port), own, may_broadcast != 0, Clock::now()});
    }

    // What was sent to addresses that begin so.
    std::vector<Sent> sent_to(const std::string &beginning)
    {
        const std::lock_guard held(lock);
        std::vector<Sent> found;
        for (const Sent &one : sent)
            if (one.to.starts_with(beginning)) found.push_back(one);
        return found;
    }
} network;

} // namespace

// The library finds these in the program before the system's.
#define SEEN_BY_THE_LIBRARY extern "C" __attribute__((visibility("default")))

SEEN_BY_THE_LIBRARY ssize_t sendto(int from, const void *data, size_t size, int, const sockaddr *to, socklen_t)
{
    network.carry(from, {static_cast<const char *>(data), size}, *reinterpret_cast<const sockaddr_in *>(to));
    return static_cast<ssize_t>(size);
}

SEEN_BY_THE_LIBRARY int getifaddrs(ifaddrs **list) noexcept
{
    const std::lock_guard held(network.lock);
    if (!network.readable) return -1;
    *list = nullptr;
    const auto add = [list](const std::string &address, unsigned flags) {
        auto *const own = new sockaddr_in(loopback(address));
        *list = new ifaddrs{*list, nullptr, flags, reinterpret_cast<sockaddr *>(own), nullptr, {}, nullptr};
    };
    for (auto address = network.interfaces.rbegin(); address != network.interfaces.rend(); ++address)
        add(*address, IFF_UP | IFF_BROADCAST);
    add("127.0.0.1", IFF_UP | IFF_LOOPBACK);
    *list = new ifaddrs{*list, nullptr, IFF_BROADCAST, nullptr, nullptr, {}, nullptr}; // without an address
    return 0;
}

SEEN_BY_THE_LIBRARY void freeifaddrs(ifaddrs *list) noexcept
{
    while (list) {
        const std::unique_ptr<ifaddrs> first(list);
        delete reinterpret_cast<sockaddr_in *>(first->ifa_addr);
        list = first->ifa_next;
    }
}

namespace {

// A search in the background.
class Search {
public:
    Search(int32 seconds, int32 rate, const char *ip_lo = nullptr, const char *ip_hi = nullptr)
    {
        const auto note = [](TessaryDiscoveredQuarnEx *server, void *self) { static_cast<Search *>(self)->note(*server); };
        EXPECT_EQ(DISCOV_getQuarnList(seconds, rate, const_cast<char *>(ip_lo), const_cast<char *>(ip_hi), nullptr, note, this,
                                      &servers_, &count_, &ticket),
                  TESSARY_RESULT_OK);
    }
    ~Search()
    {
        NB_cancel_block_destroy(&ticket);
        DISCOV_freeDiscoveredQuarnExList(servers_, count_, nullptr);
        tessary_free(servers_);
    }
    Search(const Search &) = delete;
    Search &operator=(const Search &) = delete;

    TessaryResult result()
    {
        TessaryResult result = TESSARY_RESULT_PENDING;
        NB_blockAndCheck(&ticket, &result);
        return result;
    }
    Texts found()
    {
        result();
        Texts found;
        for (int32 i = 0; i < count_; ++i) found.push_back(summary(*servers_[i]));
        return found;
    }
    Texts reported()
    {
        const std::lock_guard held(lock_);
        return reported_;
    }

    TessaryNBTicket ticket{-1, nullptr};

private:
    void note(const TessaryDiscoveredQuarnEx &server)
    {
        const std::lock_guard held(lock_);
        reported_.push_back(summary(server));
    }

    std::mutex lock_;
    Texts reported_;
    TessaryDiscoveredQuarnEx **servers_ = nullptr;
    int32 count_ = 0;
};

class Discovery : public testing::Test {
protected:
    // An application may have many files open, so the numbers of the search's sockets are high.
    static void SetUpTestSuite()
    {
        rlimit limit{};
        getrlimit(RLIMIT_NOFILE, &limit);
        limit.rlim_cur = limit.rlim_max;
        setrlimit(RLIMIT_NOFILE, &limit);
        for (int i = 0; i < 1024; ++i) open("/dev/null", O_RDONLY | O_CLOEXEC);
    }

    void SetUp() override
    {
        // Without this the library would send to real addresses.
        ASSERT_EQ(dlsym(RTLD_DEFAULT, "sendto"), reinterpret_cast<void *>(&sendto));
        std::filesystem::create_directories(folder);
        std::filesystem::current_path(folder);
        network.interfaces = {"127.0.1.1", "127.0.1.2"};
        network.sent.clear();
    }
    void TearDown() override
    {
        network.hosts.clear();
        std::filesystem::current_path("/");
        std::filesystem::remove_all(folder);
    }

    static void list_in_ini_file(const std::vector<std::pair<std::string, std::string>> &servers)
    {
        std::ofstream file("ovuwubo.ini");
        file << "servers\n";
        for (const auto &[name, address] : servers)
            file << "[" << name << "]\nServerName=" << address << "\nDevice1=Listed\nIPXAddr=\n";
    }

    const std::filesystem::path folder = testing::TempDir() + "zorp10_discovery_" + std::to_string(getpid());
};

} // namespace

TEST_F(Discovery, MergesTheAnswersOfAnAddress)
{
    network.hosts.emplace_back("127.0.0.2", probe_reply("press", {"Left", "dev0"}), "agent", Texts{"Other"});
    network.hosts.emplace_back("127.0.0.3", "", "proofer", Texts{"Upper", "Lower"});
    network.hosts.emplace_back("127.0.0.4", "Who is there?");
    network.hosts.emplace_back("127.0.1.2", probe_reply("own", {}), "agent", Texts{"Other"});
    list_in_ini_file({{"press", "127.0.0.2"}, {"idle", "10.9.9.9"}});

    Search search(1, -1);
    ASSERT_TRUE(comes_true([&] { return search.reported().size() == 2; }));
    EXPECT_THAT(search.reported(), UnorderedElementsAre("press at 127.0.0.2: Left dev0", "own at 127.0.0.1:"));
    const auto device_queries = [] { return network.sent_to("127.0.0.3:161"); };
    ASSERT_TRUE(comes_true([&] { return device_queries().size() == 3; })); // one has no answer
    network.hosts[0].send(snmp_reply("....", "Late"), device_queries()[0].from);
    EXPECT_EQ(search.result(), TESSARY_RESULT_OK);

    const Texts found = search.found();
    ASSERT_EQ(found.size(), 4u);
    EXPECT_THAT(Texts(found.begin(), found.begin() + 2),
                UnorderedElementsAre("own at 127.0.0.1:", "proofer at 127.0.0.3: Upper Lower"));
    EXPECT_EQ(found[2], "idle at 10.9.9.9: Listed");
    EXPECT_EQ(found[3], "press at 127.0.0.2: Left dev0");
    const Texts reported = search.reported();
    EXPECT_THAT(Texts(reported.begin() + 2, reported.end()),
                ElementsAre("proofer at 127.0.0.3: Upper Lower", "idle at 10.9.9.9: Listed"));

    for (const char *const port : {"9906", "161"}) {
        Texts from;
        for (const Sent &one : network.sent_to(std::string("255.255.255.255:") + port)) {
            from.push_back(text_of(one.from));
            EXPECT_TRUE(one.may_broadcast);
        }
        EXPECT_THAT(from, UnorderedElementsAre("127.0.1.1", "127.0.1.2"));
    }
    EXPECT_EQ(device_queries().size(), 3u);
    EXPECT_THAT(network.sent_to("127.0.0.2"), IsEmpty());
}

TEST_F(Discovery, AsksEveryAddressOfARangeOnce)
{
    list_in_ini_file({{"inside", "127.10.3.0"}, {"beside", "127.15.0.7"}});
    const struct {
        const char *ip_lo, *ip_hi;
        TessaryResult result;
        Texts asked;
        Texts found;
    } cases[] = {
        {"127.10.2.254",
         "127.10.3.1",
         TESSARY_RESULT_OK,
         {"127.10.2.254", "127.10.2.255", "127.10.3.0", "127.10.3.1"},
         {"inside at 127.10.3.0: Listed"}},
        {"127.11.0.1", "127.11.0.02", TESSARY_RESULT_OK, {"127.11.0.1", "127.11.0.2"}, {}},
        {"127.12.0.9", "127.12.0.3", TESSARY_RESULT_OK, {"127.12.0.9"}, {}},
        {"127.13.0.1", nullptr, TESSARY_RESULT_OK, {"127.13.0.1"}, {}},
        {"127.14.0.1/24", "nonsense", TESSARY_RESULT_OK, {"127.14.0.255"}, {}},
        {"127.15.0.1", "127.15.0.256", TESSARY_RESULT_BAD_PARAM, {}, {"beside at 127.15.0.7: Listed"}},
        {"127.16.0.256", "127.16.0.9", TESSARY_RESULT_BAD_PARAM, {}, {}},
        {"127.17.0.1/33", nullptr, TESSARY_RESULT_BAD_PARAM, {}, {}},
    };
    std::deque<Search> searches;
    std::size_t datagrams = 0;
    for (const auto &one : cases) {
        searches.emplace_back(30, -1, one.ip_lo, one.ip_hi);
        datagrams += 2 * one.asked.size();
    }
    ASSERT_TRUE(comes_true([=] { return network.sent_to("").size() >= datagrams; }));
    for (Search &search : searches) NB_cancel(&search.ticket);
    for (const auto &one : cases) {
        Search &search = searches[static_cast<std::size_t>(&one - cases)];
        EXPECT_EQ(search.result(), one.result) << one.ip_lo;
        EXPECT_EQ(search.found(), one.found) << one.ip_lo;
        Texts expected;
        for (const std::string &address : one.asked) expected.insert(expected.end(), {address + ":9906", address + ":161"});
        Texts asked;
        for (const Sent &sent : network.sent_to(std::string(one.ip_lo, 7))) {
            asked.push_back(sent.to);
            EXPECT_EQ(sent.may_broadcast, std::strchr(one.ip_lo, '/') != nullptr); // or the system refuses to send it
        }
        EXPECT_EQ(asked, expected) << one.ip_lo;
    }
}

TEST_F(Discovery, KeepsToItsRate)
{
    const auto start = Clock::now();
    Search usual(30, -1, "127.20.0.0", "127.20.1.255");
    Search slow(30, 10, "127.21.0.1", "127.21.0.3");
    Search unlimited(1, 0, "127.22.0.0", "127.22.15.255"); // more than the usual rate allows in its time
    unlimited.result();                                    // looking at the network meanwhile would hold its sender up
    EXPECT_EQ(network.sent_to("127.22.").size(), 2 * 4096);
    ASSERT_TRUE(
        comes_true([] { return network.sent_to("127.20.").size() == 2 * 512 && network.sent_to("127.21.").size() == 2 * 3; }));
    // 251 addresses in each tenth of a second, and one when the rate allows fewer.
    EXPECT_GE(network.sent_to("127.20.0.251:9906")[0].when - start, 100ms);
    EXPECT_GE(network.sent_to("127.20.1.246:9906")[0].when - start, 200ms);
    EXPECT_GE(network.sent_to("127.21.0.3:9906")[0].when - start, 200ms);
    for (Search *const search : {&usual, &slow}) NB_cancel(&search->ticket);
}

TEST_F(Discovery, EndsEarlyWhenCancelled)
{
    network.hosts.emplace_back("127.0.0.2", probe_reply("press", {"Left", "dev0"}));
    network.hosts.emplace_back("127.0.0.3", "", "proofer", Texts{"Upper"});
    const auto start = Clock::now();
    Search search(30, -1);
    ASSERT_TRUE(comes_true([&] { return search.reported().size() == 1 && network.sent_to("127.0.0.3:161").size() == 2; }));
    NB_cancel(&search.ticket);
    EXPECT_EQ(search.result(), TESSARY_RESULT_OK);
    EXPECT_LT(Clock::now() - start, 15s);
    EXPECT_THAT(search.found(), UnorderedElementsAre("press at 127.0.0.2: Left dev0", "proofer at 127.0.0.3: Upper"));
    EXPECT_THAT(search.reported(), ElementsAre("press at 127.0.0.2: Left dev0"));
}

// Whatever arrives: a search ends in time, keeps only so much of it, and never says that it is further than it is.
TEST_F(Discovery, TakesNoHarmFromAFlood)
{
    struct Progress {
        TessaryNBTicket *ticket;
        std::vector<float32> percents;
        int32 count;
    };
    network.hosts.emplace_back("127.0.0.3", "", "endless", Texts(128, std::string(127, 'x')));
    Search search(1, -1);
    Progress progress{&search.ticket, {}, 0};
    const auto note = [](char *state) {
        auto &progress = *reinterpret_cast<Progress *>(state);
        NB_checkTicket(progress.ticket, &progress.percents.emplace_back(), &progress.count, nullptr);
    };
    NB_registerProgressCallback(&search.ticket, 1, 1, &progress, note);

    ASSERT_TRUE(comes_true([] { return network.sent_to("255.255.255.255:9906").size() == 2; }));
    const sockaddr_in asker = network.sent_to("255.255.255.255:9906")[0].from;
    const std::string longest = probe_reply(std::string(8000, 'x'), {});
    Host stranger("127.0.0.9");
    for (int i = 0; i < 1000; ++i) {
        Host("127.40." + std::to_string(i / 250) + "." + std::to_string(i % 250)).send(longest, asker);
        stranger.send(std::string(static_cast<std::size_t>(i % 4), '\0'), asker);
        if (i % 5 == 0) std::this_thread::sleep_for(1ms); // or the system drops most of them
    }
    EXPECT_EQ(search.result(), TESSARY_RESULT_OK);
    EXPECT_LT(search.found().size(), 600u);
    EXPECT_THAT(search.found(), Not(Contains(HasSubstr("127.0.0.9"))));
    EXPECT_LT(network.sent_to("127.0.0.3:161").size(), 1000u);

    EXPECT_LE(progress.count, 2); // the seconds that have passed
    ASSERT_FALSE(progress.percents.empty());
    EXPECT_EQ(progress.percents.back(), 100);
    progress.percents.pop_back();
    EXPECT_THAT(progress.percents, Each(Le(99)));
}

// Without an interface that can broadcast only the ini file tells of servers.
TEST_F(Discovery, GivesShortRecordsToo)
{
    network.interfaces.clear();
    std::ofstream("ovuwubo.ini") << "\n[bare]\nServerName=127.30.0.1\nIPXAddr=\n"
                                    "[full]\nServerName=127.30.0.2\nDevice1=Left\nDevice1=Right\nIPXAddr=\n";
    char first[] = "127.30.0.1", last[] = "127.30.0.9", wrong[] = "127.30.0.256";

    Texts reported;
    const auto note = [](TessaryDiscoveredQuarn *server, void *state) {
        static_cast<Texts *>(state)->push_back(summary(*server));
    };
    TessaryNBTicket tickets[3] = {{-1, nullptr}, {-1, nullptr}, {-1, nullptr}};
    DISCOV_getQuarnListExCallback(0, nullptr, nullptr, note, &reported, &tickets[0]);
    NB_cancel(&tickets[0]); // has no effect

    TessaryDiscoveredQuarn *untouched[1] = {};
    TessaryDiscoveredQuarn **none = untouched;
    int32 refused = -1;
    DISCOV_getQuarnListEx(0, &none, &refused, first, wrong, &tickets[1]);

    int32 unwritten = -1;
    std::pair<TessaryNBTicket *, int> stopped{&tickets[2], 0};
    const auto stop = [](TessaryDiscoveredQuarnEx *, void *state) {
        auto &[ticket, calls] = *static_cast<decltype(stopped) *>(state);
        ++calls;
        NB_cancel(ticket);
    };
    DISCOV_getQuarnList(0, 0, nullptr, nullptr, nullptr, stop, &stopped, nullptr, &unwritten, &tickets[2]);

    TessaryDiscoveredQuarn **servers = nullptr;
    int32 count = 0;
    ASSERT_EQ(DISCOV_getQuarnListEx(0, &servers, &count, first, last, nullptr), TESSARY_RESULT_OK);
    Texts found;
    for (int32 i = 0; i < count; ++i) found.push_back(summary(*servers[i]));
    EXPECT_EQ(DISCOV_freeQuarnList(&servers, count, nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(found, ElementsAre("full at 127.30.0.2: Left", "bare at 127.30.0.1: NULL"));

    TessaryResult results[3];
    for (int i = 0; i < 3; ++i) NB_blockAndCheck(&tickets[i], &results[i]);
    for (TessaryNBTicket &ticket : tickets) NB_destroy(&ticket);
    EXPECT_THAT(results, ElementsAre(TESSARY_RESULT_OK, TESSARY_RESULT_BAD_PARAM, TESSARY_RESULT_OK));
    EXPECT_EQ(reported, found);
    EXPECT_EQ(none, untouched);
    EXPECT_EQ(refused, 2);
    EXPECT_EQ(unwritten, -1);
    EXPECT_EQ(stopped.second, 1); // of two servers
    EXPECT_THAT(network.sent, IsEmpty());

    EXPECT_EQ(DISCOV_getQuarnListEx(0, nullptr, &count, nullptr, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
}

TEST_F(Discovery, KnowsItsOwnMachine)
{
    char name[1024];
    ASSERT_EQ(gethostname(name, sizeof name), 0);
    char **const list = getIPs();
    const std::pair<std::string, int32> cases[] = {{"127.0.0.1", 1}, {name, 1},    {"127.0.1.2", 1},
                                                   {"127.0.0.2", 0}, {"press", 0}, {"", 0}};
    for (auto [host, local] : cases) {
        int32 flag = -1;
        EXPECT_EQ(DISCOV_isHostLocal(host.data(), &flag, nullptr), TESSARY_RESULT_OK);
        EXPECT_EQ(flag, local) << host;
    }
    EXPECT_EQ(numAddresses(list), 2); // stays until the next getIPs, whatever else asks for addresses
    EXPECT_EQ(isLocalIp("127.0.1.1", list), 1);

    network.readable = false;
    char **const fallback = getIPs();
    network.readable = true;
    EXPECT_EQ(numAddresses(fallback), 1);
    EXPECT_EQ(isLocalIp("127.0.0.1", fallback), 1);
}
