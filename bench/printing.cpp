// How fast a file gets into a job, against a bare socket that reads and moves the same pieces to the same server, with the same
// acknowledgements.
#include <filesystem>

#include "bare_client.h"
#include "connected.h"
#include "layers.h"
#include "measure.h"
#include "whole_server.h"

using namespace bench;

namespace {

constexpr std::size_t piece_size = 256 * 1024;
constexpr int pieces = 1024;

// One frame serves for all pieces, which are read straight into it.
void send_bare(BareClient &client, const std::string &path, std::int32_t session, bool push)
{
    constexpr std::int32_t minor = 20;
    constexpr std::size_t session_size = 5; // all that follows the piece
    const OpenFile source(path, O_RDONLY);
    Bytes request =
        client.request_for(push ? "DL_pushBuffer" : "DL_writeBuffer", minor,
                           {Value::of(std::int32_t{piece_size}), Value::bytes(Bytes(piece_size)), Value::of(session)}, push);
    char *const piece = request.data() + request.size() - session_size - piece_size;
    for (int i = 0; i < pieces; ++i) {
        expect(read(source.descriptor, piece, piece_size) == piece_size, "read");
        client.exchange(request, push ? 0 : client.answer_size);
    }
    if (push) client.exchange(client.request_for("DL_checkError", minor, {Value::of(session)}), client.answer_size);
}

} // namespace

int main()
{
    setenv("TMPDIR", "/dev/shm", 1); // no disk is as steady as memory
    printserver::WholeServer server({.log = false});
    Connected connection(server);
    BareClient bare(server);
    const std::string path = server.files.folder() / "local";
    std::ofstream(path) << std::string(piece_size * pieces, 'x');

    TessarySessionHandle job{};
    const auto discard_job = [&] {
        const std::string source = server.printing.source(server.jobs.ids().at(0));
        expect(std::filesystem::file_size(server.files.place(source)) == piece_size * pieces, "size");
        expect(DL_cancel(&job, nullptr) == TESSARY_RESULT_OK, "cancel");
    };
    const auto send = [&] { expect(DL_writeFile(&job, path.c_str(), nullptr) == TESSARY_RESULT_OK, "send"); };

    for (const bool push : {true, false}) {
        const auto next_job = [&] {
            if (job.server_handle) discard_job();
            expect(DL_openSession(connection, "hold", "Large", "bench", &job, nullptr) == TESSARY_RESULT_OK, "open");
            connection.record().push_allowed = push;
        };
        report(push ? "pushes, as a share of the bare throughput" : "acknowledged writes, as a share of the bare throughput",
               ratio([&] { send_bare(bare, path, job.session_id, push); }, send, next_job),
               push ? at_least(0.90) : near_bare_throughput);
        next_job();
        const long before = resident_kib();
        send();
        report("growth of memory over one more file, in KiB", static_cast<double>(resident_kib() - before), no_growth_in_kib);
    }
    discard_job();
    return exit_status;
}
