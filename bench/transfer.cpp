// How fast files are transferred, against a bare socket that reads, moves and writes the same pieces on the same server, with
// the same requests and answers.
#include <filesystem>

#include "bare_client.h"
#include "connected.h"
#include "files.h"
#include "layers.h"
#include "measure.h"

using namespace bench;
using printserver::Files;
using printserver::PrintServer;

namespace {

constexpr std::size_t piece_size = 128 * 1024;
constexpr int pieces = 1024;

// Its frames are made once; only offsets and pieces change.
class BareTransfer : BareClient {
public:
    BareTransfer(const PrintServer &server, std::string file, std::int32_t session)
        : BareClient(server), file_(std::move(file)), session_(session)
    {
    }

    void upload(const std::string &from)
    {
        ask("FT_delete", {});
        const OpenFile source(from, O_RDONLY);
        const Value length = Value::of(std::int32_t{piece_size});
        Bytes request = call("FT_write64", {length, Value::of(std::int64_t{0}), Value::bytes(Bytes(piece_size))});
        char *const piece = request.data() + request.size() - end_size() - piece_size;
        for (int i = 0; i < pieces; ++i) {
            expect(read(source.descriptor, piece, piece_size) == piece_size, "read");
            zorpcore::store(piece - 5 - sizeof(std::int64_t), std::int64_t{i} * piece_size);
            exchange(request, answer_size);
        }
    }
    void download(const std::string &to)
    {
        const OpenFile target(to, O_WRONLY | O_TRUNC);
        const Value length = Value::of(std::int32_t{piece_size});
        Bytes request = call("FT_read64", {length, Value::of(std::int64_t{0}), {.kind = Value::Kind::out}});
        char *const offset = request.data() + request.size() - end_size() - 1 - sizeof(std::int64_t);
        for (int i = 0; i < pieces; ++i) {
            zorpcore::store(offset, std::int64_t{i} * piece_size);
            exchange(request, answer_size + 5 + 5 + piece_size);
            expect(write(target.descriptor, reply().data() + reply().size() - piece_size, piece_size) == piece_size, "write");
        }
    }

private:
    std::size_t end_size() const { return 5 + file_.size() + 5; } // every request ends with the file and the session
    Bytes call(std::string_view name, std::vector<Value> values) const
    {
        values.push_back(Value::of(std::string_view(file_)));
        values.push_back(Value::of(session_));
        return request_for(name, 12, values);
    }
    void ask(std::string_view name, std::vector<Value> values) { exchange(call(name, std::move(values)), answer_size); }

    const std::string file_;
    const std::int32_t session_;
};

} // namespace

int main()
{
    setenv("TMPDIR", "/dev/shm", 1); // no disk is as steady as memory
    PrintServer server({.log = false});
    Files files(server);
    Connected connection(server);
    TessarySessionHandle session{};
    expect(FT_openSession(connection, &session, nullptr) == TESSARY_RESULT_OK, "session");

    std::string local = files.folder() / "local", remote = "/remote";
    std::ofstream(local) << std::string(piece_size * pieces, 'x');
    BareTransfer bare(server, remote, session.session_id);
    const auto upload = [&] {
        expect(FT_putFile(&session, local.c_str(), remote.c_str(), nullptr) == TESSARY_RESULT_OK, "upload");
    };
    const auto download = [&] {
        expect(FT_getFile(&session, remote.c_str(), local.c_str(), nullptr) == TESSARY_RESULT_OK, "download");
    };

    report("upload, as a share of the bare throughput", ratio([&] { bare.upload(local); }, upload), near_bare_throughput);
    report("download, as a share of the bare throughput", ratio([&] { bare.download(local); }, download), near_bare_throughput);
    expect(std::filesystem::file_size(local) == piece_size * pieces, "size");
    const long before = resident_kib();
    upload();
    download();
    report("growth of memory over both, in KiB", static_cast<double>(resident_kib() - before), no_growth_in_kib);
    return exit_status;
}
