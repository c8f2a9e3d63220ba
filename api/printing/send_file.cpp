// A job's data from a local file, which may be a pipe.
#include <cerrno>
#include <thread>

#include <sched.h>
#include <unistd.h>

#include "api/printing/piece_sender.h"
#include "api/shared/local_files.h"
#include "api/shared/results.h"
#include "layers.h"

using namespace zorp10;

namespace {

// The part of a file that is still wanted.
class Range {
public:
    // A negative length: up to the file's end.
    Range(int64 offset = 0, int64 length = -1)
        : to_skip_(static_cast<std::size_t>(std::max<int64>(offset, 0))),
          wanted_(length < 0 ? std::string_view::npos : static_cast<std::size_t>(length))
    {
    }

    // What belongs to it of the file's next bytes. Those before it are read and dropped, since a pipe can't seek.
    std::string_view take(std::string_view bytes)
    {
        const std::size_t skipped = std::min(to_skip_, bytes.size());
        const std::string_view taken = bytes.substr(skipped, wanted_);
        to_skip_ -= skipped;
        wanted_ -= taken.size();
        complete_ = skipped < bytes.size() && wanted_ == 0;
        return taken;
    }
    bool complete() const { return complete_; }

private:
    std::size_t to_skip_;
    std::size_t wanted_;
    bool complete_ = false;
};

// Hands on what each read brings without waiting for more, so that a pipe's data flows as it is written.
class Reader {
public:
    explicit Reader(const LocalFile &file) : descriptor_(fileno(file.get())) {}

    // Before the first read. -1: it has none.
    int64 measure() const
    {
        const int64 size = lseek(descriptor_, 0, SEEK_END);
        lseek(descriptor_, 0, SEEK_SET);
        return size;
    }

    // Empty at the file's end. Nothing: it can't be read.
    std::optional<std::string_view> next()
    {
        for (;;) {
            const ssize_t size = ::read(descriptor_, buffer_.get(), PieceSender::largest_piece);
            if (size >= 0) return std::string_view(buffer_.get(), static_cast<std::size_t>(size));
            if (errno != EINTR) return std::nullopt;
            pause_ = std::min(pause_ + std::chrono::milliseconds(1), longest_pause);
            std::this_thread::sleep_for(pause_);
        }
    }

private:
    static constexpr std::chrono::milliseconds longest_pause{1000};

    const int descriptor_;
    const std::unique_ptr<char[]> buffer_ = std::make_unique_for_overwrite<char[]>(PieceSender::largest_piece);
    std::chrono::milliseconds pause_{0}; // grows with every signal that interrupts a read
};

TessaryResult send_pieces(Reader &reader, Range range, PieceSender &sender, TessarySessionHandle *session)
{
    while (!range.complete()) {
        const auto bytes = reader.next();
        if (!bytes) {
            DL_cancel(session, nullptr); // a part of the file mustn't be printed
            return TESSARY_RESULT_CANCELED;
        }
        if (bytes->empty()) break;
        const std::string_view piece = range.take(*bytes);
        if (const TessaryResult sent = piece.empty() ? TESSARY_RESULT_OK : sender.send(piece); failed(sent)) return sent;
        sched_yield();
    }
    return TESSARY_RESULT_OK;
}

// A pipe is opened when its writer has come. A signal ends this wait only if the call has been cancelled.
LocalFile open_source(const char *path, TessaryNBTicket *ticket)
{
    LocalFile file;
    do {
        errno = EFAULT; // what is said of a path that isn't there
        file = open_local(path, "re");
    } while (!file && errno == EINTR && !nb_is_canceled(ticket));
    return file;
}

TessaryResult send_file(TessarySessionHandle *session, const char *path, const Range &range, TessaryNBTicket *ticket)
{
    LocalFile file = open_source(path, ticket);
    if (!file) {
        to_standard_error("open: %m\n");
        return TESSARY_RESULT_FILE_NOT_FOUND;
    }
    Reader reader(file);
    const int64 size = reader.measure();
    note_first_use(file);

    PieceSender sender(session, size, ticket);
    if (const TessaryResult sent = send_pieces(reader, range, sender, session); failed(sent)) return sent;
    file.reset();

    const TessaryResult checked = sender.check_pushes();
    if (checked == TESSARY_RESULT_DISK_FULL) DL_cancel(session, nullptr); // gives the server its room back
    return checked;
}

} // namespace

TessaryResult trpc_blocking_DL_writeFile(TessarySessionHandle *handle, const char *fileName, TessaryNBTicket *nbticket)
{
    return send_file(handle, fileName, {}, nbticket);
}

// Paths are passed on as they are, so their encoding makes no difference.
TessaryResult trpc_blocking_DL_writeFileEx(TessarySessionHandle *handle, const char *fileName, boolean, TessaryNBTicket *nbticket)
{
    return send_file(handle, fileName, {}, nbticket);
}

TessaryResult trpc_blocking_DL_writeFile_wfh(TessarySessionHandle *handle, const char *fileName, TessaryNBTicket *nbticket)
{
    return send_file(handle, fileName, {}, nbticket);
}

TessaryResult trpc_blocking_DL_writeFilePortion(TessarySessionHandle *handle, const char *fileName, int64 offset, int64 length,
                                                TessaryNBTicket *nbticket)
{
    return send_file(handle, fileName, {offset, length}, nbticket);
}

TessaryResult trpc_blocking_DL_writeFilePortionEx(TessarySessionHandle *handle, const char *fileName, boolean, int64 offset,
                                                  int64 length, TessaryNBTicket *nbticket)
{
    return send_file(handle, fileName, {offset, length}, nbticket);
}

TessaryResult trpc_blocking_DL_writeFilePortionEx_wfh(TessarySessionHandle *handle, const char *fileName, boolean, int64 offset,
                                                      int64 length, TessaryNBTicket *nbticket)
{
    return send_file(handle, fileName, {offset, length}, nbticket);
}
