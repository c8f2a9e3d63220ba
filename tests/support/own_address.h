// A print server whose ports aren't left to chance.
#pragma once

#include <memory>
#include <random>
#include <string>
#include <system_error>

#include "printserver.h"

// It gets a loopback address that nobody has them on, and never 127.0.0.1, so it meets neither another test nor a server that
// somebody has running.
template <class Server = printserver::PrintServer>
std::unique_ptr<Server> server_at(int port, int tls_port)
{
    std::random_device random;
    for (int tries = 1;; ++tries) {
        const std::string address = "127.0." + std::to_string(1 + random() % 254) + '.' + std::to_string(1 + random() % 254);
        try {
            return std::make_unique<Server>(typename Server::Options{.port = port, .tls_port = tls_port, .address = address});
        } catch (const std::system_error &failure) {
            if (failure.code() != std::errc::address_in_use || tries == 20) throw; // then somebody listens on all of them
        }
    }
}
