// Fonts that go to the printer as jobs, or into the server's font folder.
#include <fcntl.h>
#include <unistd.h>

#include "font_stage.h"

using namespace std::string_literals;
using namespace testing;
using printserver::Answer;
using printserver::Value;

namespace {

// Downloads fonts of several kinds and checks where they end up: as print jobs with an exact title
// and text, or as files in the server's font folder. Printer writes a font to its local file,
// calls the client and then takes the finished jobs off the server, so the next check starts
// empty. The helpers at the top build the font files and the PostScript expected from them. Later
// tests cancel, refuse or disturb requests and look for anything left behind.
constexpr auto postscript = TESSARY_FONT_FORMAT_PS;

// The program copies the rest of the job into a file. readstring gives false with the last,
// shorter string, which is written unless it is empty. The line ends after the %% words matter, as
// a PostScript comment runs to the end of its line. The name must come in escaped.
std::string header_program(const std::string &name)
{
    return "/fd (fonts/" + name +
           ") (w) file def \n/buff 128 string def \n{ %%loop \ncurrentfile buff readstring { %%ifelse \nfd exch writestring\n} { "
           "%%else\ndup length 0 gt { %%ifelse\nfd exch writestring\n} { %%else\npop \n} ifelse \nfd closefile \nexit } ifelse } "
           "bind loop ";
}

// Six bytes of header, then the data: 0x80, the type and the length with its lowest byte first. A
// length of 300 gives 2C 01 00 00.
std::string segment(char type, const std::string &data)
{
    std::string bytes{'\x80', type};
    for (int shift = 0; shift < 32; shift += 8) bytes += static_cast<char>(data.size() >> shift);
    return bytes + data;
}

std::string repeated(const std::string &text, int times) { return times > 0 ? text + repeated(text, times - 1) : ""; }

std::string first_line(const std::string &name) { return "%!PS-AdobeFont-1.0: " + name + " 001.000\n"; }
std::string binary_font(const std::string &name) { return segment(1, first_line(name)) + segment(2, "\x01\xAB") + "\x80\x03"; }
std::string type_3_font(const std::string &name) { return "%!\n/FontType 3 def\n/FontName /" + name + " def\n"; }
const std::string large_type_3_font = type_3_font("A") + sample(140'000); // two pieces

// From now on, reading fails for whoever has the file open.
void spoil_descriptors_of(const std::filesystem::path &file)
{
    // A copy of a descriptor that is open for writing only makes the next read fail, while bytes
    // read before stay usable.
    const int unreadable = open("/dev/null", O_WRONLY | O_CLOEXEC);
    // Other threads may close descriptors during the loop; with an error code such an entry
    // compares as false instead of throwing.
    std::error_code closed_meanwhile;
    for (const auto &descriptor : std::filesystem::directory_iterator("/proc/self/fd"))
        if (equivalent(descriptor.path(), file, closed_meanwhile)) dup2(unreadable, std::stoi(descriptor.path().filename()));
    close(unreadable);
}

struct Printer : FontSession {
    using FontSession::FontSession;

    TessaryResult download(const std::string &bytes, TessaryFontFormatType format = postscript, TessaryNBTicket *ticket = nullptr)
    {
        fill(file, bytes);
        return FONT_downloadEx(*this, file.c_str(), format, ticket);
    }
    auto downloading(std::string bytes, TessaryFontFormatType format = postscript)
    {
        // Leaves the ticket to the caller, who must pass one or null, since default arguments are
        // lost in a member pointer. The result holds this object's address and must not outlive
        // it.
        return std::bind_front(&Printer::download, this, std::move(bytes), format);
    }

    // Takes away the submitted jobs, and gives each one's title and data.
    std::vector<std::pair<std::string, std::string>> printed() const
    {
        printserver::Jobs &jobs = stage.server.jobs;
        std::vector<std::pair<std::string, std::string>> all;
        // Jobs in other states or of other users stay on the server, where has_nothing still finds
        // them.
        for (const std::string &id : jobs.ids({{"status", "done printing"}, {"username", "font"}})) {
            all.emplace_back(*jobs.value(id, "title"), stage.server.printing.data(id));
            jobs.remove(id);
        }
        return all;
    }
    bool has_nothing() const
    {
        return stage.server.jobs.ids().empty() && is_empty(stage.server.files.place("/not-scsi0/adobe/fonts"));
    }

    const std::string file = stage.local / "font";
};

struct FontJobs : ServerTest {
    Printer printer{*this};
};

TEST(FontJobsOverAnyConnection, EachKindOfFontTakesItsWay)
{
    for (const ConnectionOptions &options :
         {ConnectionOptions{}, {.encrypted = true, .copied_inputs = true}, {.dedicated_thread = true}}) {
        Stage stage(options);
        Printer printer(stage);
        // Brackets get a backslash within the program's string, while the title keeps the name as
        // it is.
        const std::string name = "Demo(2)%\xE9", in_program = "Demo\\(2\\)%\xE9";
        EXPECT_EQ(printer.download(binary_font(name)), 0);
        EXPECT_THAT(printer.printed(), ElementsAre(Pair(name, header_program(in_program) + first_line(name) + "01AB\n%%EOF")));
        EXPECT_EQ(FONT_deleteEx(printer, name.c_str(), nullptr), 0);
        EXPECT_THAT(printer.printed(), ElementsAre(Pair(name, "%!PS-Adobe-3.0\r\n(fonts/" + in_program + ") deletefile\r\n")));

        EXPECT_EQ(printer.download(type_3_font(name)), 0);
        EXPECT_EQ(stage.server.log("FT_fileExists").at(0).arguments.at(1).text, "/not-scsi0/adobe/fonts//" + name);
        EXPECT_THAT(printer.printed(), IsEmpty());
        EXPECT_EQ(printer.download(type_3_font(name) + "% newer"), 0);
        // The name is taken by now, so the newer font goes to the printer unchanged, and the
        // installed copy keeps its content.
        EXPECT_THAT(printer.printed(), ElementsAre(Pair(printer.file, type_3_font(name) + "% newer")));
        EXPECT_EQ(stage.server.files.read("/not-scsi0/adobe/fonts/" + name), type_3_font(name));

        for (const auto pcl : {TESSARY_FONT_FORMAT_PCL_DISK, TESSARY_FONT_FORMAT_PCL_SOFT, TESSARY_FONT_FORMAT_PCL_INTERNAL}) {
            // PCL formats skip the conversion: the same file that became a program above arrives
            // byte for byte.
            EXPECT_EQ(printer.download(binary_font(name), pcl), 0);
            EXPECT_THAT(printer.printed(), ElementsAre(Pair(printer.file, binary_font(name))));
        }
        EXPECT_EQ(printer.left_behind(), "");
    }
}

TEST_F(FontJobs, TheNameIsReadFromTheFile)
{
    const std::string none = printer.file; // the title of a job with the file as it is
    // A name in the %!PS-AdobeFont line wins even when /FontName comes before it. Key and name
    // must share a line, and a zero byte or an unknown segment type hides what follows. The last
    // case has its name behind 1048576 blanks, which is too far. A font without a usable name is
    // printed as it is.
    const std::pair<std::string, std::string> cases[] = {
        {segment(1, "/FontName /Second def\r%!PS-AdobeFont-1.0:\t First\r"), "First"},
        {segment(1, "%!PS-AdobeFont-1.0\n: Not\n/FontName/Second\n"), "Second"},
        {segment(1, "%!PS-AdobeFont-1.0: \n/FontName /Second def\n"), "Second"},
        {segment(2, "/FontName /Binary def\n"), "Binary"},
        {segment(4, "/FontName /Unknown def\n"), none},
        {segment(1, "/FontName / def\n"), none},
        {segment(1, "/FontName\n/Below def\n"), none},
        {segment(1, "%!PS-AdobeFont-1.0: Unended"), none},
        {segment(1, "%!\n\0/FontName /Hidden def\n"s), none},
        {"%!PS-AdobeFont-1.0: Text\n/FontType 1 def\n/FontName /Text def\n", none},
        {"/FontType 42 def\n/FontName /Wrapped def\n", none},
        {"/FontType\n3 def\n/FontName /Below def\n", none},
        {"/FontType 3 def\n/FontName / def\n", none},
        {"/FontName /Early def\n/FontType 3", none}, // without a line end no blank is skipped
        {std::string(1 << 20, ' ') + type_3_font("Far"), none},
    };
    for (const auto &[bytes, title] : cases) {
        SCOPED_TRACE(bytes.substr(0, 60));
        EXPECT_EQ(printer.download(bytes), 0);
        EXPECT_THAT(printer.printed(), ElementsAre(Key(title)));
    }
    EXPECT_EQ(printer.download("/FontName /Glyphs def\n/FontType\t32 def\n"), 0);
    EXPECT_TRUE(exists(server.files.place("/not-scsi0/adobe/fonts/Glyphs")));
}

TEST_F(FontJobs, SegmentsBecomeText)
{
    const std::string start = segment(1, first_line("A"));
    // Blanks that let a text segment end at this offset of the file. start has 36 bytes and the
    // segment's header 6, so up_to(4093) gives 4051.
    const auto up_to = [&](std::size_t offset) { return std::string(offset - start.size() - 6, ' '); };
    const std::string line = repeated("FE", 32) + "\n";
    // A font needs no end segment, and a lone 0x80 is accepted. In text each carriage return
    // becomes a line feed, so a pair gives two; binary data becomes hex, 32 bytes to a line. A new
    // read starts a new line: data from offset 4095 comes as 1, 4096 and 1 bytes, and 4096 / 32 =
    // 128 full lines.
    const std::pair<std::string, std::string> cases[] = {
        {"", ""},
        {"\x80", ""},
        {"\r\n\x1A", ""},
        {segment(3, "") + "never sent", ""},
        {segment(1, "a\r\nb\r"), "a\n\nb\n"},
        {segment(2, "") + segment(1, "") + segment(2, "\r") + segment(2, "\0"s), "0D\n00\n"},
        {segment(2, std::string(100, '\xFE')), repeated(line, 3) + "FEFEFEFE\n"},
        {segment(1, up_to(4093)) + segment(2, "\xFE"), up_to(4093) + "FE\n"}, // a header across two reads
        {segment(1, up_to(4089)) + segment(2, std::string(4098, '\xFE')), up_to(4089) + "FE\n" + repeated(line, 128) + "FE\n"},
        {segment(1, std::string(70'000, 'x')), std::string(70'000, 'x')},
    };
    for (const auto &[rest, text] : cases) {
        EXPECT_EQ(printer.download(start + rest), 0);
        EXPECT_THAT(printer.printed(), ElementsAre(Pair("A", header_program("A") + first_line("A") + text + "%%EOF")));
    }
}

TEST_F(FontJobs, ADamagedFontIsNotSubmitted)
{
    const std::string next = segment(2, "data");
    // In order: a wrong marker, two unknown types, headers cut after 2 and 5 bytes, data with 3 of
    // 4 bytes, and a length far beyond the file. The first segment is good and gives a name, so
    // nothing but the later check can stop the job.
    for (const std::string &rest : {"\x81" + next.substr(1), segment(0, ""), segment(4, ""), next.substr(0, 2), next.substr(0, 5),
                                    next.substr(0, 9), "\x80\x01\xFF\xFF\xFF\xFF"s}) {
        EXPECT_EQ(printer.download(segment(1, first_line("A")) + rest), TESSARY_RESULT_BAD_PARAM) << PrintToString(rest);
        EXPECT_TRUE(printer.has_nothing());
    }
    EXPECT_EQ(printer.left_behind(), "");
}

TEST_F(FontJobs, AReadErrorIsNotTheEndOfTheFont)
{
    const std::string start = segment(1, first_line("A"));
    // The second read would begin within a header, with one, and within a segment's data.
    for (const std::size_t second_segment_end : {4095, 4096, 5000}) {
        SCOPED_TRACE(second_segment_end);
        // 36 + 6 + 4053 = 4095: a first read of 4096 bytes then ends with one byte of the next
        // header.
        const std::string font = start + segment(2, sample(second_segment_end - start.size() - 6)) + segment(1, "rest");
        server.forget();
        server.bend("DL_checkError", {.hold = true, .after = 1}); // the first is for the header program
        Ticket ticket;
        ASSERT_EQ(printer.download(font, postscript, ticket), 0);
        // The held check stops the download between two reads, and the file is spoiled in that
        // gap.
        ASSERT_TRUE(server.wait_for("DL_checkError", 2));
        spoil_descriptors_of(printer.file);
        server.release("DL_checkError");
        EXPECT_EQ(ticket.result(), TESSARY_RESULT_SYSTEM_ERROR);
        EXPECT_TRUE(printer.has_nothing());
        EXPECT_EQ(printer.left_behind(), "");
    }
}

TEST_F(FontJobs, NamesThatCouldDoMoreAreRefusedBeforeAnythingIsOpened)
{
    using Use = std::function<TessaryResult(const std::string &)>;
    const std::pair<Use, std::size_t> uses[] = {
        {[&](const std::string &name) { return printer.download(binary_font(name)); }, 780},
        {[&](const std::string &name) { return printer.download(type_3_font(name)); }, 999},
        {[&](const std::string &name) { return FONT_deleteEx(printer, name.c_str(), nullptr); }, 986}};
    // With both opens busy the result tells how far a call came: BAD_PARAM before an open, BUSY at
    // one.
    for (const char *open : {"DL_openSession", "FT_openSession"})
        server.bend(open, {.answer = Answer::result(TESSARY_RESULT_BUSY)});
    for (const auto &[use, longest] : uses) {
        for (const std::string &name : {"."s, ".."s, "../boot"s, "a\\"s, "a\x04"s, "a\x7F"s, std::string(longest + 1, 'a')})
            EXPECT_EQ(use(name), TESSARY_RESULT_BAD_PARAM) << name;
        // Each bracket needs a backslash in PostScript, so the limit counts characters before
        // escaping.
        EXPECT_EQ(use(std::string(longest, ')')), TESSARY_RESULT_BUSY);
    }
    for (const char *name : {static_cast<const char *>(nullptr), "", "a\nb"})
        EXPECT_EQ(FONT_deleteEx(printer, name, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_THAT(server.log("DL_cancel"), IsEmpty()); // nothing ends what the server didn't open
    EXPECT_THAT(server.log("FT_closeSession"), IsEmpty());
}

TEST_F(FontJobs, OnlyAPclFontOpensAJobBeforeItsFileIsFound)
{
    EXPECT_EQ(FONT_downloadEx(printer, nullptr, TESSARY_FONT_FORMAT_TTF, nullptr), 0);
    EXPECT_EQ(printer.download(binary_font("A"), TESSARY_FONT_FORMAT_ALL), 0);
    EXPECT_EQ(printer.download(""), TESSARY_RESULT_FILE_NOT_FOUND);
    // PostScript has to come first: the empty log at the start of the second round shows that it
    // opened no job.
    for (const auto format : {postscript, TESSARY_FONT_FORMAT_PCL_SOFT}) {
        EXPECT_THAT(server.log("DL_openSession"), IsEmpty());
        EXPECT_EQ(FONT_downloadEx(printer, nullptr, format, nullptr), TESSARY_RESULT_BAD_PARAM);
        EXPECT_EQ(FONT_downloadEx(printer, (local / "missing").c_str(), format, nullptr), TESSARY_RESULT_FILE_NOT_FOUND);
    }
    EXPECT_THAT(server.log("DL_cancel"), SizeIs(1));
}

TEST_F(FontJobs, ProgressDependsOnTheWay)
{
    const std::string start = segment(1, first_line("A"));
    // Exactly 8192 bytes, two reads of 4096; 50.5 is halfway between 2 and 99.
    const std::string two_reads = start + segment(2, sample(8192 - start.size() - 6));
    EXPECT_THAT(printer.progress_of("DL_openSession", printer.downloading(two_reads)), ElementsAre(1, 2, 50.5, 98, 99));
    EXPECT_THAT(printer.progress_of("FT_openSession", printer.downloading(type_3_font("A"))), ElementsAre(1, 2));
    EXPECT_THAT(printer.progress_of("DL_openSession", printer.downloading("%!")), ElementsAre(1, 2));
    EXPECT_THAT(printer.progress_of("DL_openSession", printer.downloading("%!", TESSARY_FONT_FORMAT_PCL_SOFT)), IsEmpty());
}

TEST_F(FontJobs, ACancelLeavesNoJobAndNoFile)
{
    const std::pair<std::string, const char *> cases[] = {{binary_font("A"), "DL_openSession"},
                                                          {binary_font("A"), "DL_checkError"},
                                                          {"%!", "DL_checkError"},
                                                          {type_3_font("A"), "FT_fileExists"}};
    for (const auto &[bytes, request] : cases) {
        server.forget();
        EXPECT_EQ(printer.cancel_during(request, printer.downloading(bytes)), TESSARY_RESULT_CANCELED) << request;
        EXPECT_TRUE(printer.has_nothing()) << request;
        EXPECT_EQ(printer.left_behind(), "") << request;
    }

    // The name is taken, so a print job would follow the closing of the file session. The cancel
    // has to prevent it.
    server.files.write("/not-scsi0/adobe/fonts/A", "there");
    server.forget();
    EXPECT_EQ(printer.cancel_during("FT_closeSession", printer.downloading(type_3_font("A"))), TESSARY_RESULT_CANCELED);
    EXPECT_THAT(server.log("DL_openSession"), IsEmpty());
}

TEST_F(FontJobs, TheTimeoutBoundsAStepOfManyRequests)
{
    server.bend("DL_query_api_version", {.answer = Answer::version(1, 4)}); // which knows no pushes
    // The answers come at once, so no single request times out; the client repeats the busy write
    // until the two seconds for the whole step are over.
    server.bend("DL_writeBuffer", {.answer = Answer::result(TESSARY_RESULT_BUSY)});
    handle->timeout_seconds = 2;
    EXPECT_EQ(printer.download(binary_font("A")), TESSARY_RESULT_TIMEOUT);
    EXPECT_TRUE(printer.has_nothing());
}

TEST(FontJobsUnderFaults, ACancelDuringAShortOutageLeavesNoPartOfAFont)
{
    Stage stage({.automatic = true});
    Printer printer(stage);
    // The delay stretches the outage, so the cancel takes effect while there is no connection.
    // Removing the piece that was written needs the next one.
    stage.server.bend("hello", {.delay = std::chrono::milliseconds(300)});
    stage.server.bend("FT_write64", {.hold = true, .cut = Bend::Cut::after_reply});
    Ticket ticket;
    ASSERT_EQ(printer.download(large_type_3_font, postscript, ticket), 0);
    ASSERT_TRUE(stage.server.wait_for("FT_write64"));
    NB_cancel(ticket);
    stage.server.release("FT_write64");
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
    EXPECT_TRUE(printer.has_nothing());
}

using Workflow = std::function<TessaryResult(Printer &, TessaryNBTicket *)>;
const Workflow workflows[] = {
    [](Printer &printer, auto ticket) { return printer.download(segment(1, first_line("A")), postscript, ticket); },
    [](Printer &printer, auto ticket) { return printer.download(large_type_3_font, postscript, ticket); },
    [](Printer &printer, auto ticket) { return FONT_deleteEx(printer, "A", ticket); }};

TEST(FontJobsUnderFaults, ARefusedStepIsTheResultAndLeavesNothingBehind)
{
    for (const auto &workflow : workflows)
        sweep(refusals, {}, [&](Round &round) {
            Printer printer(round);
            const TessaryResult result = round.disturb([&] { return workflow(printer, nullptr); });
            // Without a version or a delete the work still gets done, so a job or font has to be
            // there. Any other refusal must be the result.
            const bool is_harmless =
                round.failed.empty() || round.failed == "DL_query_api_version" || round.failed == "FT_delete";
            EXPECT_EQ(result, is_harmless ? 0 : round.refusal);
            // The work may be complete when a session closes, so what remains isn't checked then.
            if (round.failed.ends_with("_closeSession")) return;
            EXPECT_EQ(printer.has_nothing(), !is_harmless);
            EXPECT_EQ(printer.left_behind(), "");
        });
}

TEST(FontJobsUnderFaults, NoJobRunsTwiceAndNoPartOfAFontStays)
{
    for (const auto &workflow : workflows) {
        Stage undisturbed;
        Printer model(undisturbed);
        workflow(model, nullptr);
        // The run without faults gives the jobs to compare with: one each for the first font and
        // the delete, none for the upload.
        const auto whole = model.printed();
        sweep(all_faults, {.automatic = true}, [&](Round &round) {
            Printer printer(round);
            const TessaryResult result = round.run(std::bind_front(workflow, std::ref(printer)));
            EXPECT_LE(round.server.jobs.ids().size(), whole.size());
            const auto uploaded = round.server.files.place("/not-scsi0/adobe/fonts/A");
            if (exists(uploaded) && round.fault != Fault::gone) { // nobody can delete on a server that has gone
                EXPECT_TRUE(contents(uploaded) == large_type_3_font);
            }
            const auto printed = printer.printed();
            // A job with part of its data, or a second copy, matches neither.
            EXPECT_THAT(printed, AnyOf(IsEmpty(), whole));
            round.expect_whole_work(result, std::pair(printed, exists(uploaded)));
            // The caller has to hear of it when the server restarts during a close or the
            // connection breaks right after one.
            if (round.failed.ends_with("_closeSession") && round.is_among(restarts + Faults{Fault::cut_after_work})) {
                EXPECT_EQ(result, TESSARY_RESULT_CONNECTION_FAILED);
            }
        });
    }
}

TEST(FontJobsUnderFaults, AnInstalledType3FontIsNeverTouched)
{
    sweep(all_faults, {.automatic = true}, [](Round &round) {
        Printer printer(round);
        // The content differs from the font's, so overwriting would show, and so would a clean-up
        // that deletes a file which this download didn't create.
        round.server.files.write("/not-scsi0/adobe/fonts/A", "installed");
        const TessaryResult result = round.run(printer.downloading(type_3_font("A")));
        EXPECT_EQ(contents(round.server.files.place("/not-scsi0/adobe/fonts/A")), "installed");
        round.expect_whole_work(result, printer.printed().size());
    });
}

} // namespace
