// A job session, and the usual steps of archiving in it.
#pragma once

#include "stored_jobs.h"

using testing::MatchesRegex;
namespace fs = std::filesystem;

// An operation's result and the text that it has handed out.
struct Made {
    TessaryResult result;
    std::string text;
};
template <class Call>
Made made(Call call)
{
    char *text = nullptr;
    const TessaryResult result = call(&text);
    return {result, taken(text)};
}

// The same for an operation that a round starts on its ticket.
template <class Start>
Made made_in(Round &round, Start start)
{
    return made([&](char **text) { return round.run([&](TessaryNBTicket *ticket) { return start(text, ticket); }); });
}

struct Archiver {
    explicit Archiver(Stage &stage) : Archiver(stage, stage.handle) {}
    Archiver(Stage &stage, TessaryServerHandle *handle)
        : jobs(handle, JOBM_openSession, JOBM_closeSession), folder(stage.local.path())
    {
    }

    Made archive(const std::string &job, bool to_client = true, bool full = true)
    {
        const char *const path = to_client ? folder.c_str() : "/archive";
        return made(
            [&](char **name) { return JOBM_archiveJobEx(jobs, job.c_str(), 1, 1, to_client, path, name, full, nullptr); });
    }
    // The path of a new client archive that leaves the job as it is.
    std::string copy_of(const std::string &job) { return folder + '/' + archive(job, true, false).text + '/'; }

    Made restore(const std::string &job)
    {
        return made([&](char **id) { return JOBM_unarchiveJob(jobs, job.c_str(), id, nullptr); });
    }
    Made restore_from(const std::string &path, bool from_client = true)
    {
        return made([&](char **id) { return JOBM_unarchiveFromPath(jobs, from_client, path.c_str(), id, nullptr); });
    }

    OpenSession jobs;
    std::string folder;
};

// The server's prepare lists these names, each for a file that it has.
inline void list_files_on(printserver::WholeServer &server, const std::vector<std::optional<std::string>> &names,
                          const std::optional<std::string> &title = "t")
{
    server.files.write("/file", "bytes");
    const auto count = static_cast<int32>(names.size());
    const auto none = std::nullopt;
    server.bend("JOBM_prepareArchiveEx",
                {.answer = Answer::with(printserver::to_values(0, "Ovu-theirs", none, none, none, none, title, count, names,
                                                               Texts(names.size(), "/file")))});
}

class ArchiveTest : public ServerTest, public Archiver {
protected:
    ArchiveTest() : Archiver(static_cast<Stage &>(*this)) {}

    void list_files(const std::vector<std::optional<std::string>> &names, const std::optional<std::string> &title = "t")
    {
        list_files_on(server, names, title);
    }
};
