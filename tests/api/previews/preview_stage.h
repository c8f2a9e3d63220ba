// A server with a job of three pages, and what tests of previews ask of it.
#pragma once

#include <zorp10/ft.h>
#include <zorp10/jobm.h>

#include "server_test.h"

using Ending = printserver::Previews::Ending;

struct PreviewJob {
    explicit PreviewJob(Stage &stage) : on(stage) { on.server.previews.add_samples(); }

    void set(const Attributes &changes) { on.server.jobs.merge(id, changes); }
    void refuse(const std::string &call, std::int32_t result) { on.server.bend(call, answering(result)); }

    // The tag, or else the result and what the tag is then.
    std::string generate(const Attributes &settings = {}, int32 size = 400, int32 large = 0)
    {
        char *tag = nullptr;
        const TessaryResult result = JOBM_generatePagePreviews2(session, id.c_str(), size, TESSARY_IMAGE_FORMAT_PNG, large,
                                                                AttributeList(settings), &tag, nullptr);
        return result == 0 ? taken(tag) : std::to_string(result) + ' ' + taken(tag);
    }

    // What a set's images show. Or the result.
    Texts images(const std::string &tag, int32 *rotation = nullptr)
    {
        char **paths = nullptr;
        int32 count = 0;
        const TessaryResult result =
            JOBM_retrievePagePreviews(session, id.c_str(), tag.c_str(), &paths, &count, rotation, nullptr);
        Texts shown = taken(paths, count);
        for (std::string &path : shown) path = path == "NULL" ? "none" : download(path);
        if (result != 0) shown.push_back(std::to_string(result));
        return shown;
    }
    std::string download(const std::string &path)
    {
        OpenSession files{on.handle, FT_openSession, FT_closeSession};
        EXPECT_EQ(FT_getFile(files, path.c_str(), (on.local / "image").c_str(), nullptr), 0) << path;
        return contents(on.local / "image");
    }

    Attributes sets() { return on.server.jobs.attributes(id)["pagePreviews"].nested.value_or(Attributes()); }
    // Of each request, the argument at that place on the wire, where the last one declared comes first.
    std::vector<std::int64_t> arguments(const std::string &call, std::size_t place)
    {
        std::vector<std::int64_t> numbers;
        for (const Received &request : on.server.log(call)) numbers.push_back(request.arguments.at(place).number);
        return numbers;
    }
    std::vector<std::int64_t> actions() { return arguments("JOBM_performAction", 0); }
    std::vector<std::int64_t> size_codes() { return arguments("JOBM_getPreviewFilename2", 6); }

    Stage &on;
    const std::string id =
        on.server.jobs.add({{"num pages", "3"}, {"rotation", "90"}, {"FirstPageX", "612"}, {"FirstPageY", "792"}});
    OpenSession session{on.handle, JOBM_openSession, JOBM_closeSession};
};

struct PreviewStage : Stage, PreviewJob {
    explicit PreviewStage(const ConnectionOptions &options = {}) : Stage(options), PreviewJob(static_cast<Stage &>(*this)) {}
};
struct PreviewTest : testing::Test, PreviewStage {};
