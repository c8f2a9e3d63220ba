// The server's font store: lists, installation and deletion by server call, backup and restore.
#include <zorp10/misc.h>

#include "font_stage.h"

using namespace testing;
using printserver::Answer;
using Store = printserver::Fonts::Store;

namespace {

// Runs the client's font calls against the print server of the stage and compares the store, the
// request log and the folders on both sides afterwards. A backup or restore with device 0 works on
// a path of the server, and one with another device carries FONT1.DAT between the local folder and
// a staging folder named after the session. Most restores here start from make_archive, which
// backs up one store and then puts a different one in its place, so that a restore which does
// nothing is noticed. Failures are made by bending the server's answer to a named request, and
// left_behind tells whether the calls tidied up.
constexpr auto postscript = TESSARY_FONT_FORMAT_PS;
constexpr auto pscript = TESSARY_SERVER_PDL_PSCRIPT;
const Store saved{{.name = "Large", .bytes = sample(300'000)}};
const Store changed{{.name = "Other"}};

using FontStore = FontTest;

// Each as "name file cmap".
std::vector<std::string> listed(FontSession &session, int32 device, int32 formats = 0, int32 languages = 0)
{
    // Callers join formats with |, which gives a plain number, so the masks come in as int32 and
    // are cast here.
    const auto format_mask = static_cast<TessaryFontFormatType>(formats);
    const auto pdl_mask = static_cast<TessaryServerPdlType>(languages);
    TessaryFontType **plain = nullptr, **fonts = nullptr;
    char **cmaps = nullptr;
    int32 plain_count = 0, count = 0;
    EXPECT_EQ(FONT_getFontList(session, device, format_mask, pdl_mask, &plain, &plain_count, nullptr), 0);
    EXPECT_EQ(FONT_getFontListEx(session, device, format_mask, pdl_mask, &cmaps, &fonts, &count, nullptr), 0);
    EXPECT_EQ(plain_count, count);
    std::vector<std::string> found;
    // EXPECT_EQ doesn't end the function, so the smaller count bounds the loop when the two lists
    // differ in length. The name comes from one list and the file from the other, which shows a
    // difference in their order too.
    for (int32 i = 0; i < std::min(count, plain_count); ++i)
        found.push_back(std::string(plain[i]->name) + " " + fonts[i]->filename + " " + cmaps[i]);
    FONT_freeFontList(nullptr, plain, plain_count, nullptr);
    FONT_freeFontList(nullptr, fonts, count, nullptr);
    freeStringList(cmaps, count);
    return found;
}

// The local folder gets an archive of the store, and the server the changed one.
void make_archive(FontSession &session, const Store &store = saved)
{
    // The order matters: the archive must be written before the store is swapped, and the log is
    // emptied last so that at(0) finds the caller's own first request. An ASSERT that fails here
    // leaves this function, not the test that called it.
    session.stage.server.fonts.set(store);
    ASSERT_EQ(FONT_backup(session, 1, session.stage.local.path().c_str(), nullptr), 0);
    session.stage.server.fonts.set(changed);
    session.stage.server.forget();
}

// The session's id is part of the path, so a test can foretell the folder, or make it before the
// call does.
std::string staging_folder(TessarySessionHandle *session)
{
    return "/harddisk0/tmp/TRPCFONTARCH/" + std::to_string(session->session_id);
}

TEST(FontStoreOverAnyConnection, ARestoreBringsBackADeletedFont)
{
    for (const ConnectionOptions &options :
         {ConnectionOptions{}, {.encrypted = true, .copied_inputs = true}, {.dedicated_thread = true}}) {
        Stage stage(options);
        FontSession session(stage);
        // The backslash belongs to the local file name, yet the store lists the font as Menu.pfb:
        // what stands before the backslash is dropped.
        const std::string file = session.local_file("old\\Menu.pfb", sample(5000));
        ASSERT_EQ(FONT_download(session, 1, file.c_str(), postscript, pscript, nullptr), 0);
        const Store installed = stage.server.fonts.store();
        EXPECT_EQ(installed.at(0).bytes, sample(5000));
        // The mask holds two formats and the font has one of them, which is enough. The three
        // lists that follow are empty because of another device, another format and another
        // language.
        EXPECT_THAT(listed(session, 1, postscript | TESSARY_FONT_FORMAT_TTF, pscript), ElementsAre("Menu Menu.pfb Menu-H"));
        EXPECT_THAT(listed(session, 0), IsEmpty());
        EXPECT_THAT(listed(session, 1, TESSARY_FONT_FORMAT_TTF), IsEmpty());
        EXPECT_THAT(listed(session, 1, 0, TESSARY_SERVER_PDL_PCL5), IsEmpty());

        ASSERT_EQ(FONT_backup(session, 1, stage.local.path().c_str(), nullptr), 0);
        EXPECT_EQ(FONT_delete(session, 1, "Menu", postscript, pscript, nullptr), 0);
        // The second deletion finds nothing, which proves that the first one worked and that the
        // restore has something to bring back.
        EXPECT_EQ(FONT_delete(session, 1, "Menu", postscript, pscript, nullptr), TESSARY_RESULT_ITEM_NOT_FOUND);
        ASSERT_EQ(FONT_restore(session, 1, (stage.local / "").c_str(), nullptr), 0);
        EXPECT_EQ(stage.server.fonts.store(), installed);
        EXPECT_EQ(session.left_behind(), "");
    }
}

TEST_F(FontStore, AnArchiveOnTheServerNeedsNoTransferAndGetsNoSeparator)
{
    server.fonts.set(saved);
    // The path is a mere prefix: FONT1.DAT is appended as it stands, so /harddisk0/monday becomes
    // /harddisk0/mondayFONT1.DAT.
    EXPECT_EQ(FONT_backup(session, 0, "/harddisk0/monday", nullptr), 0);
    EXPECT_TRUE(exists(server.files.place("/harddisk0/mondayFONT1.DAT")));
    server.fonts.set(changed);
    internal::CaptureStderr();
    EXPECT_EQ(FONT_restore(session, 0, "/harddisk0/monday", nullptr), 0);
    EXPECT_EQ(internal::GetCapturedStderr(), "trpc_blocking_FT_restore: put font font file: /harddisk0/mondayFONT1.DAT\n");
    EXPECT_EQ(server.fonts.store(), saved);
    EXPECT_EQ(FONT_restore(session, 0, "", nullptr), TESSARY_RESULT_FILE_NOT_FOUND);
    // No session for file transfer was opened by any of the calls above, as the log begins with
    // the fixture's session.
    EXPECT_THAT(server.log("FT_openSession"), IsEmpty());
}

TEST_F(FontStore, OnlyABackupRemovesAStagingFolderThatWasThere)
{
    make_archive(session);
    const std::string staged = staging_folder(session) + "/FONT1.DAT";
    // create_directory makes a single level. The parent is there since the backup in make_archive,
    // and left_behind doesn't count the parent itself.
    create_directory(server.files.place(staging_folder(session)));
    // The restore uses the folder but didn't make it, so its uploaded archive stays. The backup
    // below works in the same folder and removes it with all it holds.
    EXPECT_EQ(FONT_restore(session, 5, local.path().c_str(), nullptr), 0);
    EXPECT_TRUE(exists(server.files.place(staged)));
    EXPECT_EQ(FONT_backup(session, 5, local.path().c_str(), nullptr), 0);
    EXPECT_EQ(session.left_behind(), "");
    for (const char *request : {"FONT_restore", "FONT_backup"}) {
        // The server is told the staged path, not the local one, and gets the device number
        // unchanged.
        EXPECT_EQ(server.log(request).at(0).arguments.at(0).text, staged);
        EXPECT_EQ(server.log(request).at(0).arguments.at(1).number, 5);
    }
}

TEST_F(FontStore, OnlyARestoreRemovesAStagingFolderThatItCouldNotMake)
{
    server.bend("FT_mkdir", {.answer = Answer::result(TESSARY_RESULT_DISK_FULL)});
    EXPECT_EQ(FONT_backup(session, 1, local.path().c_str(), nullptr), TESSARY_RESULT_DISK_FULL);
    // A backup whose mkdir is refused sends no removal, so the single one counted below is the
    // restore's.
    EXPECT_THAT(server.log("FT_rmrfdir"), IsEmpty());
    EXPECT_EQ(FONT_restore(session, 1, local.path().c_str(), nullptr), TESSARY_RESULT_DISK_FULL);
    EXPECT_THAT(server.log("FT_rmrfdir"), SizeIs(1));
}

TEST_F(FontStore, AStagingFolderOfWhichNothingIsKnownIsLeftAlone)
{
    create_directories(server.files.place(staging_folder(session)));
    // A result of 0 without the value that tells whether the folder exists. The call can't know
    // whose folder it is, so it fails and must not delete it.
    server.bend("FT_fileExists", {.answer = Answer::result(0)});
    EXPECT_EQ(FONT_restore(session, 1, local.path().c_str(), nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
    EXPECT_TRUE(exists(server.files.place(staging_folder(session))));
}

TEST_F(FontStore, ABackupCanDoWithoutItsLengthButNotWithoutAPiece)
{
    server.fonts.set(saved);
    // The answer lacks the length, and the backup still succeeds.
    server.bend("FT_getFileLength64", {.answer = Answer::result(0)});
    EXPECT_EQ(FONT_backup(session, 1, local.path().c_str(), nullptr), TESSARY_RESULT_OK);
    // The first read is let through and the second one comes without data. The store has 300'000
    // bytes so that one read isn't enough.
    server.bend("FT_read64", {.answer = Answer::result(0), .after = 1});
    EXPECT_EQ(FONT_backup(session, 1, local.path().c_str(), nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
    // Reads must work again, or the error below could come from them instead of from the length.
    server.straighten("FT_read64");
    server.bend("FT_getFileLength64", {.answer = Answer::with(printserver::to_values(0, int64{400'000}))}); // more than will come
    EXPECT_EQ(FONT_backup(session, 1, local.path().c_str(), nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
}

TEST_F(FontStore, AFileThatTheServerMayStillReadStays)
{
    make_archive(session);
    const std::string file = session.local_file("Menu.pfb", "font");
    // Both requests time out once, so the second restore gets through.
    for (const char *request : {"FONT_restore", "FONT_download"})
        server.bend(request, {.answer = Answer::result(TESSARY_RESULT_TIMEOUT), .times = 1});
    EXPECT_EQ(FONT_restore(session, 1, local.path().c_str(), nullptr), TESSARY_RESULT_TIMEOUT);
    // After a timeout the server may still be at work on the file, so the path it was given must
    // remain. The next restore of the same session succeeds although this folder is there.
    EXPECT_TRUE(exists(server.files.place(server.log("FONT_restore").at(0).arguments.at(0).text)));
    EXPECT_EQ(FONT_restore(session, 1, local.path().c_str(), nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(server.fonts.store(), saved);

    EXPECT_EQ(FONT_download(session, 0, file.c_str(), postscript, pscript, nullptr), TESSARY_RESULT_TIMEOUT);
    EXPECT_TRUE(exists(server.files.place(server.log("FONT_download").at(0).arguments.at(2).text)));
}

TEST_F(FontStore, BadPathsChangeNothing)
{
    EXPECT_EQ(FONT_download(session, 0, nullptr, postscript, pscript, nullptr), TESSARY_RESULT_BAD_PARAM);
    for (const auto operation : {FONT_backup, FONT_restore}) {
        EXPECT_EQ(operation(session, 0, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
        EXPECT_EQ(operation(session, 1, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
        EXPECT_EQ(operation(session, 1, "", nullptr), TESSARY_RESULT_BAD_PARAM);
    }
    // Bad parameters are refused before a session for file transfer is opened.
    EXPECT_THAT(server.log("FT_openSession"), IsEmpty());

    const std::string missing = local / "missing";
    EXPECT_EQ(FONT_download(session, 0, missing.c_str(), postscript, pscript, nullptr), TESSARY_RESULT_FILE_NOT_FOUND);
    // The same missing path gives two results: nothing to read for a restore, and no place to
    // write for a backup.
    EXPECT_EQ(FONT_restore(session, 1, missing.c_str(), nullptr), TESSARY_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(FONT_backup(session, 1, missing.c_str(), nullptr), TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH);
    EXPECT_THAT(server.log("FONT_download"), IsEmpty());
    EXPECT_THAT(server.log("FONT_restore"), IsEmpty());
    EXPECT_EQ(session.left_behind(), "");
}

TEST_F(FontStore, NothingIsUploadedToATemporaryDirectoryWithoutAName)
{
    // The server reports success but names no directory, so there is no place to upload to.
    server.bend("FT_mktmpdir", {.answer = Answer::result(0)});
    const std::string file = session.local_file("Menu.pfb", "font");
    EXPECT_EQ(FONT_download(session, 0, file.c_str(), postscript, pscript, nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
    EXPECT_THAT(server.log("FT_write64"), IsEmpty());
    EXPECT_EQ(session.left_behind(), "");
}

TEST_F(FontStore, ProgressRisesThroughBothSteps)
{
    server.fonts.set(saved);
    // The border is the progress at which the first step hands over to the second. A backup spends
    // up to 9 on the server's work and the rest on the transfer, a restore up to 89 on the upload.
    for (const auto &[operation, border, end] : {std::tuple{&FONT_backup, 9.F, 98.F}, {FONT_restore, 89.F, 98.9F}}) {
        // bind_front stores copies of its arguments, so it gets the handle's pointer and not the
        // session object. The ticket is the one argument left open.
        const auto start = std::bind_front(operation, session.operator TessarySessionHandle *(), 1, local.path().c_str());
        const std::vector<float32> percents = session.progress_of("FT_openSession", start);
        EXPECT_TRUE(std::ranges::is_sorted(percents));
        EXPECT_THAT(percents, IsSupersetOf({FloatEq(border), FloatEq(end)}));
        EXPECT_THAT(percents, Each(Le(end + 0.001F)));
    }
}

TEST_F(FontStore, NoStepBeginsAfterACancel)
{
    for (const auto &[operation, request] : {std::pair<decltype(&FONT_backup), const char *>{FONT_restore, "FT_mkdir"},
                                             {FONT_restore, "FT_checkError"},
                                             {FONT_backup, "FT_mkdir"},
                                             {FONT_backup, "FONT_backup"}}) {
        SCOPED_TRACE(request);
        // Every round needs its own archive and the changed store, as the checks below compare
        // with both.
        make_archive(session);
        const std::string archive = contents(local / "FONT1.DAT");
        const auto start = std::bind_front(operation, session.operator TessarySessionHandle *(), 1, local.path().c_str());
        internal::CaptureStderr();
        EXPECT_EQ(session.cancel_during(request, start), TESSARY_RESULT_CANCELED);
        // A cancel during FT_mkdir falls between the steps and prints nothing. During the other
        // requests a step is running, and it reports the cancel on stderr.
        const bool within_a_step = request != std::string("FT_mkdir");
        EXPECT_THAT(internal::GetCapturedStderr(), MatchesRegex(within_a_step ? "(cancel nbticket\n)+" : "^$"));
        EXPECT_EQ(server.fonts.store(), changed);
        // EXPECT_TRUE keeps a failure from printing two archives of a large font.
        EXPECT_TRUE(contents(local / "FONT1.DAT") == archive);
        EXPECT_EQ(session.left_behind(), "");
    }
}

TEST(FontStoreUnderFaults, ARefusedStepIsTheResultAndLeavesNothingBehind)
{
    sweep(refusals, {}, [](Round &round) {
        FontSession session(round);
        const std::string file = session.local_file("Menu.pfb", "font");
        const TessaryResult result = round.disturb([&] {
            TessaryResult last = FONT_download(session, 0, file.c_str(), postscript, pscript, nullptr);
            if (last == 0) last = FONT_backup(session, 1, round.local.path().c_str(), nullptr);
            // Without this swap the font would be there even if the restore did nothing.
            if (last == 0) round.server.fonts.set(changed);
            return last == 0 ? FONT_restore(session, 1, round.local.path().c_str(), nullptr) : last;
        });
        // A refused removal or close doesn't spoil the result, but it does leave things behind, so
        // the check for leftovers is skipped then.
        const bool was_tidying = round.failed == "FT_rmrfdir" || round.failed == "FT_closeSession";
        // These refusals change neither the result nor the tidiness. For a refused FT_mkdir, by
        // contrast, the result must be the refusal itself.
        const bool is_harmless = round.failed.empty() || round.failed == "FT_fileExists" || round.failed == "FT_delete";
        EXPECT_EQ(result, was_tidying || is_harmless ? 0 : round.refusal);
        if (result == 0) {
            EXPECT_EQ(round.server.fonts.store().at(0).name, "Menu");
        }
        if (!was_tidying) {
            EXPECT_EQ(session.left_behind(), "");
        }
    });
}

TEST(FontStoreUnderFaults, AResultOfZeroMeansTheWholeWork)
{
    const std::function<TessaryResult(FontSession &, const char *, const char *, TessaryNBTicket *)> workflows[] = {
        [](auto &session, auto, auto file, auto ticket) { return FONT_download(session, 0, file, postscript, pscript, ticket); },
        [](auto &session, auto folder, auto, auto ticket) { return FONT_backup(session, 1, folder, ticket); },
        [](auto &session, auto folder, auto, auto ticket) { return FONT_restore(session, 1, folder, ticket); }};
    for (const auto &workflow : workflows)
        sweep(all_faults, {.automatic = true}, [&](Round &round) {
            FontSession session(round);
            make_archive(session, {{.name = "Small", .bytes = "small"}});
            const std::string file = session.local_file("Menu.pfb", "font");
            const TessaryResult result = round.run(
                [&](TessaryNBTicket *ticket) { return workflow(session, round.local.path().c_str(), file.c_str(), ticket); });

            // Before the workflow the archive holds Small and the store holds Other. A download
            // adds Menu, a backup writes Other into the archive and a restore brings Small back,
            // so each workflow shows in this text.
            std::string state = contents(round.local / "FONT1.DAT");
            for (const auto &font : round.server.fonts.store()) state += "\n" + font.name + ": " + font.bytes;
            round.expect_whole_work(result, state);
            // A connection cut at the mkdir must be overcome entirely: the call succeeds and its
            // staging folder is gone.
            if (round.failed == "FT_mkdir" && round.is_among(cuts)) {
                EXPECT_EQ(result, 0);
                EXPECT_EQ(session.left_behind(), "");
            }
        });
}

} // namespace
