// Records shown, copied and released by their tables of fields, on a heap that counts its blocks and can run out.
#include <cstddef>
#include <cstdlib>
#include <string>

#include <gtest/gtest.h>

#include "services/records.h"

using namespace zorp10;

namespace {

// Goes up in take() and down in tessary_core_free(). SetUp() zeroes it and TearDown() demands zero
// again, so a leaked or doubly freed block fails the test that caused it.
int32 blocks = 0; // in use
int32 room = -1;  // for so many more; -1: no limit

void *take(void *block)
{
    ++blocks;
    return block;
}
// A room of 2 grants two blocks and refuses the third. That refusal still decrements, from 0 to
// -1, which lifts the limit. One setting thus yields one failure, and copy_record() has to give up
// on it although later requests would succeed.
bool has_room() { return room < 0 || room-- > 0; }

} // namespace

void *tessary_core_malloc(int32 size) { return has_room() ? take(std::malloc(static_cast<std::size_t>(size))) : nullptr; }
void *tessary_core_calloc(int32 count, int32 size)
{
    return has_room() ? take(std::calloc(static_cast<std::size_t>(count), static_cast<std::size_t>(size))) : nullptr;
}
// Null text is tested before has_room(), so a missing string neither uses up room nor counts as a
// block.
char *tessary_core_strdup(const char *text) { return text && has_room() ? static_cast<char *>(take(strdup(text))) : nullptr; }
void tessary_core_free(void *block)
{
    blocks -= block != nullptr;
    std::free(block);
}
// Copies the handle's struct as it is into one counted block, so tessary_freeTessaryServerHandle()
// has just that block to free. Without room it sets the destination to null and returns -1.
int32 tessary_duplicateTessaryServerHandle(TessaryServerHandle **destination, TessaryServerHandle *source)
{
    auto *const copy = static_cast<TessaryServerHandle *>(tessary_core_malloc(sizeof *source));
    if (copy) *copy = *source;
    *destination = copy;
    return copy ? 0 : -1;
}
void tessary_freeTessaryServerHandle(TessaryServerHandle *handle) { tessary_core_free(handle); }

namespace {

struct Note {
    char *text;
    Note *next;
};
struct Folder {
    char *name;
    int64 size;
    Note *notes;
    char **tags;
    char *seal;
    Folder **folders;
    int32 count; // of each array
    TessaryServerHandle *server;
    // Marked original in the table: a copy keeps this very pointer and its release leaves the
    // handle alone, whereas server is duplicated and freed.
    TessaryServerHandle *shared;
};

constexpr auto array = Shape::array;

// Declared ahead of the tables because the two refer to each other: note_fields points to
// note_type for the next note, and note_type points back to note_fields. Without extern, a const
// object would need its initializer here.
extern const RecordType note_type;
extern const RecordType folder_type;
const Item note_fields[] = {
    {.name = "text", .declaration = "char *text", .kind = Kind::text, .offset = offsetof(Note, text)},
    {.name = "next", .declaration = "Note *next", .kind = Kind::record, .record = &note_type, .offset = offsetof(Note, next)},
};
// A count of 6 is a position in this table: name is 0, size 1, notes 2, tags 3, seal 4, folders 5
// and count 6. An entry put in ahead of count shifts it, and the three arrays must then follow.
const Item folder_fields[] = {
    {.name = "name", .declaration = "char *name", .kind = Kind::text, .offset = offsetof(Folder, name)},
    {.name = "size", .declaration = "int64 size", .kind = Kind::int64_, .offset = offsetof(Folder, size)},
    {.name = "notes",
     .declaration = "Note *notes",
     .kind = Kind::record,
     .record = &note_type,
     .offset = offsetof(Folder, notes)},
    {.name = "tags",
     .declaration = "char *tags[]",
     .kind = Kind::text,
     .shape = array,
     .offset = offsetof(Folder, tags),
     .count = 6},
    {.name = "seal",
     .declaration = "char seal[]",
     .kind = Kind::byte,
     .shape = array,
     .offset = offsetof(Folder, seal),
     .count = 6},
    {.name = "folders",
     .declaration = "Folder *folders[]",
     .kind = Kind::record,
     .shape = array,
     .record = &folder_type,
     .offset = offsetof(Folder, folders),
     .count = 6},
    {.name = "count", .declaration = "int32 count", .kind = Kind::int32_, .offset = offsetof(Folder, count)},
    {.name = "server",
     .declaration = "TessaryServerHandle *server",
     .kind = Kind::server_handle,
     .offset = offsetof(Folder, server)},
    {.name = "shared",
     .declaration = "TessaryServerHandle *shared",
     .kind = Kind::server_handle,
     .offset = offsetof(Folder, shared),
     .original = true},
};
const RecordType note_type = {.name = "Note", .size = sizeof(Note), .fields = note_fields};
const RecordType folder_type = {.name = "Folder", .size = sizeof(Folder), .fields = folder_fields};

template <class Record>
Record *copy_of(const RecordType &type, const Record &source)
{
    return static_cast<Record *>(copy_record(type, &source));
}

std::string dump(const RecordType &type, const void *record, int32 detail = 0, int32 indent = 0)
{
    char *text = nullptr;
    std::size_t length = 0;
    std::FILE *const to = open_memstream(&text, &length);
    dump_record(type, to, indent, record, detail);
    // Closing the memory stream brings text and length up to date, so both are read after it. The
    // buffer comes from the C library uncounted; freeing it with tessary_core_free() would push
    // blocks below zero.
    std::fclose(to);
    std::string result(text, length);
    std::free(text);
    return result;
}

std::string address(const void *pointer) { return testing::PrintToString(pointer); }

// A folder with everything that a record can hold. The first of its entries has no tag, the second no folder.
class Records : public testing::Test {
protected:
    void SetUp() override { blocks = 0; }
    void TearDown() override
    {
        // Reset here and not in the tests, since a failed ASSERT leaves a test early and its limit
        // would reach the next one.
        room = -1;
        EXPECT_EQ(blocks, 0);
    }

    char inner_text[6] = "inner", first_text[6] = "first", second_text[7] = "second", tag[4] = "tag", seal[2] = {'A', '\xff'};
    // Its count is 2 while its arrays are null, so a count above zero doesn't promise an array.
    Folder inner{inner_text, 1, nullptr, nullptr, nullptr, nullptr, 2, nullptr, nullptr};
    Note second{second_text, nullptr};
    Note first{first_text, &second};
    char *tags[2] = {nullptr, tag};
    Folder *folders[2] = {&inner, nullptr};
    TessaryServerHandle server{};
    Folder folder{nullptr, -1, &first, tags, seal, folders, 2, &server, &server};
};

TEST_F(Records, AreShownFieldByField)
{
    const std::string server_address = address(&server);
    // Indent moves only the headings: they get two spaces more than the indent, here four, while
    // value lines stay at four. At detail 0 a nested record shows as its address and type. The
    // byte 0xff isn't printable and becomes a dot.
    EXPECT_EQ(dump(folder_type, &folder, 0, 2), "    char *name  (UNKNOWN_DIRECTION)\n"
                                                "    name = \"(null)\"\n"
                                                "    int64 size  (UNKNOWN_DIRECTION)\n"
                                                "    size = -1 (0xffffffffffffffff)\n"
                                                "    Note *notes  (UNKNOWN_DIRECTION)\n"
                                                "    (notes) = " +
                                                    address(&first) +
                                                    " <struct Note>\n"
                                                    "    char *tags[]  (UNKNOWN_DIRECTION)\n"
                                                    "    tags[0] = \"(null)\"\n"
                                                    "    tags[1] = \"tag\"\n"
                                                    "    char seal[]  (UNKNOWN_DIRECTION)\n"
                                                    "    seal[0] = A (41) (0x65)\n"
                                                    "    seal[1] = . (ff) (0x255)\n"
                                                    "    Folder *folders[]  (UNKNOWN_DIRECTION)\n"
                                                    "    (folders)[0] = " +
                                                    address(&inner) +
                                                    " <struct Folder>\n"
                                                    "    (folders)[1] = (nil) <struct Folder>\n"
                                                    "    int32 count  (UNKNOWN_DIRECTION)\n"
                                                    "    count = 2 (0x2)\n"
                                                    "    TessaryServerHandle *server  (UNKNOWN_DIRECTION)\n"
                                                    "    (server) = " +
                                                    server_address +
                                                    " <struct TessaryServerHandle>\n"
                                                    "    TessaryServerHandle *shared  (UNKNOWN_DIRECTION)\n"
                                                    "    (shared) = " +
                                                    server_address + " <struct TessaryServerHandle>\n");
    EXPECT_EQ(dump(folder_type, nullptr), "");
}

TEST_F(Records, ShowNestedOnesOnRequest)
{
    // Detail 16 follows the pointer to the next note. Its headings move to eight spaces, its
    // values stay at four, and the null next of the last note ends the chain.
    EXPECT_EQ(dump(note_type, &first, 16), "  char *text  (UNKNOWN_DIRECTION)\n"
                                           "    text = \"first\"\n"
                                           "  Note *next  (UNKNOWN_DIRECTION)\n"
                                           "    (next) = " +
                                               address(&second) +
                                               " <struct Note>\n"
                                               "        char *text  (UNKNOWN_DIRECTION)\n"
                                               "    text = \"second\"\n"
                                               "        Note *next  (UNKNOWN_DIRECTION)\n"
                                               "    s->next = NULL\n");
    EXPECT_NE(dump(folder_type, &folder, 16).find("        char *name  (UNKNOWN_DIRECTION)\n    name = \"inner\"\n"),
              std::string::npos);
}

TEST_F(Records, ShowWhatIsMissing)
{
    const std::string absent = dump(folder_type, &inner);
    // Null arrays of text and bytes leave just their headings, whereas a null array of records
    // gets a line of its own.
    EXPECT_NE(absent.find("char *tags[]  (UNKNOWN_DIRECTION)\n  char seal[]  (UNKNOWN_DIRECTION)\n"), std::string::npos);
    EXPECT_NE(absent.find("\n    s->folders = NULL\n"), std::string::npos);
    EXPECT_NE(absent.find("\n    s->server = NULL\n"), std::string::npos);

    // A null first entry stands for the whole array: the text goes straight on to count, and inner
    // in second place isn't shown.
    folders[0] = nullptr;
    folders[1] = &inner;
    EXPECT_NE(dump(folder_type, &folder).find("\n    *(s->folders) = NULL\n  int32 count"), std::string::npos);
    folder.count = 0; // nothing may be read of the arrays
    EXPECT_NE(dump(folder_type, &folder).find("Folder *folders[]  (UNKNOWN_DIRECTION)\n  int32 count"), std::string::npos);
}

TEST_F(Records, CopiesShareNothing)
{
    Folder *const copy = copy_of(folder_type, folder);
    ASSERT_NE(copy, nullptr);
    // Texts and pointer arrays of the source are changed before the copy is looked at, so memory
    // still shared would show up below as a question mark or a changed entry.
    inner_text[0] = first_text[0] = second_text[0] = tag[0] = seal[0] = '?';
    tags[0] = tag;
    folders[0] = nullptr;

    EXPECT_EQ(copy->name, nullptr);
    EXPECT_EQ(copy->size, -1);
    EXPECT_STREQ(copy->notes->text, "first");
    EXPECT_STREQ(copy->notes->next->text, "second");
    EXPECT_EQ(copy->notes->next->next, nullptr);
    EXPECT_EQ(copy->tags[0], nullptr);
    EXPECT_STREQ(copy->tags[1], "tag");
    EXPECT_EQ(std::string(copy->seal, 2), "A\xff");
    EXPECT_STREQ(copy->folders[0]->name, "inner");
    EXPECT_EQ(copy->folders[0]->tags, nullptr);
    EXPECT_EQ(copy->folders[1], nullptr);
    EXPECT_NE(copy->server, &server);
    EXPECT_EQ(copy->shared, &server);

    // Frees what the copy holds but not the copy itself, hence the one block left. It also has to
    // clear the pointers, or release_record() would free the same blocks again.
    release_contents(folder_type, copy);
    EXPECT_EQ(blocks, 1);
    release_record(folder_type, copy); // what is gone isn't released twice
}

TEST_F(Records, CopiesKeepCountsWithoutEntries)
{
    // A negative count copies no entries: the arrays become null although the source has them,
    // while the number itself stays -1.
    folder.count = -1;
    Folder *const copy = copy_of(folder_type, folder);
    ASSERT_NE(copy, nullptr);
    EXPECT_EQ(copy->count, -1);
    EXPECT_EQ(copy->tags, nullptr);
    EXPECT_EQ(copy->folders, nullptr);
    release_record(folder_type, copy);
    EXPECT_EQ(copy_record(folder_type, nullptr), nullptr);
}

TEST_F(Records, LeaveNothingBehindWhenTheHeapRunsOut)
{
    int32 allowed = 0;
    // Gives each try one block more until a copy succeeds. A failed try has to return null with
    // its partial blocks freed, and releasing that null must do nothing. The limit of 100 ends the
    // loop if no copy ever succeeds.
    for (void *copy = nullptr; !copy && allowed < 100; ++allowed) {
        room = allowed;
        copy = copy_record(folder_type, &folder);
        ASSERT_EQ(blocks == 0, copy == nullptr) << "with room for " << allowed;
        release_record(folder_type, copy);
    }
    // The blocks are the folder, two notes and their texts (5), the array of tags and its one tag
    // (7), seal (8), the array of folders (9), inner and its name (11) and the server handle (12).
    // Null fields and shared need none. The loop's increment after the successful try makes 13.
    EXPECT_EQ(allowed, 13); // the last try had room for all twelve blocks
}

TEST_F(Records, MayFormLongLists)
{
    // Long enough that a function calling itself once per note would risk running out of stack, be
    // it for copying, showing or releasing.
    constexpr int length = 300'000;
    Note *list = nullptr;
    for (int i = 0; i < length; ++i) {
        auto *const note = static_cast<Note *>(tessary_core_malloc(sizeof(Note)));
        *note = {nullptr, list};
        list = note;
    }
    Note *const copy = copy_of(note_type, *list);
    // Notes without text take one block each: 300,000 in the list and as many in the copy.
    EXPECT_EQ(blocks, 2 * length);
    EXPECT_GT(dump(note_type, copy, 16).size(), std::size_t{length});
    release_record(note_type, copy);
    release_record(note_type, list);
}

} // namespace
