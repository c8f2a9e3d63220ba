// The operations that restore a job, and a container with its children.
#include <unordered_map>

#include "api/archive/child_list.h"
#include "api/archive/container.h"
#include "api/archive/own_files.h"
#include "api/archive/progress.h"
#include "api/shared/outcome.h"
#include "api/shared/paths.h"
#include "api/shared/texts.h"
#include "api/shared/two_waits.h"

using namespace zorp10;
using namespace zorp10::archive;

namespace {

// A job is there also when nothing is known of one of its restore's last writes.
bool is_back(TessaryResult restored, const char *new_id)
{
    return !is_blank(new_id) && (!failed(restored) || is_unknown(restored));
}

// A job that is restored alone belongs to no container.
TessaryResult finish_single(TessarySessionHandle *session, TessaryResult restored, const char *new_id, bool was_child)
{
    return first_failure(with_output(restored, !was_child || !is_blank(new_id)), set_free(session, new_id));
}

// The children come first, so that there is never a container without them.
class ContainerRestore {
public:
    // Starts the restore of one job, from what it is given: the ID that the job had, or a path.
    using Start = std::function<TessaryResult(const char *source, bool is_child, char **new_id, TessaryNBTicket *)>;

    ContainerRestore(TessarySessionHandle *session, const ContainerContents &contents, TessaryNBTicket *ticket, Start start)
        : session_(session), contents_(contents), progress_(ticket, contents), start_(std::move(start))
    {
    }

    // With fewer sources than children, those that have one are restored, and the next one isn't found.
    TessaryResult run(const std::vector<std::string> &child_sources, const char *container_source, char **container)
    {
        TessaryResult result = restore_children(child_sources);
        if (!failed(result)) result = restore(container_source, false, container);
        if (is_back(result, *container)) return first_failure(result, rebuild(session_, contents_, *container, children_));
        set_children_free();
        return result;
    }

private:
    TessaryResult restore_children(const std::vector<std::string> &sources)
    {
        for (const std::string &source : sources) {
            Text child;
            const TessaryResult result = restore(source.c_str(), true, child.out());
            if (is_back(result, child.get())) children_.push_back(child.get());
            if (failed(result)) return result;
        }
        return children_.size() == contents_.children.size() ? TESSARY_RESULT_OK : TESSARY_RESULT_ITEM_NOT_FOUND;
    }

    // A silent server is waited for twice and told of all. After any other failure to answer, each child would take as long.
    void set_children_free()
    {
        TessaryServerHandle *const server = session_->server_handle;
        TwoWaits waits(server);
        for (const std::string &child : children_) {
            const TessaryResult freed = waits.note(set_free(session_, child.c_str()));
            if (is_out_of_reach(freed) && !keeps_silent(server)) break;
        }
    }

    TessaryResult restore(const char *source, bool is_child, char **new_id)
    {
        const TessaryResult result =
            progress_.next_job([&](TessaryNBTicket *inner) { return start_(source, is_child, new_id, inner); });
        return with_output(result, !is_blank(*new_id));
    }

    TessarySessionHandle *const session_;
    const ContainerContents &contents_;
    ContainerProgress progress_;
    const Start start_;
    Ids children_; // those that are back
};

// In the container's order, up to the first child that the list lacks.
std::vector<std::string> paths_of(const ContainerContents &contents, const ChildList &list, const std::string &directory)
{
    std::unordered_map<std::string_view, const ChildLine *> lines;
    for (const ChildLine &line : list) lines.try_emplace(line.job_id, &line);
    std::vector<std::string> paths;
    for (const std::string &child : contents.children) {
        if (!lines.contains(child)) break;
        paths.push_back(directory + lines[child]->directory);
    }
    return paths;
}

// Before anything is sent. That a directory is missing shows in its turn.
bool has_only_own_files(const std::string &directory)
{
    return job_files_in(with_slash(directory)).result != TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH;
}

bool is_sound_child(const std::string &directory)
{
    return PinnedEntry(directory).as_directory() != TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH && has_only_own_files(directory);
}

TessaryResult restore_container_from(TessarySessionHandle *session, const char *path, const ContainerContents &contents,
                                     char **job_id, TessaryNBTicket *ticket)
{
    const std::string directory = with_slash(path);
    const auto list = read_child_list(directory);
    if (!list) return TESSARY_RESULT_FILE_NOT_FOUND;
    if (list->size() != contents.children.size()) return TESSARY_RESULT_GENERAL_FAILURE;
    const std::vector<std::string> children = paths_of(contents, *list, directory);
    if (!std::ranges::all_of(children, is_sound_child)) return TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH;

    // Only the caller's own path may be a link. These two last as long as the restore that uses them.
    std::optional<PinnedEntry> child;
    std::string source;
    const auto start = [&](const char *from, bool is_child, char **new_id, TessaryNBTicket *inner) {
        if (is_child && failed(child.emplace(from).as_directory())) return child->as_directory();
        source = is_child ? child->path() : from;
        return JOBM_unarchiveFromPath2_s(session, true, source.c_str(), new_id, false, inner);
    };
    return ContainerRestore(session, contents, ticket, start).run(children, path, job_id);
}

} // namespace

TessaryResult trpc_blocking_JOBM_unarchiveJob(TessarySessionHandle *session, const char *job_id, char **new_job_id,
                                              TessaryNBTicket *nbticket)
{
    clear(new_job_id);
    if (!new_job_id) return TESSARY_RESULT_BAD_PARAM;
    ContainerContents contents;
    if (const TessaryResult read = read_children(session, job_id, contents); failed(read)) return read;
    if (const TessaryResult read = read_type(session, job_id, contents); failed(read)) return read;
    if (contents.children.empty()) {
        const TessaryResult result = trpc_blocking_JOBM_unarchiveJob_s(session, job_id, new_job_id, nbticket);
        return finish_single(session, result, *new_job_id, contents.is_child);
    }
    ContainerRestore restore(session, contents, nbticket, [&](const char *old_id, bool, char **new_id, TessaryNBTicket *inner) {
        return JOBM_unarchiveJob_s(session, old_id, new_id, inner);
    });
    return restore.run(contents.children, job_id, new_job_id);
}

TessaryResult trpc_blocking_JOBM_unarchiveFromPath(TessarySessionHandle *session, boolean unarchive_from_client, const char *path,
                                                   char **job_id, TessaryNBTicket *nbticket)
{
    return trpc_blocking_JOBM_unarchiveFromPath2(session, unarchive_from_client, path, job_id, false, nbticket);
}

TessaryResult trpc_blocking_JOBM_unarchiveFromPath2(TessarySessionHandle *session, boolean unarchive_from_client,
                                                    const char *path, char **job_id, boolean, TessaryNBTicket *nbticket)
{
    clear(job_id);
    if (!job_id || is_blank(path)) return TESSARY_RESULT_BAD_PARAM;
    ContainerContents contents; // what lies on the server can't be looked into
    if (unarchive_from_client) {
        if (!has_only_own_files(path)) return TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH;
        AttributeList attributes;
        if (const TessaryResult read = JOBM_getLocalArchiveAttributes2(path, false, attributes.out()); failed(read)) return read;
        contents = contents_in(attributes.get());
        if (!contents.children.empty()) return restore_container_from(session, path, contents, job_id, nbticket);
    }
    const TessaryResult result = trpc_blocking_JOBM_unarchiveFromPath_s(session, unarchive_from_client, path, job_id, nbticket);
    return finish_single(session, result, *job_id, contents.is_child);
}

TessaryResult trpc_blocking_JOBM_unarchiveFromClientWithAction(TessarySessionHandle *session, const char *path,
                                                               TessaryJobAction action, char **job_id, TessaryNBTicket *nbticket)
{
    return trpc_blocking_JOBM_unarchiveFromClientWithAction2(session, path, false, action, job_id, nbticket);
}

TessaryResult trpc_blocking_JOBM_unarchiveFromClientWithAction2(TessarySessionHandle *session, const char *path,
                                                                boolean utf8_path, TessaryJobAction action, char **job_id,
                                                                TessaryNBTicket *nbticket)
{
    clear(job_id);
    forbid_repetition();
    Text job;
    const TessaryResult ended = run_step(nbticket, {.window = whole_progress}, [&](TessaryNBTicket *inner) {
        return JOBM_unarchiveFromPath2(session, true, path, job.out(), utf8_path, inner);
    });
    if (!is_back(ended, job.get())) return with_output(ended, false);
    const TessaryResult result = failed(ended) ? ended : JOBM_performActionForSingleJob(session, action, job.get(), nullptr);
    job.hand_to(job_id);
    return result;
}
