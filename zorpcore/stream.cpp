#include "stream.h"

#include <algorithm>
#include <cerrno>
#include <future>
#include <list>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include "openssl_errors.h"
#include "standard_descriptors.h"
#include "zorpcore.h"

namespace zorpcore {

namespace {

constexpr Refusal host_not_found{ZORPCORE_HOST_NOT_FOUND};
constexpr Refusal system_error{ZORPCORE_SYSTEM_ERROR};
constexpr Refusal no_connection{ZORPCORE_NO_CONNECTION};

// OpenSSL would clean up when the process exits, behind the back of threads that are still in a call.
[[maybe_unused]] const int no_clean_up = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

constexpr timeval a_moment{.tv_sec = 0, .tv_usec = 5000};
constexpr std::size_t sealed_size = 64 << 10; // TLS turns the bytes over in portions of about this size
constexpr int most_waiting = 512 << 10;       // bytes in the system that aren't on their way yet: later calls wait behind them
constexpr auto head_start = std::chrono::milliseconds(250); // of each address over the next
constexpr auto between_repeated = std::chrono::seconds(2);  // attempts, when all addresses have been tried
constexpr std::size_t most_repeated = 8;                    // at a time, so each has sixteen seconds for its answer

struct FreeAddresses {
    void operator()(addrinfo *addresses) const { freeaddrinfo(addresses); }
};
using Addresses = std::unique_ptr<addrinfo, FreeAddresses>;

struct Answer {
    int error = 0;
    Addresses addresses;
};

Answer ask_resolver(const std::string &host, const std::string &port)
{
    addrinfo wanted{};
    wanted.ai_flags = AI_NUMERICSERV;
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo *found = nullptr;
    const int error = getaddrinfo(host.c_str(), port.c_str(), &wanted, &found);
    return {error, Addresses(found)};
}

// The system's resolver knows no time limit, so it runs on a thread that can be left behind.
Addresses look_up(const std::string &host, std::int32_t port, Clock::time_point until)
{
    std::packaged_task<Answer()> task([=] { return ask_resolver(host, std::to_string(port)); });
    auto future = task.get_future();
    std::thread(std::move(task)).detach();
    if (until != never && future.wait_until(until) != std::future_status::ready) throw host_not_found;
    Answer answer = future.get();
    if (answer.error == EAI_SYSTEM || answer.error == EAI_MEMORY) throw system_error;
    if (answer.error) throw host_not_found;
    return std::move(answer.addresses);
}

bool wait_for(std::span<pollfd> descriptors, Clock::time_point until)
{
    for (;;) {
        timespec left{};
        if (until != never) {
            using namespace std::chrono;
            const auto time = std::max(until - Clock::now(), Clock::duration::zero());
            left.tv_sec = duration_cast<seconds>(time).count();
            left.tv_nsec = (time % seconds(1)).count();
        }
        const int ready = ppoll(descriptors.data(), descriptors.size(), until == never ? nullptr : &left, nullptr);
        if (ready >= 0 || errno != EINTR) return ready > 0;
    }
}

// A host that vanishes without closing is noticed after a minute, though nothing is sent to it: when 6 probes, 10 seconds apart,
// have had no answer. A server that is merely busy answers them. The first follows the last packet soon, so that the minute is
// the host's absence and not the time before, when nothing was asked of it.
void keep_alive(int socket)
{
    const auto set = [socket](int level, int option, int value) { setsockopt(socket, level, option, &value, sizeof value); };
    set(SOL_SOCKET, SO_KEEPALIVE, 1);
    set(IPPROTO_TCP, TCP_KEEPIDLE, 10);
    set(IPPROTO_TCP, TCP_KEEPINTVL, 10);
    set(IPPROTO_TCP, TCP_KEEPCNT, 6);
}

// Sets out for an address. Nothing: there is no way to it, or no socket left while others are under way.
std::optional<Descriptor> set_out(const addrinfo &address, bool others_are_under_way)
{
    Descriptor socket(::socket(address.ai_family, address.ai_socktype | SOCK_CLOEXEC | SOCK_NONBLOCK, address.ai_protocol));
    if (socket.number() < 0) {
        if (errno == EAFNOSUPPORT || others_are_under_way) return std::nullopt;
        throw system_error;
    }
    const int on = 1;
    setsockopt(socket.number(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    setsockopt(socket.number(), IPPROTO_TCP, TCP_NOTSENT_LOWAT, &most_waiting, sizeof most_waiting);
    keep_alive(socket.number());
    if (::connect(socket.number(), address.ai_addr, address.ai_addrlen) != 0 && errno != EINPROGRESS) return std::nullopt;
    return socket;
}

bool is_connected(int socket)
{
    int error = 0;
    socklen_t size = sizeof error;
    return getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0;
}

using Attempts = std::list<Descriptor>;

// The connection that comes about by then, if one does. Attempts that fail are dropped.
std::optional<Descriptor> wait_for_answer(std::initializer_list<Attempts *> all, Clock::time_point until)
{
    std::vector<pollfd> sockets;
    for (const Attempts *const attempts : all)
        for (const Descriptor &attempt : *attempts) sockets.push_back({attempt.number(), POLLOUT, 0});
    wait_for(sockets, until);
    auto socket = sockets.begin();
    for (Attempts *const attempts : all)
        for (auto next = attempts->begin(); next != attempts->end(); ++socket) {
            const auto attempt = next++;
            if (!socket->revents) continue;
            if (is_connected(socket->fd)) return std::move(*attempt);
            attempts->erase(attempt);
        }
    return std::nullopt;
}

// An address may swallow all that is sent there. So the next one is soon tried beside it, and the first that answers is taken.
// It may also do so for a while only, and the system repeats itself ever more rarely. So new attempts follow the first ones,
// also where a server has refused, since it may be starting. The first alone decide when there is no connection to be had.
Descriptor connect(const std::string &host, std::int32_t port, Clock::time_point until)
{
    if (port < 0 || port > 65535) throw no_connection;
    fill_standard_descriptors(); // all that the core opens comes after this
    const Addresses addresses = look_up(host, port, until);
    std::vector<const addrinfo *> ways; // the addresses to which there is one
    Attempts first;                     // one for each
    Attempts repeated;
    std::size_t turn = 0;
    Clock::time_point next_repeated;
    for (const addrinfo *next = addresses.get(); next || !first.empty();) {
        if (next) {
            if (auto socket = set_out(*next, !first.empty())) {
                ways.push_back(next);
                first.push_back(std::move(*socket));
            }
            next = next->ai_next;
            next_repeated = Clock::now() + between_repeated;
        } else if (next_repeated <= Clock::now()) {
            if (auto socket = set_out(*ways[turn++ % ways.size()], true)) repeated.push_back(std::move(*socket));
            if (repeated.size() > most_repeated) repeated.pop_front();
            next_repeated = Clock::now() + between_repeated;
        }
        if (first.empty()) continue;
        const auto next_start = next ? Clock::now() + head_start : next_repeated;
        if (auto socket = wait_for_answer({&first, &repeated}, std::min(until, next_start))) return std::move(*socket);
        if (Clock::now() >= until) break;
    }
    throw no_connection;
}

// Nothing to be had from a socket just now, or for ever?
std::optional<std::size_t> outcome(ssize_t size)
{
    if (size >= 0) return static_cast<std::size_t>(size);
    if (errno == EAGAIN || errno == EWOULDBLOCK || errno == EINTR) return 0;
    return std::nullopt;
}

} // namespace

Clock::time_point in_seconds(std::int32_t seconds) { return seconds < 1 ? never : Clock::now() + std::chrono::seconds(seconds); }

Descriptor::~Descriptor()
{
    if (number_ >= 0) close(number_);
}

Alarm::Alarm() : event_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))
{
    if (event_.number() < 0) throw system_error;
}

void Alarm::ring() const { eventfd_write(event_.number(), 1); }

void Alarm::reset() const
{
    eventfd_t rings = 0;
    eventfd_read(event_.number(), &rings);
}

// OpenSSL works on memory only, and under a lock that nobody holds while the network takes its time.
struct Stream::Tls {
    struct Free {
        void operator()(SSL *engine) const { SSL_free(engine); }
        void operator()(SSL_CTX *settings) const { SSL_CTX_free(settings); }
    };
    mutable std::mutex lock;
    std::unique_ptr<SSL, Free> engine;
    Bytes in = Bytes(sealed_size); // for the reading thread
    Bytes out;                     // for the writing one: what the socket still has to take
};

Stream::Stream(const std::string &host, std::int32_t port, bool tls, Clock::time_point until)
    : socket_(connect(host, port, until))
{
    fcntl(socket(), F_SETFL, 0); // it was only to connect without waiting
    for (const int direction : {SO_RCVTIMEO, SO_SNDTIMEO})
        setsockopt(socket(), SOL_SOCKET, direction, &a_moment, sizeof a_moment);
    if (tls) shake_hands(host, until);
}

Stream::~Stream() = default;

void Stream::shake_hands(const std::string &host, Clock::time_point until)
{
    const OwnErrors errors;
    const std::unique_ptr<SSL_CTX, Tls::Free> settings(SSL_CTX_new(TLS_client_method()));
    if (!settings || SSL_CTX_set_min_proto_version(settings.get(), TLS1_2_VERSION) != 1 ||
        SSL_CTX_set_default_verify_paths(settings.get()) != 1)
        throw system_error;

    tls_ = std::make_unique<Tls>();
    tls_->engine.reset(SSL_new(settings.get()));
    SSL *const engine = tls_->engine.get();
    BIO *const in = BIO_new(BIO_s_mem());
    BIO *const out = BIO_new(BIO_s_mem());
    if (!engine || !in || !out) throw system_error;
    SSL_set_bio(engine, in, out);
    SSL_set_verify(engine, SSL_VERIFY_PEER, nullptr);
    if (X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(engine), host.c_str()) != 1 &&
        (SSL_set1_host(engine, host.c_str()) != 1 || SSL_set_tlsext_host_name(engine, host.c_str()) != 1))
        throw no_connection;

    for (;;) {
        ERR_clear_error();
        const int done = SSL_connect(engine);
        const int error = SSL_get_error(engine, done);
        while (send_sealed(false) && unsent())
            if (!wait(POLLOUT, until)) throw no_connection;
        if (done == 1) return;
        if (error != SSL_ERROR_WANT_READ || !wait(POLLIN, until) || !receive_sealed(false)) throw no_connection;
    }
}

std::optional<std::size_t> Stream::read(std::span<char> into, bool wait_a_moment)
{
    if (!tls_) return receive(into, wait_a_moment);
    for (bool fed = false;; fed = true) {
        std::unique_lock lock(tls_->lock);
        SSL *const engine = tls_->engine.get();
        const OwnErrors errors;
        const int size = SSL_read(engine, into.data(), static_cast<int>(into.size()));
        if (size > 0) return size;
        if (SSL_get_error(engine, size) != SSL_ERROR_WANT_READ) return std::nullopt;
        lock.unlock();
        if (fed) return 0;
        if (!receive_sealed(wait_a_moment)) return std::nullopt;
    }
}

bool Stream::holds_more() const
{
    if (!tls_) return false;
    const std::lock_guard lock(tls_->lock);
    char first;
    const OwnErrors errors;
    // The beginning of a record is nothing to read yet. The end is, and so is a failure.
    return SSL_get_error(tls_->engine.get(), SSL_peek(tls_->engine.get(), &first, 1)) != SSL_ERROR_WANT_READ;
}

std::optional<std::size_t> Stream::write(std::span<const View> parts, bool wait_a_moment)
{
    if (!tls_) return send(parts, wait_a_moment);
    if (!send_sealed(wait_a_moment)) return std::nullopt;
    if (unsent()) return 0;
    std::size_t taken = 0;
    for (const View part : parts) {
        const View portion = part.first(std::min(part.size(), sealed_size - taken));
        if (portion.empty()) continue;
        const std::lock_guard lock(tls_->lock);
        const OwnErrors errors;
        if (SSL_write(tls_->engine.get(), portion.data(), static_cast<int>(portion.size())) <= 0) return std::nullopt;
        taken += portion.size();
    }
    if (!send_sealed(wait_a_moment)) return std::nullopt;
    return taken;
}

bool Stream::unsent() const { return tls_ && !tls_->out.empty(); }

bool Stream::wait(short events, Clock::time_point until, const Alarm *alarm) const
{
    pollfd awaited[] = {{socket(), events, 0}, {alarm ? alarm->descriptor() : -1, POLLIN, 0}};
    if (!wait_for(awaited, until)) return false;
    if (awaited[1].revents) alarm->reset();
    return true;
}

void Stream::cut() { shutdown(socket(), SHUT_RDWR); }

std::optional<std::size_t> Stream::receive(std::span<char> into, bool wait_a_moment)
{
    const ssize_t size = recv(socket(), into.data(), into.size(), wait_a_moment ? 0 : MSG_DONTWAIT);
    if (size == 0) return std::nullopt;
    if (size > 0) received_ += static_cast<std::uint64_t>(size);
    return outcome(size);
}

std::optional<std::size_t> Stream::send(std::span<const View> parts, bool wait_a_moment)
{
    iovec vectors[4];
    const std::size_t count = std::min(parts.size(), std::size(vectors));
    for (std::size_t i = 0; i < count; ++i) vectors[i] = {const_cast<char *>(parts[i].data()), parts[i].size()};
    msghdr message{};
    message.msg_iov = vectors;
    message.msg_iovlen = count;
    return outcome(sendmsg(socket(), &message, MSG_NOSIGNAL | (wait_a_moment ? 0 : MSG_DONTWAIT)));
}

bool Stream::receive_sealed(bool wait_a_moment)
{
    const auto size = receive(tls_->in, wait_a_moment);
    if (!size) return false;
    const std::lock_guard lock(tls_->lock);
    return *size == 0 || BIO_write(SSL_get_rbio(tls_->engine.get()), tls_->in.data(), static_cast<int>(*size)) > 0;
}

// Passes on what TLS has to say, as far as the socket takes it.
bool Stream::send_sealed(bool wait_a_moment)
{
    Bytes &out = tls_->out;
    {
        const std::lock_guard lock(tls_->lock);
        BIO *const said = SSL_get_wbio(tls_->engine.get());
        const std::size_t earlier = out.size();
        out.resize(earlier + BIO_ctrl_pending(said));
        if (out.size() > earlier) BIO_read(said, out.data() + earlier, static_cast<int>(out.size() - earlier));
    }
    if (out.empty()) return true;
    const View parts[] = {out};
    const auto sent = send(parts, wait_a_moment);
    if (!sent) return false;
    out.erase(out.begin(), out.begin() + static_cast<std::ptrdiff_t>(*sent));
    return true;
}

} // namespace zorpcore
