/*
 * Moves bytes between the server and a client over TCP, plain or through TLS, and lets clients in
 * on a thread of its own. With TLS the engine works on two memory buffers: received bytes are fed
 * into one and sealed ones drained from the other, and the socket is used outside the engine. A
 * stream is opened before other threads use it, as the handshake takes no lock for the engine. A
 * listener holds its port from construction on, listens after start, and is bound afresh by stop.
 */
#include "sockets.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <stdexcept>
#include <system_error>

#include <openssl/err.h>

namespace printserver {

using zorpcore::Bytes;
using zorpcore::View;

namespace {

// Limits how much is encrypted under one hold of the lock: 150,000 bytes go out as 65,536, 65,536
// and 18,928.
constexpr std::size_t tls_portion = 64 << 10;
constexpr timeval patience{.tv_sec = 30, .tv_usec = 0}; // with a client that takes nothing

[[noreturn]] void fail(const char *what) { throw std::system_error(errno, std::generic_category(), what); }

Socket bound_to(const std::string &host, int port)
{
    Socket socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const int on = 1;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    // inet_pton wants all four parts, so "127.1" is refused although it has the prefix.
    if (!host.starts_with("127.") || ::inet_pton(AF_INET, host.c_str(), &address.sin_addr) != 1)
        throw std::out_of_range("no loopback address");
    // The cast keeps 16 bits: 65,616 would become port 80, which this comparison catches.
    if (port != ntohs(address.sin_port)) throw std::out_of_range("no such port");
    if (socket.number() < 0) fail("socket");
    // Listener::stop binds a new socket while the old one still has the port, which needs this
    // option on both.
    if (::setsockopt(socket.number(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0) fail("setsockopt");
    if (::bind(socket.number(), reinterpret_cast<const sockaddr *>(&address), sizeof address) != 0) fail("bind");
    return socket;
}

int port_of(const Socket &socket)
{
    sockaddr_in address{};
    socklen_t size = sizeof address;
    if (::getsockname(socket.number(), reinterpret_cast<sockaddr *>(&address), &size) != 0) fail("getsockname");
    return ntohs(address.sin_port);
}

} // namespace

Socket::~Socket()
{
    if (number_ >= 0) ::close(number_);
}

Stream::Stream(Socket socket, SSL_CTX *tls) : socket_(std::move(socket)), tls_(tls ? SSL_new(tls) : nullptr)
{
    const int on = 1;
    ::setsockopt(socket_.number(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    ::setsockopt(socket_.number(), SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    if (!tls) return;
    if (!tls_) throw std::bad_alloc();
    SSL_set_bio(tls_.get(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
    SSL_set_accept_state(tls_.get());
}

bool Stream::open()
{
    while (tls_) {
        ERR_clear_error();
        const int done = SSL_do_handshake(tls_.get());
        const int wanted = SSL_get_error(tls_.get(), done);
        // Sent before the result is judged, since a finished handshake may leave a last message
        // and a failed one an alert.
        if (!send_raw(drain_tls())) return false;
        if (done == 1) return true;
        if (wanted != SSL_ERROR_WANT_READ || !feed_tls()) return false;
    }
    return true;
}

std::size_t Stream::receive(std::span<char> into)
{
    if (!tls_) return receive_raw(into);
    // The engine is asked first, because it may still hold bytes of a record that arrived earlier,
    // and waiting for the network then could block for nothing. The lock ends with the loop's
    // body, before feed_tls waits.
    do {
        const std::lock_guard lock(tls_mutex_);
        ERR_clear_error();
        std::size_t got = 0;
        const int done = SSL_read_ex(tls_.get(), into.data(), into.size(), &got);
        if (done == 1) return got;
        if (SSL_get_error(tls_.get(), done) != SSL_ERROR_WANT_READ) return 0;
    } while (feed_tls());
    return 0;
}

bool Stream::send(View bytes)
{
    if (!tls_) return send_raw(bytes);
    while (!bytes.empty()) {
        const View portion = bytes.first(std::min(bytes.size(), tls_portion));
        Bytes sealed;
        {
            const std::lock_guard lock(tls_mutex_);
            ERR_clear_error();
            if (SSL_write(tls_.get(), portion.data(), static_cast<int>(portion.size())) <= 0) return false;
            sealed = drain_tls();
        }
        // Sent without the lock, so two senders at once could swap records, which TLS rejects:
        // callers have to take turns.
        if (!send_raw(sealed)) return false;
        bytes = bytes.subspan(portion.size());
    }
    return true;
}

// Wakes a blocked recv but leaves the descriptor open, so its number can't be reused while another
// thread still works with it.
void Stream::cut() { ::shutdown(socket_.number(), SHUT_RDWR); }

std::size_t Stream::receive_raw(std::span<char> into)
{
    ssize_t got;
    do {
        got = ::recv(socket_.number(), into.data(), into.size(), 0);
    } while (got < 0 && errno == EINTR);
    return got > 0 ? static_cast<std::size_t>(got) : 0;
}

bool Stream::send_raw(View bytes)
{
    while (!bytes.empty()) {
        const ssize_t sent = ::send(socket_.number(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent < 0 && errno != EINTR) return false;
        if (sent > 0) bytes = bytes.subspan(static_cast<std::size_t>(sent));
    }
    return true;
}

bool Stream::feed_tls()
{
    char sealed[16 << 10];
    const std::size_t got = receive_raw(sealed);
    const std::lock_guard lock(tls_mutex_);
    return got > 0 && BIO_write(SSL_get_rbio(tls_.get()), sealed, static_cast<int>(got)) == static_cast<int>(got);
}

// What the TLS engine has to say to the client.
Bytes Stream::drain_tls()
{
    BIO *const out = SSL_get_wbio(tls_.get());
    Bytes sealed(BIO_ctrl_pending(out));
    if (!sealed.empty()) BIO_read(out, sealed.data(), static_cast<int>(sealed.size()));
    return sealed;
}

Listener::Listener(int port, const std::string &address)
    : address_(address), socket_(bound_to(address, port)), port_(port_of(socket_))
{
}

void Listener::start(std::function<void(Socket)> accepted)
{
    if (thread_.joinable()) return;
    if (::listen(socket_.number(), SOMAXCONN) != 0) fail("listen");
    accepted_ = std::move(accepted);
    thread_ = std::thread([this] { accept_clients(); });
}

void Listener::stop()
{
    // The socket that was shut down gives way to one that is bound but doesn't listen: the port
    // stays taken, and clients are refused.
    if (stop_accepting()) socket_ = bound_to(address_, port_);
}

bool Listener::stop_accepting()
{
    if (!thread_.joinable()) return false;
    ::shutdown(socket_.number(), SHUT_RD);
    // The thread reads socket_, so it must be gone before stop replaces it.
    thread_.join();
    return true;
}

void Listener::accept_clients()
{
    for (;;) {
        Socket client(::accept4(socket_.number(), nullptr, nullptr, SOCK_CLOEXEC));
        if (client.number() >= 0)
            accepted_(std::move(client));
        else if (errno == EINVAL) // no longer listening
            return;
        else // out of descriptors, or a client that left at once
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

} // namespace printserver
