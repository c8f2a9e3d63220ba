// How fast files are transferred, against a bare socket that reads, moves and writes the same pieces on the same server, with
// the same requests and answers.
#include <filesystem>

#include <fcntl.h>

#include "bare_socket.h"
#include "cipher.h"
#include "connected.h"
#include "files.h"
#include "layers.h"
#include "make_frame.h"
#include "measure.h"

using namespace bench;
namespace protocol = zorpcore::protocol;
using printserver::Files;
using printserver::PrintServer;
using zorpcore::Bytes;
using zorpcore::Value;
using zorpcore::Writer;

namespace {

constexpr std::size_t piece_size = 128 * 1024;
constexpr int pieces = 1024;

struct OpenFile {
    OpenFile(const std::string &path, int flags) : descriptor(open(path.c_str(), flags, 0600))
    {
        expect(descriptor >= 0, "open");
    }
    ~OpenFile() { close(descriptor); }
    OpenFile(const OpenFile &) = delete;
    const int descriptor;
};

// Says what the library says, without it. Its frames are made once; only offsets and pieces change.
class BareClient {
public:
    BareClient(const PrintServer &server, std::string file, std::int32_t session)
        : socket_(socket(AF_INET, SOCK_STREAM, 0)), file_(std::move(file)), session_(session)
    {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(static_cast<std::uint16_t>(server.port()));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        const int on = 1;
        expect(connect(socket_, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0, "connect");
        setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        const Bytes hello = make_frame(
            protocol::Kind::hello, 0, [](Writer &to) { protocol::Hello{.key = zorpcore::KeyExchange().public_key()}.write(to); });
        send_all(socket_, hello.data(), hello.size());
        receive(make_frame(protocol::Kind::welcome, 0, [](Writer &to) { protocol::Welcome().write(to); }).size());
        receive(protocol::Header::size + sizeof(std::int32_t)); // the event channel is up
    }
    ~BareClient() { close(socket_); }
    BareClient(const BareClient &) = delete;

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
            expect(write(target.descriptor, reply_.data() + reply_.size() - piece_size, piece_size) == piece_size, "write");
        }
    }

private:
    static constexpr std::size_t answer_size = 23; // with nothing but a result

    std::size_t end_size() const { return 5 + file_.size() + 5; } // every request ends with the file and the session
    Bytes call(std::string_view name, std::vector<Value> values) const
    {
        values.push_back(Value::of(std::string_view(file_)));
        values.push_back(Value::of(session_));
        const protocol::Call call{.name = name, .fingerprint = "match", .version = 20, .major = 1, .minor = 12, .request = {}};
        return make_frame(protocol::Kind::call, 1, [&](Writer &to) {
            call.write(to);
            to.raw(zorpcore::write_body(values, nullptr, false));
        });
    }
    void ask(std::string_view name, std::vector<Value> values) { exchange(call(name, std::move(values)), answer_size); }
    void exchange(const Bytes &request, std::size_t reply)
    {
        send_all(socket_, request.data(), request.size());
        receive(reply);
    }
    void receive(std::size_t size)
    {
        reply_.resize(size);
        expect(receive_all(socket_, reply_.data(), size), "recv");
    }

    const int socket_;
    const std::string file_;
    const std::int32_t session_;
    Bytes reply_;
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
    BareClient bare(server, remote, session.session_id);
    const auto upload = [&] {
        expect(FT_putFile(&session, local.c_str(), remote.c_str(), nullptr) == TESSARY_RESULT_OK, "upload");
    };
    const auto download = [&] {
        expect(FT_getFile(&session, remote.c_str(), local.c_str(), nullptr) == TESSARY_RESULT_OK, "download");
    };

    report("upload, as a share of the bare throughput", ratio([&] { bare.upload(local); }, upload), "at least 0.90");
    report("download, as a share of the bare throughput", ratio([&] { bare.download(local); }, download), "at least 0.90");
    expect(std::filesystem::file_size(local) == piece_size * pieces, "size");
    const long before = resident_kib();
    upload();
    download();
    report("growth of memory over both, in KiB", static_cast<double>(resident_kib() - before), "none");
}
