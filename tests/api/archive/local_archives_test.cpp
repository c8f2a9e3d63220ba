// What is done with archives on the local disk alone: their directories, their list, and their attribute files.
#include <sys/stat.h>

#include "api/archive/directory.h"
#include "starve.h"
#include "stored_jobs.h"

namespace {

using testing::ElementsAre;
using testing::MatchesRegex;
namespace fs = std::filesystem;

// Runs the archive calls that need no server against a scratch folder, and judges them by their
// results and by what is left on disk. add() builds an archive by hand, from a title file and
// perhaps an attribute file. read() and list_with_attributes() then go through the C interface,
// take over the arrays and lists it hands out, and turn them into plain values to compare. The
// folder belongs to the fixture, so each test starts with an empty one.
class LocalArchives : public testing::Test {
protected:
    void add(const std::string &name, const std::string &description, const std::string &attributes = "")
    {
        // Makes one level only, so a parent has to be added before its child.
        fs::create_directory(local / name);
        fill(local / name + "/00000000.004", description);
        if (!attributes.empty()) fill(local / name + "/deadf00d.010", attributes);
    }

    // A bar stands for a line feed.
    std::optional<Attributes> read(std::string lines, const char *file = "deadf00d.010")
    {
        std::ranges::replace(lines, '|', '\n');
        fill(local / file, lines);
        AttributeList list;
        const TessaryResult result = JOBM_getLocalArchiveAttributes(local.path().c_str(), list.out());
        // Every read() also checks that the result and the list agree: a list means OK, and no
        // list means that nothing was found.
        EXPECT_EQ(result, list.read() ? TESSARY_RESULT_OK : TESSARY_RESULT_ITEM_NOT_FOUND);
        return list.read();
    }

    // Each archive as "title at path", with a "+" if it has attributes.
    TessaryResult list_with_attributes(const char *path, Texts &all)
    {
        // Left without values on purpose: taken() uses the count after failed calls too, so the
        // call has to set it in any case.
        char **titles, **paths;
        uint64 *times;
        TessaryAttributes **lists;
        int32 count;
        const TessaryResult result = JOBM_getLocalArchiveListWithAttrs(path, &titles, &times, &paths, &lists, &count, nullptr);
        all = taken(titles, count);
        // Titles, paths and lists run in parallel, so sorting has to wait until each title has its
        // own path and mark.
        for (std::size_t i = 0; const std::string &at : taken(paths, count)) {
            all[i] += " at " + at + (lists[i] ? "+" : "");
            freeTessaryAttributes(lists[i++]);
        }
        EXPECT_THAT(taken(times, count), testing::Each(testing::Gt(1'000'000'000U)));
        tessary_free(lists);
        std::ranges::sort(all);
        return result;
    }

    printserver::ScratchFolder local;
};

TEST_F(LocalArchives, ADirectoryGetsANameThatIsFree)
{
    // Five hexadecimal digits of the low 20 bits. The added 0x100000 keeps leading zeros: 0x2a
    // becomes "10002a", and without its first digit "0002a".
    const auto digits = [](int64 time) {
        return (std::stringstream() << std::hex << (0x100000 | (time & 0xFFFFF))).str().substr(1);
    };
    for (int i = 0; i < 1000; ++i) getWackyTime(); // far ahead of the clock, so the next values are known
    const auto make = [&](const Texts &taken_titles, int taken_numbers = 0) {
        // The value that valid_path() will draw first. Names made with it are taken when the call
        // tries them, which drives it from the title to the title with "_" and on to the bare
        // number.
        const int64 next = getWackyTime() + 1;
        for (const std::string &title : taken_titles) fs::create_directory(local / ("Ovu-" + title + '-' + digits(next)));
        for (int i = 1; i <= taken_numbers; ++i) fs::create_directory(local / ("Ovu" + digits(next + i)));
        const std::size_t before = names_in(local.path()).size();
        char name[1024], path[1024];
        // The path goes in as the parent folder with its slash and comes out as the new directory,
        // again with a slash.
        std::strcpy(path, (local / "").c_str());
        valid_path("/", name, path, "K\xE4se");
        EXPECT_EQ(names_in(local.path()).size(), before + 1);
        EXPECT_EQ(path, local / name + '/');
        EXPECT_TRUE(fs::is_directory(path));
        return std::string(name);
    };
    EXPECT_THAT(make({}), testing::StartsWith("Ovu-K\xE4se-"));
    EXPECT_THAT(make({"K\xE4se"}), MatchesRegex("Ovu-K_se-[0-9a-f]{5}"));
    EXPECT_THAT(make({"K\xE4se", "K_se"}), MatchesRegex("Ovu[0-9a-f]{5}"));
    EXPECT_THAT(make({"K\xE4se", "K_se"}, 100), MatchesRegex("Ovu[0-9a-f]{5}"));
}

TEST_F(LocalArchives, ARemovalGoesOneLevelDeep)
{
    add("box", "title");
    add("box/child", "title");
    // The child directory makes this fail, but the files beside it are gone already. A path to a
    // file fails too, while a directory that is missing counts as removed, hence "box/" twice
    // below.
    EXPECT_EQ(nukedir((local / "box/").c_str()), -1);
    EXPECT_THAT(names_in(local / "box"), ElementsAre("child"));
    EXPECT_EQ(nukedir((local / "box/child/00000000.004").c_str()), -1);
    for (const char *const name : {"box/child", "box/", "box/"}) EXPECT_EQ(nukedir((local / name).c_str()), 0);
    EXPECT_THAT(names_in(local.path()), testing::IsEmpty());
}

TEST_F(LocalArchives, ADeletionTakesAWholeTreeAndFollowsNoLink)
{
    const auto delete_tree = [&](const char *name) { return JOBM_deleteClientArchivePath(local.path().c_str(), name, nullptr); };
    fs::create_directories(local / "tree/deep/deeper");
    fs::create_directory(local / "outside");
    fill(local / "outside/kept", "kept");
    // A blank and a star, which a shell would split and expand.
    fill(local / "tree/deep/a b*", "gone");
    fs::create_directory_symlink(local / "outside", local / "tree/link");
    fs::create_directory_symlink(local / "outside", local / "link");

    // A last part of "." or ".." is refused, whatever slashes follow it.
    for (const char *refused : {"outside/.", "tree/../", "outside/.//"})
        EXPECT_EQ(delete_tree(refused), TESSARY_RESULT_SYSTEM_ERROR);
    // "link/" has to remove the link itself, although the slash would lead to its target. A name
    // that does not exist is a success.
    for (const char *name : {"tree", "link/", "never there"}) {
        EXPECT_EQ(delete_tree(name), TESSARY_RESULT_OK);
        EXPECT_FALSE(fs::exists(local / name));
    }
    EXPECT_EQ(contents(local / "outside/kept"), "kept");
}

TEST_F(LocalArchives, WhatHasATitleIsListed)
{
    Texts all;
    char **titles, **paths;
    uint64 *times;
    int32 count;
    // An empty folder is a success here, but ITEM_NOT_FOUND in the call with attributes.
    EXPECT_EQ(JOBM_getLocalArchiveList(nullptr, local.path().c_str(), &titles, &times, &paths, &count, nullptr),
              TESSARY_RESULT_OK);
    EXPECT_THAT(std::tuple(titles, times, paths, count), testing::FieldsAre(nullptr, nullptr, nullptr, 0));
    EXPECT_EQ(list_with_attributes(local.path().c_str(), all), TESSARY_RESULT_ITEM_NOT_FOUND);
    EXPECT_EQ(list_with_attributes((local / "missing").c_str(), all), TESSARY_RESULT_FILE_NOT_FOUND);
    EXPECT_EQ(list_with_attributes("", all), TESSARY_RESULT_BAD_PARAM);

    add(".one", "Menu\r\nann\n", "1\n0\nk\nv\n0\n");
    add("untitled", "\nann\n");
    fs::create_directory(local / "empty");
    fs::create_directory(local / "pipe");
    // Opening a pipe to read would wait for a writer, so a listing that did not pass it over would
    // hang.
    ASSERT_EQ(mkfifo((local / "pipe/00000000.004").c_str(), 0600), 0);
    fs::create_symlink("nowhere", local / "link");
    EXPECT_EQ(list_with_attributes((local / "").c_str(), all), TESSARY_RESULT_OK);
    add("two", std::string(2000, 't'));
    ASSERT_EQ(mkfifo((local / "two/deadf33d.010").c_str(), 0600), 0);
    // Both archives are listed all the same; the result tells that one has no attributes. Its
    // title is cut from 2000 characters to 1023.
    EXPECT_EQ(list_with_attributes(local.path().c_str(), all), TESSARY_RESULT_ITEM_NOT_FOUND);
    EXPECT_THAT(all, ElementsAre("Menu at " + local / ".one/+", std::string(1023, 't') + " at " + local / "two/"));
}

TEST_F(LocalArchives, AListingWithoutMemoryLosesNone)
{
    for (const char *const name : {"one", "two"}) add(name, name, "2\n0\nk\nv\n1\n0\nbelow\nv\n0\n0\nk\nv\n0\n");
    Texts all;
    starve([&] { return list_with_attributes(local.path().c_str(), all); });
}

TEST_F(LocalArchives, APlainAttributeFileIsReadAsFarAsItGoes)
{
    const std::string long_value(9 << 20, 'v');
    // An entry is a flag, a key, a value and the number of entries below it, and later ones come
    // out first. A repeated key keeps its first value and flag but moves to the later place. "B"
    // in "too few" lacks its last line and is dropped. In "a bad level" the "x" ends only the
    // level below "A", and reading goes on with "B".
    const std::tuple<const char *, std::string, std::optional<Attributes>> cases[] = {
        {"reversed", "2|0|A|a|0|1|B|b|1|0|C|c|0", Attributes{{"B", "b", Attributes{{"C", "c"}}, true}, {"A", "a"}}},
        {"a repeated key", "4|1|A|1|0|0|B|b|0|0|A|2|1|0|C|c|0|0|D|d|0|",
         Attributes{{"D", "d"}, {"A", "1", {}, true}, {"B", "b"}}},
        {"odd lines", " +1 record\r|256|A\r||0x|", Attributes{{"A\r", ""}}},
        {"too few", "3|0|A|a|0|0|B|b", Attributes{{"A", "a"}}},
        {"too many", "1|0|A|a|0|0|B|b|0|", Attributes{{"A", "a"}}},
        {"a bad level", "2|0|A|a|2|0|C|c|x|0|B|b|0|", Attributes{{"B", "b"}, {"A", "a"}}},
        {"a long line", "1|0|A|" + long_value + "|0|", Attributes{{"A", long_value}}},
        {"no count", "x|0|A|a|0|", std::nullopt},
        {"only a count", "2000000000|", std::nullopt},
    };
    for (const auto &[what, lines, expected] : cases) EXPECT_TRUE(read(lines) == expected) << what;

    std::string chain = "1|";
    // Each entry announces one below it, 40 deep; reading stops at 32 levels and keeps those.
    for (int i = 0; i < 40; ++i) chain += "0|k|v|1|";
    const auto tree = read(chain);
    int depth = 0;
    for (const auto *level = &tree; *level; level = &(*level)->entries.at(0).nested) ++depth;
    EXPECT_EQ(depth, 32);
}

TEST_F(LocalArchives, TheHexadecimalFileComesFirst)
{
    read("1|0|plain|v|0|");
    testing::internal::CaptureStdout();
    // Two characters make a byte, read as a number: " a" is 10, "-1" is 0xFF, "4x" is 4, and the
    // lone "7" is 7. A zero byte ends the text, as in "630064", and so does a pair that is no
    // number, as "(n", which is also reported.
    EXPECT_EQ(read("3|0|6a4A|617|0|0|62|61(null)|0|0|630064| a-14x|0|", "deadf33d.010"),
              (Attributes{{"c", "\n\xFF\4"}, {"b", "a"}, {"jJ", "a\7"}}));
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "unhexify_string: invalid hex substring [(n]\n");
}

TEST_F(LocalArchives, ALineAboutABadFileEndsNoApplicationWhoseOutputNobodyReads)
{
    const auto complain = [&] {
        int ends[2];
        if (pipe(ends) != 0 || !(stdout = fdopen(ends[1], "w"))) return;
        // With no reader left, writing raises SIGPIPE, which by default ends the process. The exit
        // code 0 shows that it got past the flush.
        close(ends[0]);
        read("1|0|(n|6|0|", "deadf33d.010");
        std::fflush(stdout); // as at the process's exit
        _exit(0);
    };
    EXPECT_EXIT(complain(), testing::ExitedWithCode(0), "");
}

} // namespace
