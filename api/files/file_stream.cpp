// A file that the server sends without being asked for each piece. The pieces come as events; a queue takes them from the event
// thread to a writer, so that a slow disk holds up the connection's other events only when much is waiting.
#include "api/files/file_stream.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <vector>

#include "api/shared/local_end.h"
#include "api/shared/payload.h"
#include "api/shared/results.h"
#include "api/shared/same_connection.h"
#include "api/shared/step.h"
#include "api/shared/subscription.h"
#include "layers.h"

using namespace zorp10;

namespace {

constexpr int32 stream_data = 69001;
constexpr int64 much = 64'000'000; // bytes that wait to be written

using Bytes = std::vector<char>; // of one piece; an empty one ends the file

struct FileStream {
    LocalEnd &file;
    TessarySessionHandle *const session;
    const SameConnection connection{session->server_handle};
    InnerTicket call{};

    std::mutex lock{}; // for everything below
    std::condition_variable changed{};
    std::deque<Bytes> pieces{};
    int64 waiting = 0;     // their bytes, and those being written
    bool answered = false; // the call has ended: whatever hasn't come is on its way
    bool stopped = false;
    TessaryResult gap = TESSARY_RESULT_OK; // why a piece is missing

    void tell(bool FileStream::*what)
    {
        const std::lock_guard held(lock);
        this->*what = true;
        changed.notify_all();
    }
};

// TESSARY_RESULT_OK: there is one.
TessaryResult wait_for_piece(FileStream &stream, std::unique_lock<std::mutex> &held)
{
    const auto woken = [&] { return stream.stopped || failed(stream.gap) || !stream.pieces.empty(); };
    stream.changed.wait(held, [&] { return woken() || stream.answered; });
    const TessaryResult waited = stream.connection.wait(stream.changed, held, patience_of(stream.session->server_handle), woken);
    return stream.stopped ? TESSARY_RESULT_CANCELED : first_failure(waited, stream.gap);
}

TessaryResult write_pieces(FileStream &stream)
{
    std::unique_lock held(stream.lock);
    for (;;) {
        if (const TessaryResult result = wait_for_piece(stream, held); failed(result)) return result;
        const Bytes piece = std::move(stream.pieces.front());
        stream.pieces.pop_front();
        if (piece.empty()) return TESSARY_RESULT_OK;

        held.unlock();
        const bool written = stream.file.write({piece.data(), piece.size()});
        if (!written) stream.call.cancel();
        held.lock();
        stream.waiting -= static_cast<int64>(piece.size());
        stream.changed.notify_all();
        if (!written) return TESSARY_RESULT_GENERAL_FAILURE;
    }
}

TessaryResult receive_file(FileStream &stream, const char *remote_file)
{
    InnerTicket writer;
    const EventInterest interest(stream.session->server_handle, {{stream_data}}, trpc_callback_FT_streamFile, &stream, nullptr);
    TessaryResult received = interest.result();
    if (!failed(received)) received = trpc_physical_FT_streamFile(stream.session, remote_file, stream.call);
    // The writer may cancel the call, so it starts second.
    if (!failed(received) && failed(NB_spawn(ft_stream_writer, &stream, writer))) received = TESSARY_RESULT_GENERAL_FAILURE;
    if (!failed(received)) received = stream.call.await();
    // The call may have waited for the next connection. Its pieces still come over that, and would pass for a second read's.
    if (!failed(received) && !stream.connection.stands()) forbid_repetition();
    stream.tell(failed(received) ? &FileStream::stopped : &FileStream::answered);
    return failed(received) ? received : writer.await();
}

} // namespace

void trpc_callback_FT_streamFile(zorpcore_event *event, void *stream)
{
    const auto *const of = static_cast<const FileStream *>(stream);
    if (event->code == stream_data && event->value == of->session->session_id) push_to_buffer(event, stream);
}

void push_to_buffer(zorpcore_event *event, void *stream)
{
    auto &to = *static_cast<FileStream *>(stream);
    std::unique_lock held(to.lock);
    to.changed.wait(held, [&] { return to.waiting < much || to.stopped; });
    if (to.stopped) return; // nobody would take it
    const std::string_view piece = Payload(*event).rest();
    try {
        to.pieces.emplace_back(piece.begin(), piece.end());
        to.waiting += std::ssize(piece);
    } catch (const std::bad_alloc &) {
        to.gap = TESSARY_RESULT_GENERAL_FAILURE;
    }
    if (!to.connection.brought(*event)) to.gap = TESSARY_RESULT_CONNECTION_FAILED; // what was sent in between is gone
    to.changed.notify_all();
}

TessaryResult ft_stream_writer(void *stream)
{
    auto &from = *static_cast<FileStream *>(stream);
    const TessaryResult result = write_pieces(from);
    from.tell(&FileStream::stopped);
    return result;
}

TessaryResult trpc_blocking_FT_streamFile(TessarySessionHandle *handle, const char *remoteFileName, const char *localFileName,
                                          TessaryNBTicket *)
{
    LocalEnd file(handle->server_handle, localFileName, LocalEnd::Use::write_buffered);
    if (!file) return TESSARY_RESULT_BAD_PATH;
    FileStream stream{.file = file, .session = handle};
    const TessaryResult received = receive_file(stream, remoteFileName);
    return first_failure(received, file.close(received) ? TESSARY_RESULT_OK : TESSARY_RESULT_GENERAL_FAILURE);
}
