// The marked headers are the only description of every operation: what the build tool can't make sense of has to stop the
// build where it stands.
#include <filesystem>
#include <fstream>

#include <gtest/gtest.h>

namespace {

namespace fs = std::filesystem;

// GoogleTest makes a new fixture for each test, so each starts with an empty folder and leaves
// none behind.
class Stubgen : public testing::Test {
protected:
    Stubgen() { fs::create_directories(folder_); }
    ~Stubgen() override { fs::remove_all(folder_); }

    // What the tool says of a header with these declarations, which begin at line 2. Empty: it is content.
    std::string run(const std::string &declarations) const
    {
        // The stream is a temporary that closes at the end of this statement, so the tool finds
        // the whole header on disk.
        std::ofstream(folder_ / "probe.h") << "ZORP_VERSION(1, 2) void PROBE_client_api_version(ZORP_TICKET);\n" << declarations;
        // The tool is looked for beside the running test program. This path is absolute, so it
        // still holds after the command has changed folder.
        const fs::path tool = fs::read_symlink("/proc/self/exe").parent_path() / "stubgen";
        // Changing folder first lets the tool be given plain "probe.h", the name its messages are
        // expected to begin with. Its error output goes to "said" and its exit status to "code".
        const std::string command = "cd " + folder_.string() + " && " + tool.string() + " out probe.h 2>said; echo $? >code";
        // The status seen here is that of the closing echo, so a tool that stops with an error
        // still gives 0. Its own status is checked from "code" below.
        EXPECT_EQ(std::system(command.c_str()), 0);
        const std::string said = contents("said");
        // Message and status have to agree: silence goes with 0 and any message with 1. A crash
        // without a word, or a complaint that lets the build go on, fails here.
        EXPECT_EQ(contents("code"), said.empty() ? "0\n" : "1\n");
        return said;
    }

    // A file that is missing reads as an empty text. For "code" that matches neither expected
    // status, so it doesn't pass unnoticed.
    std::string contents(const std::string &file) const
    {
        std::ifstream stream(folder_ / file);
        return {std::istreambuf_iterator(stream), {}};
    }

    // The process number keeps test programs that run at the same time out of each other's folder.
    const fs::path folder_ = fs::path(testing::TempDir()) / ("stubgen_test." + std::to_string(getpid()));
};

TEST_F(Stubgen, StopsAtWhatItDoesNotUnderstand)
{
    const std::string handle = "TessaryServerHandle *handle, ";
    const std::string note = "typedef struct Note { char *text; } Note; ";
    const struct {
        std::string declarations;
        std::string said;
    } cases[] = {
        {"/* A comment\n   of two lines. */\nint32 number;", "4: expected a declaration, found 'int32'"},
        {"extern const char *const words[2];\nextern int32 count", "3: the file ends in the middle of a declaration"},
        {"ZORP_REMOTE TessaryResult PROBE_get(", "2: expected a type, found the end of the file"},
        {"ZORP_REMOTE TessaryResult PROBE_get(\n    " + handle + "Unheard *it, ZORP_TICKET);", "3: 'it': unknown type 'Unheard'"},
        {"ZORP_REMOTE TessaryResult PROBE_get(" + handle + "ZORP_ARRAY(char *, names, count), ZORP_TICKET);",
         "2: 'names': there is no 'count'"},
        {"ZORP_REMOTE TessaryResult PROBE_get(" + handle + "void *state, ZORP_TICKET);", "2: 'state' can't be sent to a server"},
        {"ZORP_REMOTE TessaryResult PROBE_get(" + handle + "int32 *number, ZORP_TICKET);",
         "2: 'number' is an input behind a pointer; has it lost its mark?"},
        {"ZORP_REMOTE TessaryResult PROBE_get(char *name, ZORP_TICKET);", "2: 'PROBE_get' needs a handle that carries the call"},
        {"ZORP_CLIENT TessaryResult PROBE_get(TessaryServerHandle *handle);", "2: 'PROBE_get' needs ZORP_TICKET at its end"},
        {note + "ZORP_COPY void PROBE_copy(Note *place, Note *source);",
         "2: 'PROBE_copy' needs a place for the copy and a record of the same type"},
        {note + "ZORP_PLAIN ZORP_RELEASE void PROBE_free(Note **notes);",
         "2: 'PROBE_free' needs a record, or an array of them with its count"},
        {note + "ZORP_RELEASE TessaryResult PROBE_free(" + handle + "Note *note, ZORP_TICKET);",
         "2: 'note' is released on a ticket, and so needs ZORP_ORIGINAL"},
        {"ZORP_LOCAL void PROBE_set(ZORP_CREDENTIAL ZORP_ARRAY(char, key, size), int32 size);",
         "2: 'key': only a text can be enciphered"},
        {"ZORP_LOCAL void PROBE_get(ZORP_OUT char *name);", "2: 'name': a text buffer needs ZORP_SIZE"},
        {"ZORP_LOCAL void PROBE_get(ZORP_OUT ZORP_ARRAY(int32, all, room), int32 room);",
         "2: 'all': the count of an array that is filled must go both ways"},
        {"ZORP_LOCAL void PROBE_get(ZORP_NEW ZORP_WHOLE char **name);",
         "2: 'name': only a caller's text buffer can be ZORP_WHOLE"},
        {"ZORP_LOCAL void PROBE_set(ZORP_REQUIRED char *name);", "2: 'name': ZORP_REQUIRED means nothing here"},
        {"typedef enum Mode ZORP_INT32_ENUM { ON, OFF } Mode;", "2: expected '=', found ','"},
    };
    // The declarations are printed with a failure, since the line of the check is the same for all
    // cases.
    for (const auto &[declarations, said] : cases) EXPECT_EQ(run(declarations), "probe.h:" + said + "\n") << declarations;
}

// Runs the tool three times in one folder: to create the output, with the same header again, and
// with one more operation.
TEST_F(Stubgen, LeavesFilesAloneThatStayTheSame)
{
    // Has to succeed before going on, because asking for the time of a file that doesn't exist
    // throws.
    ASSERT_EQ(run(""), "");
    const fs::path file = folder_ / "out" / "trpc_client_probe.cpp";
    // Set back by an hour, a rewrite shows even if it comes within the same tick of the file
    // system's clock.
    const fs::file_time_type earlier = fs::last_write_time(file) - std::chrono::hours(1);
    fs::last_write_time(file, earlier);
    run("");
    EXPECT_EQ(fs::last_write_time(file), earlier);
    // The counterpart: with a changed header the time must move, or the check above would also
    // pass for a tool that had stopped writing.
    run("ZORP_LOCAL void PROBE_reset(void);");
    EXPECT_GT(fs::last_write_time(file), earlier);
}

} // namespace
