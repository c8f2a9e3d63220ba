// What listing many local archives costs, and what each small file of an archive does.
#include <zorp10/jobm.h>
#include <zorp10/misc.h>

#include "bare_socket.h"
#include "local_files.h"
#include "measure.h"
#include "stage.h"

using namespace bench;

namespace {

// Lists the folder once and releases all that the call allocated. The count is checked so that a
// listing that leaves archives out can't pass for a fast one.
void list(const char *folder, int32 expected)
{
    char **titles = nullptr, **paths = nullptr;
    uint64 *times = nullptr;
    TessaryAttributes **lists = nullptr;
    int32 count = 0;
    expect(JOBM_getLocalArchiveListWithAttrs(folder, &titles, &times, &paths, &lists, &count, nullptr) == 0 && count == expected,
           "listing");
    std::for_each_n(lists, count, freeTessaryAttributes);
    freeStringList(titles, count);
    freeStringList(paths, count);
    tessary_free(times);
    tessary_free(lists);
}

// Writes each decimal digit as the hex code of its ASCII character, which is a 3 followed by the
// digit itself: 42 becomes 3432.
std::string hex_digits(int number)
{
    std::string hex;
    for (const char digit : std::to_string(number)) hex += {'3', digit};
    return hex;
}

void measure_listing()
{
    const printserver::ScratchFolder folder;
    std::string attributes = "200\n";
    // The appended number makes each of the 200 entries differ from the others.
    for (int i = 0; i < 200; ++i) attributes += "0\n6b6579" + hex_digits(i) + "\n76616c7565\n0\n";
    // Kept across the calls of the lambda, so that each one adds only the archives still lacking:
    // after 1,000, a call for 4,000 creates 3,000.
    int32 count = 0;
    report_growth_in_time("listing an archive", 5'000, [&](int wanted) {
        for (; count < wanted; ++count) {
            const std::string archive = folder / ("Ovu" + std::to_string(count));
            std::filesystem::create_directory(archive);
            fill(archive + "/00000000.004", "title\n\n\n\n\n");
            fill(archive + "/deadf33d.010", attributes);
        }
        // The creation above stays outside the measured time, which is the mean of three listings.
        return seconds(3, [&] { list(folder.path().c_str(), count); }) / 3;
    });
}

void measure_small_files()
{
    constexpr int32 count = 500;
    constexpr Goal no_polling = at_most(5); // a few round trips, far below any period of a poll
    Stage stage;
    OpenSession jobs(stage.handle, JOBM_openSession, JOBM_closeSession);
    const std::string job = stage.server.jobs.add();
    std::vector<std::string> names{"deadf33d.010"};
    while (names.size() < count) names.push_back("page." + std::to_string(names.size()));
    for (const std::string &name : names) stage.server.files.write(name, "0\n");
    const auto none = std::nullopt;
    const auto prepared = printserver::to_values(0, none, none, none, none, none, "title", count, names, names);
    // The preparation is answered with the 500 names written above, whatever the added job itself
    // holds.
    stage.server.bend("JOBM_prepareArchiveEx", {.answer = printserver::Answer::with(prepared)});

    char *name = nullptr;
    // Archiving must come first, and runs once: it sets the name under which the restoring finds
    // the archive.
    const double archiving = seconds(1, [&] {
        expect(JOBM_archiveJobEx(jobs, job.c_str(), 0, 0, 1, stage.local.path().c_str(), &name, 0, nullptr) == 0, "archive");
    });
    const double restoring = seconds(
        1, [&] { expect(JOBM_unarchiveFromPath_s(jobs, 1, (stage.local / name).c_str(), nullptr, nullptr) == 0, "restore"); });
    tessary_free(name);
    // Seconds for all files become milliseconds for one: 2 seconds / 500 * 1,000 gives 4, which is
    // within the goal of 5.
    report("archiving a small file among 500, in milliseconds", archiving / count * 1e3, no_polling);
    report("restoring a small file among 500, in milliseconds", restoring / count * 1e3, no_polling);
}

} // namespace

int main()
{
    measure_listing();
    measure_small_files();
    return exit_status;
}
