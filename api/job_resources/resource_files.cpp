// The resources of a job: in its folder on the server a folder for each type, and in that a file for each resource.
// File transfer is used through its blocking layers, so after a reconnection no single step is repeated, but the whole body.
#include <vector>

#include "api/shared/outcome.h"
#include "api/shared/paths.h"
#include "api/shared/session.h"
#include "api/shared/texts.h"
#include "layers.h"

using namespace zorp10;

namespace {

using Names = std::vector<std::string>;
enum class Entries { folders, files };

bool is_name(const char *text) { return text && is_plain_name(text); }

// Takes the steps, which get a file transfer session and the job's folder.
template <class Steps>
TessaryResult in_job_folder(TessarySessionHandle *jobs, const char *job_id, Steps steps)
{
    Session files(jobs->server_handle, trpc_blocking_FT_openSession, trpc_blocking_FT_closeSession);
    if (failed(files.result())) return files.result();

    Text folder;
    const TessaryResult found = trpc_physical_JOBM_getJobResourcePath(jobs, job_id, folder.out(), nullptr);
    if (failed(found)) return found;
    if (is_blank(folder.get())) return TESSARY_RESULT_PROTOCOL_ERROR; // the types would be folders of the server's root
    return steps(files, folder.get());
}

// For a name that has passed the argument check.
std::string below(std::string_view folder, const char *name) { return path_in(folder, name).value(); }

// A reply without a listing may be a server's way to say that there are no entries, or may have lost them.
TessaryResult confirm_empty(TessarySessionHandle *files, const std::string &folder)
{
    int32 entries = 0;
    const TessaryResult counted = ask(trpc_blocking_FT_getDirListSize, files, folder.c_str(), &entries);
    return failed(counted) ? failure_if_unknown(counted) : with_output(counted, entries < 1);
}

// Adds the names in the server's order. A missing folder has none.
TessaryResult list(TessarySessionHandle *files, const std::string &folder, Entries wanted, Names &names)
{
    Owned<TessaryDirList> listing;
    const TessaryResult result = ask(trpc_blocking_FT_dirList, files, folder.c_str(), listing.out());
    if (is_unknown(result) || is_not_offered(result)) return result;
    if (failed(result)) return TESSARY_RESULT_OK; // any refusal is a server's way to tell that it is missing
    if (!listing) return confirm_empty(files, folder);

    for (int32 i = 0; i < listing->num_elements; ++i) {
        const Entries kind = listing->attributes[i] & TESSARY_FILE_IS_DIR ? Entries::folders : Entries::files;
        if (kind == wanted && listing->elements[i]) names.emplace_back(listing->elements[i]);
    }
    return TESSARY_RESULT_OK;
}

TessaryResult list_for_caller(TessarySessionHandle *files, const std::string &folder, Entries wanted, char ***place, int32 *count)
{
    Names names;
    const TessaryResult result = list(files, folder, wanted, names);
    if (!names.empty()) OwnedArray<char *>::of(names, new_text).hand_to(place, count);
    return result;
}

TessaryResult make_folder(TessarySessionHandle *files, const char *folder)
{
    const TessaryResult made = trpc_blocking_FT_mkdir(files, folder, nullptr);
    return made == TESSARY_RESULT_ITEM_EXISTS ? TESSARY_RESULT_OK : made; // another upload has just made it
}

TessaryResult make_folders(TessarySessionHandle *files, const char *job_folder, const char *type_folder)
{
    boolean has_job = false;
    boolean has_type = false;
    TessaryResult result = ask(trpc_blocking_FT_fileExists, files, job_folder, &has_job);
    if (!failed(result) && has_job) result = ask(trpc_blocking_FT_fileExists, files, type_folder, &has_type);
    if (!failed(result) && !has_job) result = make_folder(files, job_folder);
    if (!failed(result) && !has_type) result = make_folder(files, type_folder);
    return result;
}

bool matches(std::string_view name, const char *wanted, bool as_substring)
{
    if (is_blank(wanted)) return true;
    return as_substring ? name.find(wanted) != name.npos : name == wanted;
}

// The name is the server's, and could lead anywhere.
TessaryResult delete_file(TessarySessionHandle *files, const std::string &folder, const std::string &name)
{
    const auto path = path_in(folder, name.c_str());
    if (!path) return TESSARY_RESULT_PROTOCOL_ERROR;
    const TessaryResult result = trpc_blocking_FT_delete(files, path->c_str(), nullptr);
    return result == TESSARY_RESULT_FILE_NOT_FOUND ? TESSARY_RESULT_OK : result;
}

} // namespace

TessaryResult trpc_blocking_JOBM_listJobResourceTypes(TessarySessionHandle *session, const char *JobID, char ***resource_types,
                                                      int32 *n_types, TessaryNBTicket *)
{
    if (!JobID || !resource_types || !n_types) return TESSARY_RESULT_BAD_PARAM;
    clear(resource_types, n_types);
    return in_job_folder(session, JobID, [&](TessarySessionHandle *files, const char *job_folder) {
        return list_for_caller(files, job_folder, Entries::folders, resource_types, n_types);
    });
}

TessaryResult trpc_blocking_JOBM_listJobResourceNames(TessarySessionHandle *session, const char *JobID, const char *resource_type,
                                                      char ***resource_names, int32 *n_names, TessaryNBTicket *)
{
    if (!JobID || !is_name(resource_type) || !resource_names || !n_names) return TESSARY_RESULT_BAD_PARAM;
    clear(resource_names, n_names);
    return in_job_folder(session, JobID, [&](TessarySessionHandle *files, const char *job_folder) {
        return list_for_caller(files, below(job_folder, resource_type), Entries::files, resource_names, n_names);
    });
}

TessaryResult trpc_blocking_JOBM_getJobResourceFile(TessarySessionHandle *session, const char *JobID, const char *resource_type,
                                                    const char *resource_name, const char *local_path, TessaryNBTicket *)
{
    if (!JobID || !is_name(resource_type) || !is_name(resource_name) || !local_path) return TESSARY_RESULT_BAD_PARAM;
    return in_job_folder(session, JobID, [&](TessarySessionHandle *files, const char *job_folder) {
        const std::string type_folder = below(job_folder, resource_type);
        return trpc_blocking_FT_getFile(files, below(type_folder, resource_name).c_str(), local_path, nullptr);
    });
}

TessaryResult trpc_blocking_JOBM_putJobResourceFile(TessarySessionHandle *session, const char *JobID, const char *resource_type,
                                                    const char *resource_name, const char *local_path, TessaryNBTicket *)
{
    if (!JobID || !is_name(resource_type) || !is_name(resource_name) || !local_path) return TESSARY_RESULT_BAD_PARAM;
    return in_job_folder(session, JobID, [&](TessarySessionHandle *files, const char *job_folder) {
        const std::string type_folder = below(job_folder, resource_type);
        if (const TessaryResult made = make_folders(files, job_folder, type_folder.c_str()); failed(made)) return made;
        return trpc_blocking_FT_putFile(files, local_path, below(type_folder, resource_name).c_str(), nullptr);
    });
}

TessaryResult trpc_blocking_JOBM_removeJobResources(TessarySessionHandle *session, const char *JobID, const char *resource_type,
                                                    const char *resource_name, boolean match_substring, TessaryNBTicket *)
{
    if (!JobID || !is_name(resource_type)) return TESSARY_RESULT_BAD_PARAM;
    return in_job_folder(session, JobID, [&](TessarySessionHandle *files, const char *job_folder) {
        const std::string type_folder = below(job_folder, resource_type);
        Names names;
        TessaryResult result = list(files, type_folder, Entries::files, names);
        for (const std::string &name : names) {
            if (!matches(name, resource_name, match_substring)) continue;
            const TessaryResult deleted = delete_file(files, type_folder, name);
            if (is_out_of_reach(deleted)) return deleted;
            result = first_failure(result, deleted);
        }
        return result;
    });
}

TessaryResult trpc_blocking_JOBM_removeJobResourceType(TessarySessionHandle *session, const char *JobID,
                                                       const char *resource_type, TessaryNBTicket *)
{
    if (!JobID || !is_name(resource_type)) return TESSARY_RESULT_BAD_PARAM;
    return in_job_folder(session, JobID, [&](TessarySessionHandle *files, const char *job_folder) {
        const std::string type_folder = below(job_folder, resource_type);
        boolean is_there = true; // stays if the server leaves its answer out: then the removal has to tell
        const TessaryResult asked = trpc_blocking_FT_fileExists(files, type_folder.c_str(), &is_there, nullptr);
        return failed(asked) || !is_there ? asked : trpc_blocking_FT_rmrfdir(files, type_folder.c_str(), nullptr);
    });
}
