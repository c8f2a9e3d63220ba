/*
 * Prepares, finalizes, lists and unarchives jobs as directories that hold a source file and an
 * attribute file. prepare writes the directory and remembers it for the job; finalize then drops
 * the job's own data and marks it archived; unarchive reads a directory back into a new job. The
 * attributes are stored as lines of text by lines_of and read by next_list, so those two must
 * change together. When a job is removed, its client copies are deleted, while archives made under
 * a path stay in the store.
 */
#include "archive.h"

#include <sstream>

#include <sys/stat.h>

namespace printserver {
namespace {

// These names are used for writing and for reading, so after a change archives already stored
// would no longer be found.
constexpr char source_file[] = "00000000.000";
constexpr char attribute_file[] = "deadf33d.010";
constexpr char archived[] = "archived"; // a status
constexpr char path_key[] = "archive path";
constexpr char on_client_key[] = "is archived on client?";

// Hex keeps line breaks in a key or value from upsetting the line format: "A" and a newline become
// 410a. The byte must be unsigned, or the shift could give a negative index for bytes from 128 up.
std::string to_hex(std::string_view text)
{
    constexpr char digits[] = "0123456789abcdef";
    std::string hex;
    for (const unsigned char byte : text) hex += {digits[byte >> 4], digits[byte & 15]};
    return hex;
}

// A count, and for each entry its lock, its key, its value, and the same again for its list.
std::string lines_of(const Attributes &list)
{
    std::string lines = std::to_string(list.entries.size()) + '\n';
    for (const Attribute &entry : list.entries)
        lines += std::to_string(entry.locked) + '\n' + to_hex(entry.key) + '\n' + to_hex(entry.value.value_or("")) + '\n' +
                 lines_of(entry.nested.value_or(Attributes()));
    return lines;
}

// A file that ends too early is refused here instead of giving attributes that are only half read.
std::string next_line(std::istream &file)
{
    std::string line;
    return std::getline(file, line) ? line : throw Refused{TESSARY_RESULT_GENERAL_FAILURE};
}

std::string next_text(std::istream &file)
{
    const std::string hex = next_line(file);
    std::string text;
    for (std::size_t at = 0; at < hex.size(); at += 2) text += static_cast<char>(std::stoi(hex.substr(at, 2), nullptr, 16));
    return text;
}

Attributes next_list(std::istream &file, int depth = 0)
{
    // Bounds the recursion, which the file's content drives. The empty list that closes a branch
    // counts as a level too.
    if (depth > zorpcore::max_depth) throw Refused{TESSARY_RESULT_GENERAL_FAILURE};
    Attributes list;
    for (int count = std::stoi(next_line(file)); count > 0; --count) {
        Attribute &entry = list.entries.emplace_back();
        entry.locked = next_line(file) != "0";
        entry.key = next_text(file);
        entry.value = next_text(file);
        // An empty nested list means that the entry had none, so it is left unset.
        if (Attributes nested = next_list(file, depth + 1); !nested.entries.empty()) entry.nested = std::move(nested);
    }
    return list;
}

std::string as_folder(const std::string &path) { return path.ends_with('/') ? path : path + '/'; }

} // namespace

Archive::Archive(PrintServer &server, Jobs &jobs, Files &files, Printing &printing)
    : Service(server), jobs_(jobs), files_(files), printing_(printing)
{
    teach({"JOBM_prepareArchive", "JOBM_prepareArchiveEx"}, &Archive::prepare);
    teach("JOBM_finalizeArchive", &Archive::finalize);
    teach("JOBM_unarchiveFromPath", [this](const Request &call) { return unarchive(as_folder(call.text("path"))); });
    teach("JOBM_unarchiveJob", [this](const Request &call) {
        return unarchive(find_or_refuse(finalized_, jobs_.known(call.text("job_id")), TESSARY_RESULT_ITEM_NOT_FOUND));
    });
    teach("JOBM_getRemoteArchiveList", &Archive::list);
    answer("JOBM_exportFinished");

    // Job ids key all three maps, so their entries go with the job.
    jobs_.on_removal([this](const std::string &id) {
        prepared_.erase(id);
        finalized_.erase(id);
        std::error_code already_gone;
        while (const auto waiting = for_clients_.extract(id)) remove_all(files_.place(waiting.mapped()), already_gone);
    });
}

Reply Archive::prepare(const Request &call)
{
    const std::string &id = call.text("job_id");
    const Attributes job = jobs_.attributes(id);
    const std::string name = "archive." + std::to_string(++last_number_);
    // For a client, a job without a "PQM ID" gets a name such as /not-scsi0/jobmarch-archive.3/.
    // Otherwise the path "/a" gives /a/archive.3/, and the counter keeps repeated archives apart.
    const std::string directory = call.number("archive_to_client")
                                      ? "/not-scsi0/jobmarch" + job.value("PQM ID").value_or('-' + name) + '/'
                                      : as_folder(call.text("archive_path")) + name + '/';
    const bool is_here = finalized_.contains(id);
    // After finalize the job's own data is empty, so the source has to come from the finalized
    // directory.
    const std::string source = is_here ? source_in(finalized_[id]) : printing_.data(id);
    // An archived job with no source here has it at the client, so there is nothing to archive
    // again. An empty job that is not archived passes.
    const bool is_on_client = !is_here && source.empty() && job.value("status") == archived;
    if (is_on_client) throw Refused{TESSARY_RESULT_ITEM_NOT_FOUND};
    files_.write(directory + source_file, source);
    files_.write(directory + attribute_file, lines_of(job));
    prepared_[id] = directory;
    if (call.number("archive_to_client")) for_clients_.emplace(id, directory);
    // Both arrays list the attribute file first and the source second, so that server paths and
    // client names pair up by index.
    return reply(std::array{directory + attribute_file, directory + source_file}, std::array{attribute_file, source_file},
                 job.value("title"), job.value("username"), job.value("notes1"), job.value("notes2"), job.value("notes3"), name);
}

void Archive::finalize(const Request &call)
{
    const std::string &id = jobs_.known(call.text("job_id"));
    // Refuses an unprepared job before its data is dropped below.
    const std::string directory = find_or_refuse(prepared_, id, TESSARY_RESULT_ITEM_NOT_FOUND);
    const bool to_client = call.number("archive_to_client");
    // Remembered so that prepare and JOBM_unarchiveJob can still reach the source. A client's copy
    // is not, as it goes elsewhere.
    if (!to_client) finalized_[id] = directory;
    printing_.set_data(id, "");
    jobs_.merge(id, {{"status", archived},
                     {on_client_key, to_client ? "yes" : "no"},
                     {path_key, to_client ? call.text("archive_path") : directory}});
}

Reply Archive::unarchive(const std::string &directory)
{
    Attributes job = attributes_in(directory);
    // These tell of the old job's archiving and identity, and would be wrong on the new job. The
    // directory itself stays, so it can be unarchived again.
    for (const char *const key : {path_key, on_client_key, "UTF8 archive path", "container action pending", "PQM ID"})
        job.erase(key);
    job["status"].value = "done spooling";
    return reply(printing_.add_job(std::move(job), source_in(directory)));
}

Reply Archive::list(const Request &call) const
{
    const std::string folder = as_folder(call.text("path"));
    std::vector<std::optional<std::string>> titles;
    std::vector<std::int64_t> times;
    std::vector<std::string> paths;
    std::error_code error;
    for (const auto &entry : std::filesystem::directory_iterator(files_.place(folder), error)) {
        struct stat status {};
        // Entries without an attribute file are not archives and are skipped. The file's
        // modification time serves as the time of the archive.
        if (::stat((entry.path() / attribute_file).c_str(), &status) != 0) continue;
        paths.push_back(folder + entry.path().filename().string() + '/');
        titles.push_back(attributes_in(paths.back()).value("title"));
        times.push_back(status.st_mtime);
    }
    // A folder that cannot be opened makes an empty loop and sets the error, so the check can wait
    // until here.
    return error ? throw Refused{TESSARY_RESULT_FILE_NOT_FOUND} : reply(titles, times, paths);
}

// The upload of an empty file leaves none.
std::string Archive::source_in(const std::string &directory) const
{
    return exists(files_.place(directory + source_file)) ? files_.read(directory + source_file) : "";
}

Attributes Archive::attributes_in(const std::string &directory) const
{
    std::istringstream file(files_.read(directory + attribute_file));
    return next_list(file);
}

} // namespace printserver
