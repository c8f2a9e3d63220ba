#include "api/discovery.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cstring>
#include <deque>
#include <ranges>
#include <system_error>
#include <thread>
#include <unordered_map>

#include <arpa/inet.h>
#include <poll.h>
#include <unistd.h>

#include "api/discovery_addresses.h"
#include "api/discovery_ini.h"
#include "api/discovery_messages.h"
#include "api/discovery_sender.h"

namespace zorp10 {
namespace {

class Socket {
public:
    Socket() : number_(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, IPPROTO_UDP))
    {
        if (number_ < 0) throw std::system_error(errno, std::generic_category());
    }
    ~Socket() { close(number_); }
    Socket(const Socket &) = delete;
    Socket &operator=(const Socket &) = delete;
    operator int() const { return number_; }

    void allow_broadcast() const
    {
        const int on = 1;
        setsockopt(number_, SOL_SOCKET, SO_BROADCAST, &on, sizeof on);
    }
    void bind_to(const char *address) const
    {
        sockaddr_in own{};
        own.sin_family = AF_INET;
        std::memcpy(&own.sin_addr, address, sizeof own.sin_addr);
        bind(number_, reinterpret_cast<const sockaddr *>(&own), sizeof own);
    }

private:
    int number_;
};

// Each question has a socket of its own, which tells the answers apart.
struct Link {
    Socket server_names;
    Socket device_names;
    Socket probes;
};

struct Reply {
    std::string_view bytes;
    in_addr sender;
    std::string address; // the sender's as a text, 127.0.0.1 for this machine
};

struct Entry {
    Server server;
    bool reported = false;
    bool probed = false; // the server has answered for itself, so the record is complete
};

// Keyed by address, and remembered in the order in which they were found.
class Entries {
public:
    Entry *find(const std::string &address)
    {
        const auto found = by_address_.find(address);
        return found == by_address_.end() ? nullptr : found->second;
    }
    Entry &add(Server server)
    {
        Entry &entry = entries_.emplace_back();
        entry.server = std::move(server);
        by_address_.emplace(entry.server->ip_address, &entry);
        return entry;
    }
    auto latest_first() { return std::views::reverse(entries_); }

private:
    std::deque<Entry> entries_;
    std::unordered_map<std::string, Entry *> by_address_;
};

class Run {
public:
    explicit Run(const Search &wanted);
    Found to_the_end();

private:
    void open_links(const Range &range);
    void read_ini_servers(const char *ip_lo, const char *ip_hi);
    void pass();
    void show_progress(int64 elapsed);
    void receive(const Link &link, int socket);
    void take_server_name(const Link &link, const Reply &reply);
    void take_device_name(const Link &link, const Reply &reply);
    void take_probe_reply(const Reply &reply);
    void ask_for_next_device(const Link &link, const Entry &entry, in_addr agent);
    void report(Entry &entry);

    static int64 seconds_now()
    {
        using namespace std::chrono;
        return duration_cast<seconds>(steady_clock::now().time_since_epoch()).count();
    }

    const Search &wanted_;
    const Addresses own_ = broadcast_addresses();
    const SnmpSettings snmp_ = snmp_settings();
    std::deque<Link> links_;
    std::vector<pollfd> watched_; // three sockets of each link, in its order
    std::vector<std::jthread> senders_;
    Entries entries_;
    TessaryResult result_ = TESSARY_RESULT_OK;
    int64 start_ = 0;
    int64 shown_ = 0; // seconds that the ticket has counted
    bool over_ = false;
    bool cancelled_ = false;
};

Run::Run(const Search &wanted) : wanted_(wanted)
{
    const char *const ip_lo = wanted.ip_lo ? wanted.ip_lo : "255.255.255.255";
    const char *const ip_hi = wanted.ip_lo && wanted.ip_hi ? wanted.ip_hi : ip_lo;
    if (const std::optional<Range> range = read_range(ip_lo, ip_hi))
        open_links(*range);
    else
        result_ = TESSARY_RESULT_BAD_PARAM;
    start_ = seconds_now();
    read_ini_servers(ip_lo, ip_hi);
}

// A broadcast goes out on every interface; the system finds the way to any other address. Without an interface that can
// broadcast nothing is sent.
void Run::open_links(const Range &range)
{
    const bool everywhere = range.first == INADDR_BROADCAST;
    const int32 interfaces = numAddresses(own_.get());
    const Questions questions{range, wanted_.seconds, wanted_.packets_per_second, server_name_query(snmp_)};
    for (int32 i = 0; i < (everywhere ? interfaces : std::min(interfaces, 1)); ++i) {
        const Link &link = links_.emplace_back();
        for (const Socket *const socket : {&link.server_names, &link.device_names, &link.probes}) {
            watched_.push_back({*socket, POLLIN, 0});
            if (range.broadcast) socket->allow_broadcast();
            if (everywhere) socket->bind_to(own_.get()[i]);
        }
        senders_.emplace_back(ask, questions, int{link.probes}, int{link.server_names});
    }
}

void Run::read_ini_servers(const char *ip_lo, const char *ip_hi)
{
    for (Server &server : read_ini_file("./ovuwubo.ini"))
        if (!entries_.find(server->ip_address) && inIpRange(server->ip_address, ip_lo, ip_hi)) entries_.add(std::move(server));
}

Found Run::to_the_end()
{
    while (!over_) pass();
    for (std::jthread &sender : senders_) sender.request_stop();
    Found found{result_, {}};
    for (Entry &entry : entries_.latest_first()) {
        report(entry);
        found.servers.push_back(std::move(entry.server));
    }
    return found;
}

void Run::pass()
{
    const bool arrived = poll(watched_.data(), watched_.size(), 1000) > 0;
    const int64 elapsed = seconds_now() - start_;
    cancelled_ = wanted_.ticket && nb_is_canceled(wanted_.ticket);
    over_ = cancelled_ || elapsed > wanted_.seconds;
    show_progress(elapsed);
    if (!arrived) return;

    // One datagram of each link, so that none of them keeps the others waiting.
    auto sockets = watched_.begin();
    for (const Link &link : links_) {
        const auto next = sockets + 3;
        const auto ready = std::find_if(sockets, next, [](const pollfd &socket) { return socket.revents != 0; });
        if (ready != next) receive(link, ready->fd);
        sockets = next;
    }
}

void Run::show_progress(int64 elapsed)
{
    if (!wanted_.ticket) return;
    const double percent = wanted_.seconds > 0 ? 99.0 * static_cast<double>(elapsed) / wanted_.seconds : 99;
    nb_update_progress(wanted_.ticket, static_cast<int32>(elapsed - shown_), static_cast<float32>(std::min(percent, 99.0)));
    shown_ = elapsed;
}

void Run::receive(const Link &link, int socket)
{
    std::array<char, 8192> buffer;
    sockaddr_in from{};
    socklen_t size = sizeof from;
    const ssize_t length =
        recvfrom(socket, buffer.data(), buffer.size(), MSG_DONTWAIT, reinterpret_cast<sockaddr *>(&from), &size);
    if (length < 0) return;
    char sender[INET_ADDRSTRLEN] = "";
    inet_ntop(AF_INET, &from.sin_addr, sender, sizeof sender);
    const Reply reply{
        {buffer.data(), static_cast<std::size_t>(length)}, from.sin_addr, isLocalIp(sender, own_.get()) ? "127.0.0.1" : sender};
    if (socket == link.server_names)
        take_server_name(link, reply);
    else if (socket == link.device_names)
        take_device_name(link, reply);
    else
        take_probe_reply(reply);
}

void Run::take_server_name(const Link &link, const Reply &reply)
{
    const std::string_view name = read_server_name(reply.bytes);
    if (name.empty() || entries_.find(reply.address)) return;
    Server server = new_server(name);
    set_address(*server, reply.address);
    ask_for_next_device(link, entries_.add(std::move(server)), reply.sender);
}

void Run::take_device_name(const Link &link, const Reply &reply)
{
    Entry *const entry = entries_.find(reply.address);
    const std::string_view name = read_device_name(reply.bytes);
    if (!entry || entry->probed || name.empty()) return;
    add_device(*entry->server, name);
    ask_for_next_device(link, *entry, reply.sender);
}

void Run::ask_for_next_device(const Link &link, const Entry &entry, in_addr agent)
{
    const auto device = static_cast<uint32>(entry.server->num_devices) + 1;
    send_to(link.device_names, device_name_query(snmp_, device), agent, snmp_port);
}

void Run::take_probe_reply(const Reply &reply)
{
    Server server = read_probe_reply(reply.bytes);
    if (!server) return;
    set_address(*server, reply.address);
    Entry *entry = entries_.find(reply.address);
    if (entry)
        entry->server = std::move(server);
    else
        entry = &entries_.add(std::move(server));
    entry->probed = true;
    report(*entry);
}

void Run::report(Entry &entry)
{
    if (!wanted_.report || entry.reported || cancelled_) return;
    entry.reported = true;
    wanted_.report(entry.server.get());
}

} // namespace

Found search(const Search &wanted) { return Run(wanted).to_the_end(); }

} // namespace zorp10
