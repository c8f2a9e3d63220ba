#include "api/shared/local_end.h"

#include <chrono>
#include <thread>

#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

#include "pipe_signal.h"
#include "services/frame.h"

namespace zorp10 {
namespace {

constexpr std::chrono::milliseconds between_looks{20};

bool is_pipe(const char *path)
{
    struct stat status {};
    return path && stat(path, &status) == 0 && S_ISFIFO(status.st_mode);
}

// After a read or write that came up short: a pipe wasn't ready, or a signal has interrupted the wait for a terminal.
bool can_go_on(std::FILE *file)
{
    if (!std::ferror(file) || (errno != EAGAIN && errno != EINTR)) return false;
    std::clearerr(file);
    return true;
}

} // namespace

LocalEnd::LocalEnd(TessaryServerHandle *server, const char *path, Use use) : server_(server), is_pipe_(is_pipe(path))
{
    if (is_pipe_)
        file_ = open_pipe(path, use == Use::read ? O_RDONLY : O_WRONLY);
    else
        file_ = open_local(path, use == Use::read ? "re" : "we");
    if (!file_) return;
    may_wait_ = is_pipe_ || isatty(fileno(file_.get()));
    if (may_wait_ || use != Use::write_buffered) std::setvbuf(file_.get(), nullptr, _IONBF, 0);
}

// Nothing tells a writer that doesn't block when a reader has come, so it asks again and again.
LocalFile LocalEnd::open_pipe(const char *path, int access) const
{
    int descriptor;
    while ((descriptor = open(path, access | O_NONBLOCK | O_CLOEXEC)) < 0) {
        if ((errno != ENXIO && errno != EINTR) || is_given_up(server_)) return nullptr;
        std::this_thread::sleep_for(between_looks);
    }
    LocalFile pipe(fdopen(descriptor, access == O_RDONLY ? "r" : "w"));
    if (!pipe) ::close(descriptor);
    return pipe;
}

bool LocalEnd::wait_until(short ready) const
{
    pollfd pipe{.fd = fileno(file_.get()), .events = ready, .revents = 0};
    while (is_pipe_ && poll(&pipe, 1, between_looks.count()) < 1) {
        if (!is_given_up(server_)) continue;
        errno = ECANCELED;
        return false;
    }
    return true;
}

void LocalEnd::use()
{
    if (!std::exchange(is_used_, true)) note_first_use(file_);
}

int64 LocalEnd::measure()
{
    std::fseek(file_.get(), 0, SEEK_END);
    const int64 size = std::ftell(file_.get());
    std::rewind(file_.get());
    return size;
}

int32 LocalEnd::read(char *buffer, int32 room)
{
    use();
    int32 size = 0;
    do {
        if (!wait_until(POLLIN)) return -1;
        size += static_cast<int32>(std::fread(buffer + size, 1, static_cast<std::size_t>(room - size), file_.get()));
    } while (may_wait_ && can_go_on(file_.get()));
    return std::ferror(file_.get()) ? -1 : size;
}

bool LocalEnd::write(std::string_view bytes)
{
    use();
    do {
        if (!wait_until(POLLOUT)) return false;
        std::optional<zorpcore::NoPipeSignal> quiet;
        if (is_pipe_) quiet.emplace();
        bytes.remove_prefix(std::fwrite(bytes.data(), 1, bytes.size(), file_.get()));
    } while (may_wait_ && can_go_on(file_.get()));
    return bytes.empty();
}

bool LocalEnd::close(TessaryResult of_transfer)
{
    const bool may_begin_again = is_pipe_ && !is_used_ && of_transfer == TESSARY_RESULT_CONNECTION_FAILED;
    if (!may_begin_again) return close_local(std::move(file_));
    // Its reader would take the close for the file's end and leave, and the next attempt would wait for another for ever.
    keep_for_repetition(std::move(file_));
    return true;
}

} // namespace zorp10
