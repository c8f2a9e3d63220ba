// The stand-in print server as a program.
#include <charconv>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <random>

#include <poll.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include "whole_server.h"

namespace {

constexpr char usage[] = R"(usage: zorp10-printserver [--until-input-ends] [port [TLS port]]

A small print server on 127.0.0.1 to try the library against, by default on any free ports. It serves until it is killed, and
keeps nothing. Log in as "operator" with the password "letterpress", or not at all.

  --until-input-ends  also ends when its standard input closes, as a pipe does when the program behind it ends
)";

struct Settings {
    std::vector<int> ports;
    bool until_input_ends = false;
    bool help = false;
};

std::optional<Settings> read_settings(std::span<char *> arguments)
{
    Settings settings;
    for (const std::string_view argument : arguments) {
        std::uint16_t port = 0;
        const auto [end, error] = std::from_chars(argument.begin(), argument.end(), port);
        if (argument == "--help" || argument == "-h")
            settings.help = true;
        else if (argument == "--until-input-ends")
            settings.until_input_ends = true;
        else if (error == std::errc() && end == argument.end() && settings.ports.size() < 2)
            settings.ports.push_back(port);
        else
            return std::nullopt;
    }
    settings.ports.resize(2);
    return settings;
}

// Clients still hold the sessions of the last start, which mustn't pass for somebody else's new ones. Half of all numbers are
// left to count on.
std::int32_t any_session_number()
{
    std::random_device random;
    return std::uniform_int_distribution<std::int32_t>(1, 1 << 30)(random);
}

// Being killed is a way to end like any other, so that the server's files go too. So is losing the terminal, unless under nohup.
int catch_signals()
{
    sigset_t ends;
    sigemptyset(&ends);
    sigaddset(&ends, SIGINT);
    sigaddset(&ends, SIGTERM);
    if (std::signal(SIGHUP, SIG_IGN) != SIG_IGN) sigaddset(&ends, SIGHUP); // blocked, it arrives although it is ignored
    pthread_sigmask(SIG_BLOCK, &ends, nullptr);
    return signalfd(-1, &ends, SFD_CLOEXEC);
}

void wait_for_the_end(int signals, bool of_input_too)
{
    char ignored[256];
    pollfd sources[] = {{of_input_too ? STDIN_FILENO : -1, POLLIN, 0}, {signals, POLLIN, 0}};
    for (;;) {
        if (poll(sources, 2, -1) < 0) continue; // stopped and continued
        if (sources[1].revents) return;
        if (read(STDIN_FILENO, ignored, sizeof ignored) <= 0) return;
    }
}

} // namespace

int main(int count, char **arguments)
{
    const auto settings = read_settings({arguments + 1, arguments + count});
    if (!settings || settings->help) {
        std::fputs(usage, settings ? stdout : stderr);
        return settings ? EXIT_SUCCESS : EXIT_FAILURE;
    }
    const int signals = catch_signals();
    try {
        printserver::WholeServer server({.port = settings->ports[0],
                                         .tls_port = settings->ports[1],
                                         .log = false,
                                         .first_session = any_session_number(),
                                         .listens = false});
        server.add_samples();
        server.start(); // no sooner: a client that waits for a server's return would find neither its user nor its jobs
        std::printf("listening on %d\n", server.port());
        std::printf("listening on %d with TLS, certificate %s\n", server.tls_port(), server.certificate_file().c_str());
        std::fflush(stdout);
        wait_for_the_end(signals, settings->until_input_ends);
    } catch (const std::exception &error) {
        std::fprintf(stderr, "zorp10-printserver: %s\n", error.what());
        return EXIT_FAILURE;
    }
}
