// For writing where another program reads: into a pipe, or to standard output or error.
#pragma once

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <ctime>

namespace zorpcore {

// When the reader has left, a write raises SIGPIPE, which ends an application that isn't prepared for it. While this lives, this
// thread's writes only fail with EPIPE. The application's handling of signals stays as it is, and so does a SIGPIPE of its own
// that is pending already. Text for standard output or error may wait in its stream, and would raise the signal later. So name
// the stream, and it is written out in time.
class NoPipeSignal {
public:
    explicit NoPipeSignal(std::FILE *standard = nullptr) : standard_(standard)
    {
        sigset_t pending;
        sigpending(&pending);
        was_pending_ = sigismember(&pending, SIGPIPE);
        sigemptyset(&pipe_);
        sigaddset(&pipe_, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &pipe_, &before_);
    }
    ~NoPipeSignal()
    {
        const int error = errno; // the write's
        if (standard_) std::fflush(standard_);
        constexpr timespec at_once{};
        while (!was_pending_ && sigtimedwait(&pipe_, nullptr, &at_once) < 0 && errno == EINTR) continue;
        pthread_sigmask(SIG_SETMASK, &before_, nullptr);
        errno = error;
    }
    NoPipeSignal(const NoPipeSignal &) = delete;
    NoPipeSignal &operator=(const NoPipeSignal &) = delete;

private:
    std::FILE *const standard_;
    bool was_pending_;
    sigset_t pipe_;
    sigset_t before_;
};

} // namespace zorpcore
