/*
 * Has a server prepare a job for an archive and keeps its answer in a form that the archiving
 * steps can use. Nothing else here means anything until request has succeeded and, with a ticket,
 * has completed. Then files lists what to fetch, measure fills in the sizes, and description makes
 * the text of the description file.
 */
#include "api/archive/preparation.h"

#include "api/shared/outcome.h"
#include "api/shared/two_waits.h"

namespace zorp10::archive {

TessaryResult Preparation::request(TessarySessionHandle *session, const char *job_id, const ArchiveOrder &order,
                                   TessaryNBTicket *ticket)
{
    std::optional<WholeAnswers> whole;
    if (order.to_client) whole.emplace(); // or a list that wasn't sent would count as an empty one
    return trpc_physical_JOBM_prepareArchiveEx(session, job_id, order.save_thumbnail, order.save_raster, order.to_client,
                                               server_names_.out(), client_names_.out(), &count_, title_.out(), user_.out(),
                                               notes_[0].out(), notes_[1].out(), notes_[2].out(), order.folder.c_str(),
                                               archive_name.out(), order.full, ticket);
}

bool Preparation::has_file_list() const { return server_names_.is_whole() && client_names_.is_whole(); }

std::vector<Preparation::File> Preparation::files() const
{
    std::vector<File> all;
    // The two lists belong together by index. The names aren't copied, so a File mustn't be used
    // after its Preparation is gone.
    for (std::size_t i = 0; i < server_names_.size(); ++i) all.push_back({server_names_[i], client_names_[i]});
    return all;
}

std::string Preparation::description(const char *title) const
{
    std::string lines;
    // A missing text still gets its line, so the later ones keep their places: title "Plan", no
    // user and notes a, b, c give "Plan", an empty line, "a", "b", "c".
    for (const char *const text :
         std::initializer_list<const char *>{title, user_.get(), notes_[0].get(), notes_[1].get(), notes_[2].get()})
        lines.append(text ? text : "").push_back('\n');
    return lines;
}

Measured measure(TessarySessionHandle *transfers, std::vector<Preparation::File> &files,
                 bool (*is_wanted)(const Preparation::File &))
{
    Measured measured;
    TwoWaits waits(transfers->server_handle);
    for (Preparation::File &file : files) {
        // A file that isn't wanted keeps size 0 and adds nothing to the total.
        if (is_wanted && !is_wanted(file)) continue;
        int32 length = 0;
        measured.result = waits.note(FT_getFileLength(transfers, file.on_server, &length, nullptr));
        // A failed or negative length counts as 0, so the total can't shrink.
        file.size = failed(measured.result) ? 0 : std::max(length, 0);
        measured.total += file.size;
    }
    return measured;
}

} // namespace zorp10::archive
