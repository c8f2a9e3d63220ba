#include "files.h"

#include <limits>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <zorp10/ft.h>

namespace printserver {

namespace fs = std::filesystem;

namespace {

constexpr std::int32_t stream_data = 69001;
constexpr std::int64_t stream_piece = 64 << 10;
constexpr std::int64_t largest_read = 64 << 20;
constexpr std::int64_t largest_int32 = std::numeric_limits<std::int32_t>::max();

[[noreturn]] void refuse(const std::error_code &error = {errno, std::generic_category()})
{
    if (error == std::errc::no_such_file_or_directory) throw Refused{TESSARY_RESULT_FILE_NOT_FOUND};
    if (error == std::errc::file_exists) throw Refused{TESSARY_RESULT_ITEM_EXISTS};
    if (error == std::errc::no_space_on_device) throw Refused{TESSARY_RESULT_DISK_FULL};
    throw Refused{TESSARY_RESULT_BAD_PATH};
}

// A failure of the file system is a refusal.
template <class Step>
auto or_refuse(Step step)
{
    try {
        return step();
    } catch (const std::system_error &failure) {
        refuse(failure.code());
    }
}

std::int64_t size_of(const fs::path &file)
{
    return static_cast<std::int64_t>(or_refuse([&] { return fs::file_size(file); }));
}

class OpenFile {
public:
    OpenFile(const fs::path &path, int flags) : descriptor_(::open(path.c_str(), flags | O_CLOEXEC, 0666))
    {
        if (descriptor_ < 0) refuse();
    }
    ~OpenFile() { ::close(descriptor_); }
    OpenFile(const OpenFile &) = delete;

    void write(std::string_view bytes, std::int64_t offset) const
    {
        if (::pwrite(descriptor_, bytes.data(), bytes.size(), offset) != std::ssize(bytes)) refuse();
    }
    Value read(std::int64_t most, std::int64_t offset) const
    {
        const auto size = static_cast<std::size_t>(most);
        const auto bytes = std::make_unique_for_overwrite<char[]>(size);
        const ssize_t got = ::pread(descriptor_, bytes.get(), size, offset);
        if (got < 0) refuse();
        return Value::bytes({bytes.get(), static_cast<std::size_t>(got)});
    }

private:
    int descriptor_;
};

struct Entry {
    std::string name;
    std::int32_t attributes;
    std::int64_t changed;
    std::int64_t size;

    explicit Entry(const fs::path &path) : name(path.filename())
    {
        struct stat status {};
        ::stat(path.c_str(), &status);
        attributes = (status.st_mode & S_IRUSR ? TESSARY_FILE_READABLE : 0) |
                     (status.st_mode & S_IWUSR ? TESSARY_FILE_WRITABLE : 0) | (S_ISDIR(status.st_mode) ? TESSARY_FILE_IS_DIR : 0);
        changed = status.st_mtime;
        size = status.st_size;
    }
};

// In the order of their names.
std::vector<Entry> list(const fs::path &folder)
{
    std::vector<Entry> entries;
    for (const auto &found : or_refuse([&] { return fs::directory_iterator(folder); })) entries.emplace_back(found.path());
    std::ranges::sort(entries, {}, &Entry::name);
    return entries;
}

Reply listing(const fs::path &folder, std::int64_t offset, std::int64_t count)
{
    const std::vector<Entry> all = list(folder);
    const std::int64_t first = std::clamp<std::int64_t>(offset, 0, std::ssize(all));
    const std::span part(all.begin() + first, all.begin() + std::clamp<std::int64_t>(first + count, first, std::ssize(all)));
    return reply(record(column(part, &Entry::name), column(part, &Entry::attributes), column(part, &Entry::changed),
                        column(part, &Entry::size), count_of(part)));
}

} // namespace

Files::Files(PrintServer &server) : Service(server)
{
    teach_transfers();
    teach_changes();
    teach_listings();
    teach_locks();
}

fs::path Files::place(std::string_view path) const
{
    return folder() / (fs::path("/") / path).lexically_normal().relative_path();
}
fs::path Files::place(const Request &request, std::string_view parameter) const { return place(request.text(parameter)); }

std::string Files::read(std::string_view path) const
{
    return OpenFile(place(path), O_RDONLY).read(size_of(place(path)), 0).text;
}

void Files::write(std::string_view path, std::string_view bytes) const
{
    or_refuse([&] { fs::create_directories(place(path).parent_path()); });
    OpenFile(place(path), O_WRONLY | O_CREAT | O_TRUNC).write(bytes, 0);
}

void Files::append(std::string_view path, std::string_view bytes) const
{
    const fs::path file = place(path);
    OpenFile(file, O_WRONLY).write(bytes, size_of(file));
}

void Files::remove(std::string_view path) const
{
    std::error_code already_gone;
    fs::remove(place(path), already_gone);
}

void Files::make_folder(std::string_view path) const
{
    std::error_code ignored; // whoever uses the folder will hear of it
    fs::create_directories(place(path), ignored);
}

void Files::teach_transfers()
{
    answer("FT_checkError");
    teach({"FT_write", "FT_write64", "FT_pushBuffer", "FT_pushBuffer64"}, [this](const Request &call) {
        OpenFile(place(call, "remoteFileName"), O_WRONLY | O_CREAT).write(call.text("buf"), call.number("offset"));
    });
    teach({"FT_read", "FT_read64"}, [this](const Request &call) {
        const auto size = std::clamp<std::int64_t>(call.number("length"), 0, largest_read);
        return reply(OpenFile(place(call, "remoteFileName"), O_RDONLY).read(size, call.number("offset")));
    });
    teach("FT_streamFile", &Files::stream, Pace::slow);
}

// The file's pieces arrive before the answer. An empty one ends it.
void Files::stream(const Request &request)
{
    const OpenFile file(place(request, "remoteFileName"), O_RDONLY);
    for (std::int64_t offset = 0;;) {
        const std::string piece = file.read(stream_piece, offset).text;
        server.push(stream_data, 0, request.session(), 0, &piece, request.connection());
        if (piece.empty()) return;
        offset += std::ssize(piece);
    }
}

void Files::teach_changes()
{
    teach({"FT_copy", "FT_move"}, [this](const Request &call) {
        const fs::path from = place(call, "remoteFileNameSource"), to = place(call, "remoteFileNameDestination");
        if (call.name() == "FT_move") return or_refuse([&] { fs::rename(from, to); });
        or_refuse([&] { fs::copy_file(from, to, fs::copy_options::overwrite_existing); });
    });
    teach("FT_delete", [this](const Request &call) {
        if (::unlink(place(call, "remoteFileName").c_str()) != 0) refuse();
    });
    teach("FT_mkdir", [this](const Request &call) {
        if (::mkdir(place(call, "dirName").c_str(), 0777) != 0) refuse();
    });
    teach("FT_rmrfdir", [this](const Request &call) { or_refuse([&] { fs::remove_all(place(call, "dirName")); }); });
    teach("FT_mktmpdir", [this](const Request &) {
        const fs::path made = make_temporary_folder(folder() / "tmp-");
        return reply(("/" / made.filename() / "").string());
    });
}

void Files::teach_listings()
{
    teach("FT_getFileLength64", [this](const Request &call) { return reply(size_of(place(call, "remoteFileName"))); });
    teach("FT_getFileLength",
          [this](const Request &call) { return reply(std::min(size_of(place(call, "remoteFileName")), largest_int32)); });
    teach("FT_fileExists", [this](const Request &call) {
        std::error_code ignored;
        return reply(fs::exists(place(call, "remoteFileName"), ignored));
    });
    teach("FT_dirList", [this](const Request &call) { return listing(place(call, "remoteDirName"), 0, largest_int32); });
    teach("FT_getPartialDirList", [this](const Request &call) {
        return listing(place(call, "remoteDirName"), call.number("offset"), call.number("num_entries"));
    });
    teach("FT_getDirListSize", [this](const Request &call) { return reply(list(place(call, "remoteDirName")).size()); });
}

// A lock belongs to its session.
void Files::teach_locks()
{
    teach({"FT_lockFile", "FT_unlockFile"}, [this](const Request &call) {
        const auto held = locks_.try_emplace(place(call, "filename"), call.session()).first;
        if (held->second != call.session()) throw Refused{TESSARY_RESULT_FILE_LOCKED};
        if (call.name() == "FT_unlockFile") locks_.erase(held);
    });
    teach("FT_isFileLocked", [this](const Request &call) {
        const auto held = locks_.find(place(call, "filename"));
        return reply(held != locks_.end() && held->second == call.session());
    });
}

} // namespace printserver
