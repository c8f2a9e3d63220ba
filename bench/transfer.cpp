// How fast files are transferred, against a bare socket that reads, moves and writes the same pieces with the same answers.
#include <filesystem>

#include <fcntl.h>

#include "bare_socket.h"
#include "connected.h"
#include "files.h"
#include "layers.h"
#include "measure.h"

using namespace bench;
using printserver::Files;
using printserver::PrintServer;

namespace {

constexpr std::size_t piece_size = 128 * 1024;
constexpr int pieces = 1024; // 128 MiB
constexpr std::size_t head = 128, answer = 23; // of a request, and without a piece

struct OpenFile {
    OpenFile(const std::string &path, int flags) : descriptor(open(path.c_str(), flags, 0600))
    {
        expect(descriptor >= 0, "open");
    }
    ~OpenFile() { close(descriptor); }
    OpenFile(const OpenFile &) = delete;
    const int descriptor;
};

void copy_in(const OpenFile &file, char *piece) { expect(read(file.descriptor, piece, piece_size) == piece_size, "read"); }
void copy_out(const OpenFile &file, const char *piece)
{
    expect(write(file.descriptor, piece, piece_size) == piece_size, "write");
}

// One side reads the file, the other writes it anew.
void bare_upload(const std::string &from, const std::string &to)
{
    std::filesystem::remove(to);
    const OpenFile source(from, O_RDONLY);
    const OpenFile target(to, O_WRONLY | O_CREAT);
    BareExchange socket(head + piece_size, answer, [&](auto &request, auto &) { copy_out(target, request.data() + head); });
    for (int i = 0; i < pieces; ++i) {
        copy_in(source, socket.request.data() + head);
        socket.exchange();
    }
}

void bare_download(const std::string &from, const std::string &to)
{
    const OpenFile source(from, O_RDONLY);
    const OpenFile target(to, O_WRONLY | O_TRUNC);
    BareExchange socket(head, answer + piece_size, [&](auto &, auto &reply) { copy_in(source, reply.data() + answer); });
    for (int i = 0; i < pieces; ++i) {
        socket.exchange();
        copy_out(target, socket.reply.data() + answer);
    }
}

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
    const std::string other = files.folder() / "other";
    std::ofstream(local) << std::string(piece_size * pieces, 'x');
    const auto upload = [&] {
        expect(FT_putFile(&session, local.data(), remote.data(), nullptr) == TESSARY_RESULT_OK, "upload");
    };
    const auto download = [&] {
        expect(FT_getFile(&session, remote.data(), local.data(), nullptr) == TESSARY_RESULT_OK, "download");
    };

    // One after the other, so that a busy machine slows both.
    const auto share = [](const auto &bare, const auto &library) {
        return median([&] { return seconds(1, bare) / seconds(1, library); });
    };
    report("upload, as a share of the bare throughput", share([&] { bare_upload(local, other); }, upload), "at least 0.90");
    report("download, as a share of the bare throughput", share([&] { bare_download(local, other); }, download), "at least 0.90");
    const long before = resident_kib();
    upload();
    download();
    report("growth of memory over both, in KiB", static_cast<double>(resident_kib() - before), "none");
}
