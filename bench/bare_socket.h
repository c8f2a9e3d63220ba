// What every measurement is held against: the same bytes over a plain socket, with nothing in between.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <thread>
#include <vector>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

namespace bench {

// Ends the whole process with status 1, so callers need no error paths of their own. perror() adds
// the text for errno, which tells something only right after a failed system call.
inline void expect(bool fine, const char *what)
{
    if (fine) return;
    std::perror(what);
    std::exit(1);
}

inline void send_all(int socket, const char *from, std::size_t size)
{
    while (size) {
        // Without MSG_NOSIGNAL a closed peer would raise SIGPIPE and end the process before
        // expect() could name the step.
        const ssize_t sent = send(socket, from, size, MSG_NOSIGNAL);
        expect(sent > 0, "send");
        // send() may take only a part, so the next round goes on from the first byte not yet sent.
        from += sent;
        size -= static_cast<std::size_t>(sent);
    }
}

// False when the other side has closed.
inline bool receive_all(int socket, char *to, std::size_t size)
{
    while (size) {
        // recv() gives what has arrived, which may be less than asked for. A failure is negative
        // and ends the loop just like the 0 of a closed connection.
        const ssize_t got = recv(socket, to, size, 0);
        if (got <= 0) return false;
        to += got;
        size -= static_cast<std::size_t>(got);
    }
    return true;
}

// A client whose every request of one size is answered by a reply of another.
class BareExchange {
public:
    BareExchange(std::size_t request, std::size_t reply) : request_(request), reply_(reply)
    {
        const int listener = socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t length = sizeof address;
        // The zeroed address leaves port 0, for which the system picks a free one. getsockname()
        // then writes that port into the address, where connect() below needs it.
        expect(bind(listener, reinterpret_cast<sockaddr *>(&address), length) == 0 && listen(listener, 1) == 0 &&
                   getsockname(listener, reinterpret_cast<sockaddr *>(&address), &length) == 0,
               "listen");
        client_ = socket(AF_INET, SOCK_STREAM, 0);
        // The listener's backlog completes the connection, so one thread can connect first and
        // accept afterwards.
        expect(connect(client_, reinterpret_cast<sockaddr *>(&address), length) == 0, "connect");
        const int peer = accept(listener, nullptr, nullptr);
        close(listener);
        for (const int end : {client_, peer}) {
            const int on = 1;
            // Nagle's algorithm could hold small packets back until earlier ones are acknowledged,
            // and that delay would be measured too.
            setsockopt(end, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        }
        // The thread has copies of the descriptor and the sizes and buffers of its own, so it
        // touches no member of this object.
        server_ = std::thread([peer, request, reply] {
            std::vector<char> in(request), out(reply);
            while (receive_all(peer, in.data(), in.size())) send_all(peer, out.data(), out.size());
            close(peer);
        });
    }
    ~BareExchange()
    {
        // The close makes the thread's recv() return 0, which ends its loop. Joining first would
        // wait forever.
        close(client_);
        server_.join();
    }
    BareExchange(const BareExchange &) = delete;
    BareExchange &operator=(const BareExchange &) = delete;

    void exchange()
    {
        send_all(client_, request_.data(), request_.size());
        expect(receive_all(client_, reply_.data(), reply_.size()), "recv");
    }

private:
    std::vector<char> request_;
    std::vector<char> reply_;
    int client_;
    std::thread server_;
};

} // namespace bench
