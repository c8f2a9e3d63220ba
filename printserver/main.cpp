// The stand-in print server as a program: zorp10-printserver [port [TLS port]], by default any free ones. It serves until it is
// killed or its standard input closes.
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <exception>

#include <poll.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include "files.h"

namespace {

// Being killed is a way to end like any other, so that the certificate's file goes too.
int catch_signals()
{
    sigset_t ends;
    sigemptyset(&ends);
    sigaddset(&ends, SIGINT);
    sigaddset(&ends, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &ends, nullptr);
    return signalfd(-1, &ends, SFD_CLOEXEC);
}

void wait_for_the_end(int signals)
{
    char ignored[256];
    pollfd sources[] = {{STDIN_FILENO, POLLIN, 0}, {signals, POLLIN, 0}};
    for (;;) {
        if (poll(sources, 2, -1) < 0) continue; // stopped and continued
        if (sources[1].revents) return;
        if (read(STDIN_FILENO, ignored, sizeof ignored) <= 0) return;
    }
}

} // namespace

int main(int count, char **arguments)
{
    using printserver::PrintServer;
    const int signals = catch_signals();
    try {
        PrintServer server(
            {.port = count > 1 ? std::atoi(arguments[1]) : 0, .tls_port = count > 2 ? std::atoi(arguments[2]) : 0, .log = false});
        server.set_users({{"guest", ""}, {"operator", "letterpress"}});
        server.set_features({{"CustomImpose", "yes", ""},
                             {"FEAT_VKT_ARCHIVE_BUG_FIXED", "yes", ""},
                             {"LCDPages", "1f", ""},
                             {"UTF8_VERSION", "1", ""},
                             {"rip and hold generates new job", "no", ""},
                             {"Hot Folders", "yes", "2031-12-31"}});
        printserver::Files files(server);
        files.set_login("operator", "letterpress");
        std::printf("listening on %d\n", server.port());
        std::printf("listening on %d with TLS, certificate %s\n", server.tls_port(), server.certificate_file().c_str());
        std::fflush(stdout);
        wait_for_the_end(signals);
    } catch (const std::exception &error) {
        std::fprintf(stderr, "zorp10-printserver: %s\n", error.what());
        return EXIT_FAILURE;
    }
}
