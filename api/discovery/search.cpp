#include "api/discovery/search.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cstring>
#include <deque>
#include <system_error>
#include <thread>
#include <unordered_map>
#include <utility>

#include <arpa/inet.h>
#include <poll.h>
#include <unistd.h>

#include "api/discovery/addresses.h"
#include "api/discovery/ini.h"
#include "api/discovery/messages.h"
#include "api/discovery/sender.h"
#include "services/ticket_id.h"
#include "standard_descriptors.h"

namespace zorp10 {
namespace {

constexpr int pass_length = 100; // milliseconds, in which a cancel may go unnoticed

// Any machine can send as many answers as it likes. These are the bytes of them that a search keeps: room for thousands of
// servers, and for hundreds of devices of each.
constexpr std::size_t most_of_all = 4 << 20;
constexpr std::size_t most_of_one = 64 << 10;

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
    std::size_t bytes = 0; // of the answers that the record is made of
    bool reported = false;
    bool probed = false; // the server has answered for itself, so the record is complete
};

// Keyed by address, and remembered in the order in which they were found, the latest first.
class Entries {
public:
    Entry *find(const std::string &address)
    {
        const auto found = by_address_.find(address);
        return found == by_address_.end() ? nullptr : found->second;
    }
    Entry &add(Server server)
    {
        Entry &entry = entries_.emplace_front();
        entry.server = std::move(server);
        by_address_.emplace(entry.server->ip_address, &entry);
        return entry;
    }
    std::deque<Entry> &latest_first() { return entries_; }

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
    // These give the entry that has taken the answer in, or NULL.
    Entry *take_server_name(const Link &link, const Reply &reply);
    Entry *take_device_name(const Link &link, const Reply &reply);
    Entry *take_probe_reply(const Reply &reply);
    void ask_for_next_device(const Link &link, const Entry &entry, in_addr agent);
    void report(Entry &entry);

    const Search &wanted_;
    const Addresses own_ = broadcast_addresses();
    const SnmpSettings snmp_ = snmp_settings();
    std::deque<Link> links_;
    std::vector<pollfd> watched_; // three sockets of each link, in its order
    std::vector<std::jthread> senders_;
    Entries entries_;
    TessaryResult result_ = TESSARY_RESULT_OK;
    std::size_t bytes_ = 0; // of all entries
    std::chrono::steady_clock::time_point start_;
    int64 shown_ = 0; // seconds that the ticket has counted
    bool over_ = false;
};

Run::Run(const Search &wanted) : wanted_(wanted)
{
    const char *const ip_lo = wanted.ip_lo ? wanted.ip_lo : "255.255.255.255";
    const char *const ip_hi = wanted.ip_lo && wanted.ip_hi ? wanted.ip_hi : ip_lo;
    if (const std::optional<Range> range = read_range(ip_lo, ip_hi))
        open_links(*range);
    else
        result_ = TESSARY_RESULT_BAD_PARAM;
    start_ = std::chrono::steady_clock::now();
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
    const bool arrived = poll(watched_.data(), watched_.size(), pass_length) > 0;
    const auto elapsed = std::chrono::floor<std::chrono::seconds>(std::chrono::steady_clock::now() - start_).count();
    // One second more, for answers that are still on their way.
    over_ = nb_is_canceled(wanted_.ticket) || elapsed > wanted_.seconds;
    if (elapsed > shown_) show_progress(elapsed);
    if (!arrived) return;

    // One datagram of each socket, so that none of them keeps the others waiting.
    for (std::size_t i = 0; i < watched_.size(); ++i)
        if (watched_[i].revents != 0) receive(links_[i / 3], watched_[i].fd);
}

void Run::show_progress(int64 elapsed)
{
    const double percent = wanted_.seconds > 0 ? 99.0 * static_cast<double>(elapsed) / wanted_.seconds : 99;
    TicketId(wanted_.ticket).report(static_cast<int32>(elapsed - shown_), static_cast<float32>(std::min(percent, 99.0)));
    shown_ = elapsed;
}

void Run::receive(const Link &link, int socket)
{
    std::array<char, 8192> buffer;
    sockaddr_in from{};
    socklen_t size = sizeof from;
    const ssize_t length =
        recvfrom(socket, buffer.data(), buffer.size(), MSG_DONTWAIT, reinterpret_cast<sockaddr *>(&from), &size);
    if (length < 0 || bytes_ > most_of_all) return;
    const std::string sender = text_of(from.sin_addr);
    const Reply reply{{buffer.data(), static_cast<std::size_t>(length)},
                      from.sin_addr,
                      isLocalIp(sender.c_str(), own_.get()) ? "127.0.0.1" : sender};
    Entry *const entry = socket == link.server_names   ? take_server_name(link, reply)
                         : socket == link.device_names ? take_device_name(link, reply)
                                                       : take_probe_reply(reply);
    if (!entry) return;
    entry->bytes += reply.bytes.size();
    bytes_ += reply.bytes.size();
}

Entry *Run::take_server_name(const Link &link, const Reply &reply)
{
    const std::string_view name = read_server_name(reply.bytes);
    if (name.empty() || entries_.find(reply.address)) return nullptr;
    Server server = new_server(name);
    set_address(*server, reply.address);
    Entry &entry = entries_.add(std::move(server));
    ask_for_next_device(link, entry, reply.sender);
    return &entry;
}

Entry *Run::take_device_name(const Link &link, const Reply &reply)
{
    Entry *const entry = entries_.find(reply.address);
    const std::string_view name = read_device_name(reply.bytes);
    if (!entry || entry->probed || name.empty() || entry->bytes > most_of_one) return nullptr;
    add_device(*entry->server, name);
    ask_for_next_device(link, *entry, reply.sender);
    return entry;
}

void Run::ask_for_next_device(const Link &link, const Entry &entry, in_addr agent)
{
    const auto device = static_cast<uint32>(entry.server->num_devices) + 1;
    send_to(link.device_names, device_name_query(snmp_, device), agent, snmp_port);
}

Entry *Run::take_probe_reply(const Reply &reply)
{
    Server server = read_probe_reply(reply.bytes);
    if (!server) return nullptr;
    set_address(*server, reply.address);
    Entry *entry = entries_.find(reply.address);
    if (entry)
        entry->server = std::move(server);
    else
        entry = &entries_.add(std::move(server));
    bytes_ -= std::exchange(entry->bytes, 0);
    entry->probed = true;
    report(*entry);
    return entry;
}

void Run::report(Entry &entry)
{
    if (!wanted_.report || entry.reported || nb_is_canceled(wanted_.ticket)) return;
    entry.reported = true;
    wanted_.report(entry.server.get());
}

} // namespace

Found search(const Search &wanted)
{
    zorpcore::fill_standard_descriptors();
    return Run(wanted).to_the_end();
}

} // namespace zorp10
