#include "files.h"

#include <algorithm>
#include <limits>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <system_error>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <zorp10/ft.h>

namespace printserver {

namespace fs = std::filesystem;

namespace {

constexpr std::int32_t stream_data = 69001;
constexpr std::size_t stream_piece = 64 << 10;

TessaryResult result_of(const std::error_code &error)
{
    if (!error) return TESSARY_RESULT_OK;
    if (error == std::errc::no_such_file_or_directory) return TESSARY_RESULT_FILE_NOT_FOUND;
    if (error == std::errc::file_exists) return TESSARY_RESULT_ITEM_EXISTS;
    if (error == std::errc::no_space_on_device) return TESSARY_RESULT_DISK_FULL;
    return TESSARY_RESULT_BAD_PATH;
}
TessaryResult last_result() { return result_of({errno, std::generic_category()}); }

class OpenFile {
public:
    OpenFile(const fs::path &path, int flags) : descriptor_(::open(path.c_str(), flags | O_CLOEXEC, 0666)) {}
    ~OpenFile()
    {
        if (descriptor_ >= 0) ::close(descriptor_);
    }
    OpenFile(const OpenFile &) = delete;

    bool write(std::string_view bytes, std::int64_t offset) const
    {
        return descriptor_ >= 0 &&
               ::pwrite(descriptor_, bytes.data(), bytes.size(), offset) == static_cast<ssize_t>(bytes.size());
    }
    // Nothing: it can't be read.
    std::optional<Value> read(std::size_t size, std::int64_t offset) const
    {
        const auto bytes = std::make_unique_for_overwrite<char[]>(size);
        const ssize_t got = descriptor_ < 0 ? -1 : ::pread(descriptor_, bytes.get(), size, offset);
        if (got < 0) return std::nullopt;
        return Value::bytes({bytes.get(), static_cast<std::size_t>(got)});
    }

private:
    int descriptor_;
};

fs::path make_temporary(const fs::path &prefix)
{
    std::string name = prefix.string() + "XXXXXX";
    if (!::mkdtemp(name.data())) throw std::system_error(errno, std::generic_category(), name);
    return name;
}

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
std::vector<Entry> list(const fs::path &folder, std::error_code &error)
{
    std::vector<Entry> entries;
    for (const auto &found : fs::directory_iterator(folder, error)) entries.emplace_back(found.path());
    std::ranges::sort(entries, {}, &Entry::name);
    return entries;
}

template <class Member>
Value column(const std::vector<Entry> &entries, Member Entry::*member)
{
    std::vector<Value> values;
    for (const Entry &entry : entries) values.push_back(Value::of(entry.*member));
    return Value::array(std::move(values));
}

} // namespace

class Files::Store {
public:
    explicit Store(PrintServer &server) : server_(server) {}
    ~Store()
    {
        std::error_code ignored;
        fs::remove_all(folder, ignored);
    }

    const fs::path folder = make_temporary(fs::temp_directory_path() / "printserver-");

    void set_login(std::string username, std::string password)
    {
        const std::lock_guard lock(mutex_);
        login_ = {std::move(username), std::move(password)};
    }

    Answer open_session(const Received &call)
    {
        const std::lock_guard lock(mutex_);
        const bool welcome = !login_ || login_ == Login(call.arguments.at(2).text, call.arguments.at(1).text);
        ++last_session_;
        if (welcome) sessions_.insert(last_session_);
        return Answer::with({Value::of(welcome ? TESSARY_RESULT_OK : TESSARY_RESULT_ACCESS_DENIED), Value::of(last_session_)});
    }
    Answer close_session(const Received &call)
    {
        const std::lock_guard lock(mutex_);
        sessions_.erase(session(call));
        return Answer::result(TESSARY_RESULT_OK);
    }
    bool knows_session(const Received &call)
    {
        const std::lock_guard lock(mutex_);
        return sessions_.contains(session(call));
    }

    Answer check_error(const Received &) { return Answer::result(TESSARY_RESULT_OK); }

    // Arguments: length, offset, block, file, session.
    Answer write(const Received &call)
    {
        const OpenFile file(place(call, 3), O_WRONLY | O_CREAT);
        return Answer::result(file.write(call.arguments.at(2).text, call.arguments.at(1).number) ? TESSARY_RESULT_OK
                                                                                                 : last_result());
    }
    // Arguments: length, offset, the output's slot, file, session.
    Answer read(const Received &call)
    {
        const auto size = static_cast<std::size_t>(std::clamp<std::int64_t>(call.arguments.at(0).number, 0, 64 << 20));
        auto bytes = OpenFile(place(call, 3), O_RDONLY).read(size, call.arguments.at(1).number);
        if (!bytes) return Answer::result(last_result());
        std::vector<Value> values{Value::of(TESSARY_RESULT_OK), Value::of(static_cast<std::int32_t>(bytes->text.size()))};
        values.push_back(std::move(*bytes));
        return Answer::with(std::move(values));
    }

    template <class Number>
    Answer length(const Received &call)
    {
        std::error_code error;
        const auto size = fs::file_size(place(call, 1), error);
        if (error) return Answer::result(result_of(error));
        return Answer::with({Value::of(TESSARY_RESULT_OK),
                             Value::of(static_cast<Number>(std::min<std::uintmax_t>(size, std::numeric_limits<Number>::max())))});
    }
    Answer exists(const Received &call)
    {
        std::error_code ignored;
        return Answer::with({Value::of(TESSARY_RESULT_OK), Value::of(fs::exists(place(call, 1), ignored))});
    }

    // A lock belongs to its session.
    Answer lock_file(const Received &call) { return change_lock(call, session(call)); }
    Answer unlock_file(const Received &call) { return change_lock(call, 0); }
    Answer has_lock(const Received &call)
    {
        const std::lock_guard lock(mutex_);
        const auto holder = locks_.find(place(call, 1));
        return Answer::with({Value::of(TESSARY_RESULT_OK), Value::of(holder != locks_.end() && holder->second == session(call))});
    }

    // Arguments: destination, source, session.
    Answer copy(const Received &call)
    {
        return change(
            [&](auto &error) { fs::copy_file(place(call, 1), place(call, 0), fs::copy_options::overwrite_existing, error); });
    }
    Answer move(const Received &call)
    {
        return change([&](auto &error) { fs::rename(place(call, 1), place(call, 0), error); });
    }
    Answer remove(const Received &call)
    {
        return Answer::result(::unlink(place(call, 0).c_str()) == 0 ? TESSARY_RESULT_OK : last_result());
    }
    Answer make_folder(const Received &call)
    {
        return Answer::result(::mkdir(place(call, 0).c_str(), 0777) == 0 ? TESSARY_RESULT_OK : last_result());
    }
    Answer remove_folder(const Received &call)
    {
        return change([&](auto &error) { fs::remove_all(place(call, 0), error); });
    }
    Answer make_temporary_folder(const Received &)
    {
        const std::string name = make_temporary(folder / "tmp-").filename();
        return Answer::with({Value::of(TESSARY_RESULT_OK), Value::of("/" + name + "/")});
    }

    Answer list_folder(const Received &call) { return listing(place(call, 1), 0, std::numeric_limits<std::int32_t>::max()); }
    // Arguments: the output's slot, number of entries, offset, folder, session.
    Answer list_part(const Received &call)
    {
        return listing(place(call, 3), call.arguments.at(2).number, call.arguments.at(1).number);
    }
    Answer count_entries(const Received &call)
    {
        std::error_code error;
        const auto count = static_cast<std::int32_t>(list(place(call, 1), error).size());
        return error ? Answer::result(result_of(error)) : Answer::with({Value::of(TESSARY_RESULT_OK), Value::of(count)});
    }

    // The file's pieces arrive before the answer. An empty one ends it.
    Answer stream(const Received &call)
    {
        const OpenFile file(place(call, 0), O_RDONLY);
        std::optional<Value> piece;
        std::int64_t offset = 0;
        do {
            piece = file.read(stream_piece, offset);
            if (!piece) return Answer::result(last_result());
            server_.push(stream_data, 0, session(call), 0, &piece->text, call.connection);
            offset += static_cast<std::int64_t>(piece->text.size());
        } while (!piece->text.empty());
        return Answer::result(TESSARY_RESULT_OK);
    }

private:
    using Login = std::pair<std::string, std::string>;

    static std::int32_t session(const Received &call) { return static_cast<std::int32_t>(call.arguments.back().number); }

    // Whatever a client asks for lies below the folder.
    fs::path place(const Received &call, std::size_t argument) const
    {
        return folder / (fs::path("/") / call.arguments.at(argument).text).lexically_normal().relative_path();
    }

    template <class Change>
    static Answer change(Change apply)
    {
        std::error_code error;
        apply(error);
        return Answer::result(result_of(error));
    }

    Answer change_lock(const Received &call, std::int32_t holder)
    {
        const std::lock_guard lock(mutex_);
        const auto [held, free] = locks_.try_emplace(place(call, 0), holder);
        if (!free && held->second != session(call)) return Answer::result(TESSARY_RESULT_FILE_LOCKED);
        if (holder == 0) locks_.erase(held);
        return Answer::result(TESSARY_RESULT_OK);
    }

    static Answer listing(const fs::path &of, std::int64_t offset, std::int64_t count)
    {
        std::error_code error;
        std::vector<Entry> entries = list(of, error);
        if (error) return Answer::result(result_of(error));
        const auto size = static_cast<std::int64_t>(entries.size());
        const std::int64_t first = std::clamp<std::int64_t>(offset, 0, size);
        entries.erase(entries.begin() + std::clamp<std::int64_t>(first + count, first, size), entries.end());
        entries.erase(entries.begin(), entries.begin() + first);
        return Answer::with(
            {Value::of(TESSARY_RESULT_OK), Value::record({Value::of(static_cast<std::int32_t>(entries.size())),
                                                          column(entries, &Entry::size), column(entries, &Entry::changed),
                                                          column(entries, &Entry::attributes), column(entries, &Entry::name)})});
    }

    PrintServer &server_;
    std::mutex mutex_; // for everything below
    std::optional<Login> login_;
    std::set<std::int32_t> sessions_;
    std::int32_t last_session_ = 0;
    std::map<fs::path, std::int32_t> locks_; // each file's session
};

Files::Files(PrintServer &server) : store_(std::make_shared<Store>(server))
{
    using Work = Answer (Store::*)(const Received &);
    struct Call {
        const char *name;
        Work work;
        PrintServer::Pace pace = PrintServer::Pace::quick;
    };
    const Call calls[] = {
        {"FT_closeSession", &Store::close_session},
        {"FT_checkError", &Store::check_error},
        {"FT_write", &Store::write},
        {"FT_write64", &Store::write},
        {"FT_pushBuffer", &Store::write},
        {"FT_pushBuffer64", &Store::write},
        {"FT_read", &Store::read},
        {"FT_read64", &Store::read},
        {"FT_getFileLength", &Store::length<std::int32_t>},
        {"FT_getFileLength64", &Store::length<std::int64_t>},
        {"FT_fileExists", &Store::exists},
        {"FT_lockFile", &Store::lock_file},
        {"FT_unlockFile", &Store::unlock_file},
        {"FT_isFileLocked", &Store::has_lock},
        {"FT_copy", &Store::copy},
        {"FT_move", &Store::move},
        {"FT_delete", &Store::remove},
        {"FT_mkdir", &Store::make_folder},
        {"FT_rmrfdir", &Store::remove_folder},
        {"FT_mktmpdir", &Store::make_temporary_folder},
        {"FT_dirList", &Store::list_folder},
        {"FT_getPartialDirList", &Store::list_part},
        {"FT_getDirListSize", &Store::count_entries},
        {"FT_streamFile", &Store::stream, PrintServer::Pace::slow},
    };
    for (const Call &call : calls) {
        const auto in_session = [store = store_, work = call.work](const Received &received) {
            return store->knows_session(received) ? (*store.*work)(received) : Answer::result(TESSARY_RESULT_INVALID_HANDLE);
        };
        server.teach(call.name, in_session, call.pace);
    }
    server.teach("FT_openSession", [store = store_](const Received &call) { return store->open_session(call); });
}

const fs::path &Files::folder() const { return store_->folder; }

void Files::set_login(std::string username, std::string password) { store_->set_login(std::move(username), std::move(password)); }

} // namespace printserver
