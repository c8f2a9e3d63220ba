// A font session, and how tests of fonts cancel its calls, follow their progress and look for what they leave behind.
#pragma once

#include <zorp10/font.h>

#include "server_test.h"

// A font session on a server that has the folders for fonts. The server's log begins after the open.
struct FontSession : OpenSession {
    explicit FontSession(Stage &stage) : OpenSession(stage.handle, FONT_openSession, FONT_closeSession), stage(stage)
    {
        stage.server.fonts.set({});
        stage.server.forget();
    }

    std::string local_file(const char *name, std::string_view bytes) const
    {
        fill(stage.local / name, bytes);
        return stage.local / name;
    }

    // Sessions other than this one, temporary directories and staging folders.
    std::string left_behind() const
    {
        std::string left;
        for (const std::string &open : stage.server.sessions().open_ones())
            if (open != "FONT_openSession") left += open + " ";
        for (const auto &entry : std::filesystem::recursive_directory_iterator(stage.server.files.folder())) {
            const std::filesystem::path &path = entry.path();
            if (path.filename().native().starts_with("tmp-") || path.parent_path().filename() == "TRPCFONTARCH") left += path;
        }
        return left;
    }

    // Starts a call, and cancels it while the server works on the request.
    TessaryResult cancel_during(const char *request, const std::function<TessaryResult(TessaryNBTicket *)> &start) const
    {
        Ticket ticket;
        stage.server.bend(request, {.hold = true});
        EXPECT_EQ(start(ticket), 0);
        EXPECT_TRUE(stage.server.wait_for(request));
        NB_cancel(ticket);
        stage.server.release(request);
        return ticket.result();
    }

    // What a call that succeeds reports from its first request on, without repeats, and without its start and its end.
    std::vector<float32> progress_of(const char *first_request,
                                     const std::function<TessaryResult(TessaryNBTicket *)> &start) const
    {
        std::vector<float32> percents;
        std::ranges::unique_copy(reported_progress(stage.server, first_request, start), std::back_inserter(percents));
        std::erase_if(percents, [](float32 percent) { return percent == 0 || percent == 100; });
        return percents;
    }

    Stage &stage;
};

struct FontTest : ServerTest {
    FontSession session{*this};
};
