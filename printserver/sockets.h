// Bytes to and from one client, plain or through TLS, and the ports on which clients arrive. All on loopback.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

#include <openssl/ssl.h>

#include "bytes.h"

namespace printserver {

class Socket {
public:
    explicit Socket(int number = -1) : number_(number) {}
    ~Socket();
    Socket(Socket &&other) noexcept : number_(std::exchange(other.number_, -1)) {}
    Socket &operator=(Socket &&other) noexcept
    {
        std::swap(number_, other.number_);
        return *this;
    }

    int number() const { return number_; }

private:
    int number_;
};

// One thread receives while others send, one at a time. The TLS engine works on memory only and under its own lock, which
// nobody holds while waiting for the network: a client that takes nothing doesn't keep the server from listening to it.
class Stream {
public:
    Stream(Socket socket, SSL_CTX *tls); // NULL: plain

    bool open();                               // the TLS handshake
    std::size_t receive(std::span<char> into); // waits for at least one byte; 0: it has ended
    bool send(zorpcore::View bytes);           // false: it has ended, or the client takes nothing
    void cut();                                // from any thread

private:
    std::size_t receive_raw(std::span<char> into);
    bool send_raw(zorpcore::View bytes);
    bool feed_tls();
    zorpcore::Bytes drain_tls();

    struct FreeTls {
        void operator()(SSL *tls) const { SSL_free(tls); }
    };
    Socket socket_;
    std::mutex tls_mutex_;
    std::unique_ptr<SSL, FreeTls> tls_;
};

// A port that stays taken while nobody is let in, so that a server can return to it.
class Listener {
public:
    explicit Listener(int port, const std::string &address = "127.0.0.1"); // 0: any free one
    ~Listener() { stop_accepting(); }

    int port() const { return port_; }
    void start(std::function<void(Socket)> accepted);
    void stop();

private:
    void accept_clients();
    bool stop_accepting(); // false: it didn't

    const std::string address_;
    Socket socket_;
    int port_;
    std::function<void(Socket)> accepted_;
    std::thread thread_;
};

} // namespace printserver
