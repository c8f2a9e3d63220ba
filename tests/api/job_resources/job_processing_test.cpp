// Job analysis, external modules and discarding pages.
#include <zorp10/jobm.h>
#include <zorp10/misc.h>

#include "server_test.h"

namespace {

TEST_F(ServerTest, ProcessingCallsDeliverTheirOutputs)
{
    OpenSession session(handle, JOBM_openSession, JOBM_closeSession);
    EXPECT_EQ(JOBM_cancelAnalysis(session, "job", nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(JOBM_cancelExternalModules(session, "job", nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(JOBM_externalModuleSetup(session, "setup", nullptr), TESSARY_RESULT_OK);

    char *message = nullptr;
    EXPECT_EQ(JOBM_getAnalysisError(session, "job", "en", &message, nullptr), TESSARY_RESULT_OK);
    EXPECT_STREQ(message, "A font is missing.");
    tessary_free(message);

    int32 page = 0;
    char tag[256];
    EXPECT_EQ(JOBM_discardPages(session, 3, &page, tag, "resume", nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(page, 12);
    EXPECT_STREQ(tag, "page-12");

    const uint8 input[] = {0, 127, 255};
    uint8 *output = nullptr;
    int32 size = 0;
    EXPECT_EQ(JOBM_externalModuleSetup2(session, input, 3, &output, &size, nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(std::vector(output, output + size), testing::ElementsAreArray(input));
    tessary_free(output);
}

TEST(Processing, WhatChangesAJobIsNotSentAgainWhenItsReplyIsLost)
{
    char name[] = "imposition";
    char *modules[] = {name};
    const std::function<TessaryResult(TessarySessionHandle *)> calls[] = {
        [](auto *session) { return JOBM_startAnalysis(session, "job", nullptr); },
        [](auto *session) { return JOBM_revertAnalysis(session, "job", 1, nullptr); },
        [](auto *session) { return JOBM_discardPages(session, 3, nullptr, nullptr, "resume", nullptr); },
        [&](auto *session) { return JOBM_startExternalModules(session, "job", modules, 1, nullptr); },
        [&](auto *session) { return JOBM_revertExternalModuleActions(session, "job", modules, 1, nullptr); },
    };
    for (const auto &call : calls)
        sweep({Fault::cut_after_work}, {.automatic = true}, [&](Round &round) {
            OpenSession session(round.handle, JOBM_openSession, JOBM_closeSession);
            const TessaryResult result = round.disturb([&] { return call(session); });
            EXPECT_EQ(result, round.failed.empty() ? TESSARY_RESULT_OK : TESSARY_RESULT_CONNECTION_FAILED);
            EXPECT_EQ(round.server.log(round.requests.at(0).name).size(), 1U);
        });
}

} // namespace
