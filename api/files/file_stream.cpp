// A file that the server sends without being asked for each piece. The pieces come as events; a queue takes them from the event
// thread to a writer, so that a slow disk holds up the connection's other events only when much is waiting.
#include "api/files/file_stream.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <vector>

#include "api/shared/event_interest.h"
#include "api/files/transfer.h"
#include "layers.h"

using namespace zorp10;

namespace {

constexpr int32 stream_data = 69001;
constexpr int64 much = 64'000'000;   // bytes that wait to be written
constexpr int32 usual_seconds = 128; // to wait for a piece on a connection without a time limit

constexpr TessaryNBTicket unused_ticket{.ID = -1, .server_handle = nullptr};

using Bytes = std::vector<char>; // of one piece; an empty one ends the file

struct FileStream {
    std::FILE *const file;
    TessarySessionHandle *const session;
    const int32 connection; // over which it comes
    TessaryNBTicket call = unused_ticket;

    std::mutex lock{}; // for everything below
    std::condition_variable changed{};
    std::deque<Bytes> pieces{};
    int64 waiting = 0;     // their bytes, and those being written
    bool answered = false; // the call has ended: whatever hasn't come is on its way
    bool lost = false;     // a piece that there was no memory for
    bool stopped = false;

    void tell(bool FileStream::*what)
    {
        const std::lock_guard held(lock);
        this->*what = true;
        changed.notify_all();
    }
};

bool is_connected(const FileStream &stream)
{
    TessaryServerHandle *const handle = stream.session->server_handle;
    return read(handle->uid) == stream.connection && tessary_check_for_existing_server_handle(handle);
}

// TESSARY_RESULT_OK: there is one.
TessaryResult wait_for_piece(FileStream &stream, std::unique_lock<std::mutex> &held)
{
    const auto woken = [&] { return stream.stopped || stream.lost || !stream.pieces.empty(); };
    stream.changed.wait(held, [&] { return woken() || stream.answered; });

    const int32 limit = read(stream.session->server_handle->timeout_seconds);
    for (int32 left = limit < 1 ? usual_seconds : limit; !woken(); --left) {
        if (left == 0) return TESSARY_RESULT_TIMEOUT;
        if (!stream.changed.wait_for(held, std::chrono::seconds(1), woken) && !is_connected(stream))
            return TESSARY_RESULT_CONNECTION_FAILED;
    }
    if (stream.stopped) return TESSARY_RESULT_CANCELED;
    return stream.lost ? TESSARY_RESULT_GENERAL_FAILURE : TESSARY_RESULT_OK;
}

TessaryResult write_pieces(FileStream &stream)
{
    std::unique_lock held(stream.lock);
    for (;;) {
        if (const TessaryResult result = wait_for_piece(stream, held); result != TESSARY_RESULT_OK) return result;
        const Bytes piece = std::move(stream.pieces.front());
        stream.pieces.pop_front();
        if (piece.empty()) return TESSARY_RESULT_OK;

        held.unlock();
        const bool written = std::fwrite(piece.data(), 1, piece.size(), stream.file) == piece.size();
        if (!written) trpc_blocking_NB_cancel(&stream.call);
        held.lock();
        stream.waiting -= static_cast<int64>(piece.size());
        stream.changed.notify_all();
        if (!written) return TESSARY_RESULT_GENERAL_FAILURE;
    }
}

// Waits for the work on a ticket.
TessaryResult outcome(TessaryNBTicket &ticket)
{
    TessaryResult result = TESSARY_RESULT_OK;
    trpc_blocking_NB_block(&ticket);
    trpc_blocking_NB_checkTicket(&ticket, nullptr, nullptr, &result);
    return result;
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
    const char *const data = static_cast<const char *>(event->data);
    const int32 size = std::max(event->data_length, 0);
    try {
        to.pieces.emplace_back(data, data + size);
        to.waiting += size;
    } catch (const std::bad_alloc &) {
        to.lost = true;
    }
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
    LocalFile file = open_local(localFileName, "we");
    if (!file) return TESSARY_RESULT_BAD_PATH;
    FileStream stream{.file = file.get(), .session = handle, .connection = read(handle->server_handle->uid)};
    TessaryNBTicket writer = unused_ticket;
    if (NB_spawn(ft_stream_writer, &stream, &writer) != TESSARY_RESULT_OK) return TESSARY_RESULT_GENERAL_FAILURE;

    TessaryResult received = TESSARY_RESULT_OK;
    TessaryResult written = TESSARY_RESULT_OK;
    {
        TessaryServerHandle *const server = handle->server_handle;
        const EventInterest interest(server, stream_data, trpc_callback_FT_streamFile, &stream);
        received = tessary_client_trpc_map_return_codes(interest.code(), server, "FT_streamFile");
        if (received == TESSARY_RESULT_OK) received = trpc_physical_FT_streamFile(handle, remoteFileName, &stream.call);
        if (received == TESSARY_RESULT_OK) received = outcome(stream.call);
        stream.tell(received == TESSARY_RESULT_OK ? &FileStream::answered : &FileStream::stopped);
        written = outcome(writer);
        trpc_blocking_NB_destroy(&writer);
        trpc_blocking_NB_destroy(&stream.call); // which the writer may have cancelled
    }
    if (!close_local(std::move(file)) && written == TESSARY_RESULT_OK) written = TESSARY_RESULT_GENERAL_FAILURE;
    return received != TESSARY_RESULT_OK ? received : written;
}
