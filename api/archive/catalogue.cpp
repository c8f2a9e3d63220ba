// Which jobs lie archived in a local folder. No server is asked.
#include "api/archive/attribute_file.h"
#include "api/archive/directory.h"
#include "api/shared/local_files.h"
#include "api/shared/paths.h"
#include "api/shared/results.h"
#include "api/shared/texts.h"

using namespace zorp10;
using namespace zorp10::archive;

namespace {

// Empty: the directory is no archive.
std::string title_in(const std::string &directory)
{
    constexpr std::size_t longest = 1023;
    const std::string start = read_file(directory + description_file, longest).value_or("");
    return start.substr(0, std::strcspn(start.c_str(), "\r\n"));
}

class Catalogue {
public:
    TessaryResult read(const char *path)
    {
        if (is_blank(path)) return TESSARY_RESULT_BAD_PARAM;
        const std::string folder = with_slash(path);
        const auto listing = list_directory(folder);
        if (!listing) return TESSARY_RESULT_FILE_NOT_FOUND;
        for (const DirectoryEntry &entry : listing->entries) {
            if (entry.kind != DirectoryEntry::Kind::directory) continue;
            const std::string directory = folder + entry.name + '/';
            const std::string title = title_in(directory);
            if (!title.empty()) archives_.push_back({new_text(title), entry.changed, new_text(directory)});
        }
        return TESSARY_RESULT_OK;
    }

    std::size_t size() const { return archives_.size(); }
    const char *path(std::size_t index) const { return archives_[index].path.get(); }

    void hand_to(char ***titles_place, uint64 **times_place, char ***paths_place, int32 *count_place)
    {
        if (archives_.empty()) return;
        auto titles = OwnedArray<char *>::of(archives_, &Archive::title);
        auto times = OwnedArray<uint64>::of(archives_, &Archive::time);
        auto paths = OwnedArray<char *>::of(archives_, &Archive::path);
        titles.hand_to(titles_place, count_place);
        times.hand_to(times_place);
        paths.hand_to(paths_place);
    }

private:
    struct Archive {
        Text title;
        uint64 time;
        Text path;
    };
    std::vector<Archive> archives_;
};

} // namespace

TessaryResult trpc_blocking_JOBM_getLocalArchiveList(TessaryServerHandle *server_handle, const char *path, char ***titles,
                                                     uint64 **filetimes, char ***paths, int32 *num_archives,
                                                     TessaryNBTicket *nbticket)
{
    return trpc_blocking_JOBM_getLocalArchiveList2(server_handle, path, false, titles, filetimes, paths, num_archives, nbticket);
}

TessaryResult trpc_blocking_JOBM_getLocalArchiveList2(TessaryServerHandle *, const char *path, boolean, char ***titles,
                                                      uint64 **filetimes, char ***paths, int32 *num_archives, TessaryNBTicket *)
{
    clear(titles, filetimes, paths, num_archives);
    if (!titles || !filetimes || !paths || !num_archives) return TESSARY_RESULT_BAD_PARAM;
    Catalogue catalogue;
    const TessaryResult result = catalogue.read(path);
    catalogue.hand_to(titles, filetimes, paths, num_archives);
    return result;
}

TessaryResult trpc_blocking_JOBM_getLocalArchiveListWithAttrs(const char *path, char ***titles, uint64 **filetimes, char ***paths,
                                                              TessaryAttributes ***attrs, int32 *num_archives,
                                                              TessaryNBTicket *nbticket)
{
    return trpc_blocking_JOBM_getLocalArchiveListWithAttrs2(path, false, titles, filetimes, paths, attrs, num_archives, nbticket);
}

TessaryResult trpc_blocking_JOBM_getLocalArchiveListWithAttrs2(const char *path, boolean utf8_path, char ***titles,
                                                               uint64 **filetimes, char ***paths, TessaryAttributes ***attrs,
                                                               int32 *num_archives, TessaryNBTicket *)
{
    clear(titles, filetimes, paths, attrs, num_archives);
    if (!titles || !filetimes || !paths || !attrs || !num_archives) return TESSARY_RESULT_BAD_PARAM;
    Catalogue catalogue;
    if (const TessaryResult listed = catalogue.read(path); failed(listed)) return listed;
    if (catalogue.size() == 0) return TESSARY_RESULT_ITEM_NOT_FOUND;

    // One damaged archive doesn't hide the others.
    TessaryResult result = TESSARY_RESULT_OK;
    auto lists = OwnedArray<TessaryAttributes *>::of_zeros(catalogue.size());
    for (std::size_t i = 0; i < catalogue.size(); ++i)
        result = first_failure(result, JOBM_getLocalArchiveAttributes2(catalogue.path(i), utf8_path, &lists[i]));
    catalogue.hand_to(titles, filetimes, paths, num_archives);
    lists.hand_to(attrs);
    return result;
}

TessaryResult trpc_blocking_JOBM_getLocalArchiveAttributes(const char *client_path, TessaryAttributes **archived_attrs)
{
    return trpc_blocking_JOBM_getLocalArchiveAttributes2(client_path, false, archived_attrs);
}

TessaryResult trpc_blocking_JOBM_getLocalArchiveAttributes2(const char *client_path, boolean, TessaryAttributes **archived_attrs)
{
    clear(archived_attrs);
    if (!archived_attrs || (client_path && !*client_path)) return TESSARY_RESULT_BAD_PARAM;
    AttributeList attributes = client_path ? read_attribute_file(client_path) : nullptr;
    if (!attributes) return TESSARY_RESULT_ITEM_NOT_FOUND;
    attributes.hand_to(archived_attrs);
    return TESSARY_RESULT_OK;
}
