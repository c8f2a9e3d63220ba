// What the call trace says of a call, block by block and value by value.
#include <algorithm>
#include <atomic>
#include <clocale>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <future>
#include <sstream>
#include <thread>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <zorp10/lp.h>

#include "api/shared/local_files.h"
#include "attribute_lists.h"
#include "services/trace.h"

using namespace zorp10;

namespace {

using Layer = CallTrace::Layer;
using Outputs = CallTrace::Outputs;
using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;

// Names one result alone. Null for the others makes the trace print (null) in place of a name, as
// for the -101 in ShowsResultsByType.
char *result_name(TessaryResult value)
{
    static char ok[] = "TESSARY_RESULT_OK";
    return value == TESSARY_RESULT_OK ? ok : nullptr;
}
const Family family = {.major = 1, .minor = 0, .result_name = result_name};

// The values are neither dense nor sorted, so a name has to be found by comparing: -2 finds BLUE,
// and 2 finds none.
const EnumType::Value colours[] = {{.value = 1, .name = "RED", .description = ""},
                                   {.value = -2, .name = "BLUE", .description = ""}};
const EnumType colour = {.values = colours};

struct Part {
    char *name;
};
const Item part_fields[] = {{.name = "name", .declaration = "char *name", .kind = Kind::text}};
const RecordType part_type = {.name = "Part", .size = sizeof(Part), .fields = part_fields};

const Item ticket = {.name = "nbticket", .declaration = "TessaryNBTicket *nbticket", .kind = Kind::ticket, .way = Way::in_out};

Operation operation(std::span<const Item> parameters, Operation::Body body = Operation::Body::local)
{
    return {.name = "TEST_call", .family = &family, .parameters = parameters, .body = body};
}

std::string address(const void *pointer) { return testing::PrintToString(pointer); }

class Trace : public testing::Test {
protected:
    // Traces append, so a file left at this path would put its text ahead of the test's own.
    void SetUp() override { std::remove(target.c_str()); }
    void TearDown() override
    {
        // The detail level belongs to the process and not to a CallTrace, so a test that raises it
        // must not pass it on.
        tessary_core_set_dumpfile_detail_level(0);
        std::remove(target.c_str());
    }

    // The file since the last look, without its header lines.
    std::string written()
    {
        std::ifstream file(target);
        // Each look opens the file anew and starts where the last one stopped, so a test compares
        // just what was written since.
        file.seekg(read);
        std::string text;
        // The position advances only after a line was got, since tellg() gives -1 once the stream
        // has failed at the end. Lines starting with T= carry the time and the thread and would
        // differ from run to run.
        for (std::string line; std::getline(file, line); read = file.tellg())
            if (!line.starts_with("T=")) text += line + '\n';
        return text;
    }

    std::string target = testing::TempDir() + "zorp10_trace_" + std::to_string(getpid());
    std::streamoff read = 0;
};

TEST_F(Trace, ShowsTheOutputsOfACallOnce)
{
    const Item parameters[] = {
        {.name = "max", .declaration = "int32 max", .kind = Kind::int32_},
        {.name = "count", .declaration = "int32 *count", .kind = Kind::int32_, .shape = Shape::pointer, .way = Way::out},
        ticket,
    };
    const Operation call = operation(parameters, Operation::Body::remote);
    int32 count = 7;
    const Slot arguments[] = {Slot(int32{-1}), Slot(&count), Slot(static_cast<void *>(nullptr))};

    // outer and worker are separate objects for one call, tied together by the id that worker is
    // given. The first exit to show the parameters does so for that id, and the later one only
    // refers to it.
    const CallTrace outer(call, Layer::outer, target.c_str());
    const std::string id = "(call id " + std::to_string(outer.call_id()) + ")\n";
    outer.enter(arguments);
    EXPECT_EQ(written(), "TEST_call(  // <-- ENTER outer wrapper " + id +
                             "  int32 max  (IN)\n"
                             "    max = -1 (0xffffffff)\n"
                             "  int32 *count  (OUT)\n"
                             "    count = (value is ignored during INPUT)\n"
                             "  TessaryNBTicket *nbticket  (IN,OUT)\n"
                             "    nbticket = NULL\n"
                             ") ;  /* TEST_call */\n\n");

    const CallTrace worker(call, Layer::nonblocking, target.c_str(), outer.call_id());
    // Entering the nonblocking layer leaves one line without parameters. Its exit shows them, now
    // with the 7 read through the pointer, which the outer layer's entry had left unread.
    worker.enter(arguments);
    EXPECT_EQ(written(), "TEST_call()  // <-- ENTER nonblocking function " + id + "\n");
    worker.exit(arguments, Slot(TESSARY_RESULT_OK), Outputs::set);
    EXPECT_EQ(written(), "TEST_call(  // <-- EXIT nonblocking function " + id +
                             "  int32 max  (IN)\n"
                             "    max = (value is unmodified during OUTPUT)\n"
                             "  int32 *count  (OUT)\n"
                             "    (*count) = 7 (0x7)\n"
                             "  TessaryNBTicket *nbticket  (IN,OUT)\n"
                             "    nbticket = NULL\n"
                             ") ;  /* TEST_call */\n"
                             "  TessaryResult return_value  (OUT)\n"
                             "    return_value = 0 (TESSARY_RESULT_OK)\n\n");
    outer.exit(arguments, Slot(TESSARY_RESULT_OK), Outputs::set);
    EXPECT_EQ(written(), "TEST_call(  // <-- EXIT outer wrapper " + id + "  /* EXIT parameters already dumped for call id " +
                             std::to_string(outer.call_id()) + " */\n) ;\n\n");
}

TEST_F(Trace, SaysWhenACallGoesOn)
{
    const Item parameters[] = {ticket};
    const Operation call = operation(parameters, Operation::Body::remote);
    TessaryNBTicket own{26, nullptr};
    const Slot arguments[] = {Slot(&own)};

    const CallTrace outer(call, Layer::outer, target.c_str());
    // A pending exit shows no parameters and doesn't count as having shown them, so the worker's
    // later exit under the same id still writes the ticket.
    outer.exit(arguments, Slot(TESSARY_RESULT_OK), Outputs::pending);
    EXPECT_THAT(written(),
                EndsWith(")\n  /* EXIT parameters may not be initialized yet for this call which is asynchronous */\n) ;\n\n"));
    CallTrace(call, Layer::nonblocking, target.c_str(), outer.call_id()).exit(arguments, Slot(TESSARY_RESULT_OK), Outputs::set);
    EXPECT_THAT(written(),
                HasSubstr("    (nbticket) = " + address(&own) + " <struct TessaryNBTicket>\n          nbt->ID=26 (0x1A)\n"));
}

// One parameter, a second that counts or bounds it, and the value lines that the first one gets.
class Lines : public Trace {
protected:
    // Enumeration and record type are set whatever the kind, and the kind decides which is used.
    // The count of 1 is the position of n in the two parameters that lines() builds, so n gives an
    // array its length; bounded() refers to n in the same way.
    static Item x(Kind kind, Shape shape = Shape::value, Way way = Way::in)
    {
        return {.name = "x",
                .declaration = "x",
                .kind = kind,
                .shape = shape,
                .way = way,
                .enumeration = &colour,
                .record = &part_type,
                .count = 1};
    }
    static Item bounded(Item item)
    {
        item.bound = 1;
        return item;
    }

    std::string entry(const Item &item, Slot value, int32 count = 2)
    {
        return lines(item, value, count, [](const CallTrace &trace, const Slot *arguments) { trace.enter(arguments); });
    }
    std::string exit(const Item &item, Slot value, int32 count = 2, Outputs outputs = Outputs::set)
    {
        return lines(item, value, count,
                     [=](const CallTrace &trace, const Slot *arguments) { trace.exit(arguments, Slot(), outputs); });
    }

private:
    // Traces one call with x and n and cuts out the lines between their headings. n points to the
    // local count, which lives until the trace is written. When x prints no value, both ends of
    // the cut fall together and the result is empty.
    template <class Write>
    std::string lines(const Item &item, Slot value, int32 count, Write write)
    {
        const Item n = {
            .name = "n", .declaration = "int32 *n", .kind = Kind::int32_, .shape = Shape::pointer, .way = Way::in_out};
        const Item parameters[] = {item, n};
        const Operation call = operation(parameters);
        const Slot arguments[] = {value, Slot(&count)};
        write(CallTrace(call, Layer::outer, target.c_str()), arguments);
        const std::string block = written();
        // The inner find gives the newline ahead of x's heading, the outer one the newline that
        // ends the heading; one further begins the first value line.
        const auto start = block.find('\n', block.find("\n  x  (") + 1) + 1;
        return block.substr(start, block.find("  int32 *n") - start);
    }
};

TEST_F(Lines, ShowValuesByKind)
{
    char text[] = "a\"b";
    // Mostly edges: all bits set, signed and unsigned; a boolean of 200, shown as a number, 12 *
    // 16 + 8 = 0xc8; a quote inside text, printed as it is; an enumeration value without a name;
    // and null, which is (null) for text but NULL for an address or a handle.
    const struct {
        Kind kind;
        Slot value;
        std::string expected;
    } cases[] = {
        {Kind::uint32_, Slot(~uint32{0}), "x = 4294967295 (0xffffffff)"},
        {Kind::int64_, Slot(int64{-1}), "x = -1 (0xffffffffffffffff)"},
        {Kind::uint64_, Slot(~uint64{0}), "x = 18446744073709551615 (0xffffffffffffffff)"},
        {Kind::boolean_, Slot(boolean{200}), "x = 200 (0xc8)"},
        {Kind::float32_, Slot(float32{0.5}), "x = 0.5"},
        {Kind::enumeration, Slot(int32{-2}), "x = -2 (BLUE)"},
        {Kind::enumeration, Slot(int32{2}), "x = 2 ((null))"},
        {Kind::text, Slot(text), "x = \"a\"b\""},
        {Kind::text, Slot(nullptr), "x = \"(null)\""},
        {Kind::opaque, Slot(text), "x = " + address(text)},
        {Kind::opaque, Slot(nullptr), "x = NULL"},
        {Kind::callback, Slot(text), "x = <cannot print this data type (16)>"},
        {Kind::session_handle, Slot(text), "(x) = " + address(text) + " <struct TessarySessionHandle>"},
        {Kind::server_handle, Slot(nullptr), "x = NULL"},
    };
    for (const auto &[kind, value, expected] : cases) EXPECT_EQ(entry(x(kind), value), "    " + expected + '\n');
}

// The locale is made here, since few machines for tests have one that writes commas.
TEST_F(Lines, HaveAPointInNumbersWhateverTheLocale)
{
    const std::string folder = target + "_locales";
    std::filesystem::create_directory(folder);
    std::ofstream(folder + "/source") << "LC_NUMERIC\ndecimal_point \",\"\nthousands_sep \"\"\ngrouping -1\nEND LC_NUMERIC\n";
    // -c writes the locale in spite of warnings, such as those for the categories that the source
    // lacks, and --no-archive puts it into the folder instead of the system's archive. glibc then
    // finds it through LOCPATH, which must be set before setlocale().
    std::system(("localedef -c --no-archive -i " + folder + "/source " + folder + "/commas 2>/dev/null").c_str());
    setenv("LOCPATH", folder.c_str(), 1);
    ASSERT_TRUE(std::setlocale(LC_NUMERIC, "commas"));
    EXPECT_EQ(entry(x(Kind::float32_), Slot(float32{0.25})), "    x = 0.25\n");
    std::setlocale(LC_NUMERIC, "C");
    std::filesystem::remove_all(folder);
}

TEST_F(Lines, NeverShowWhatIsMasked)
{
    char text[] = "secret";
    char *texts[] = {text, nullptr};
    const auto masked = [](Item item) {
        item.masked = true;
        return item;
    };
    // A reference, so that &value is the address of the entry itself for the output case. The
    // secret and null give the same eight stars: the trace doesn't even tell whether a value was
    // set.
    for (char *&value : texts) {
        EXPECT_EQ(entry(masked(x(Kind::text)), Slot(value)), "    x = \"********\"\n");
        EXPECT_EQ(exit(masked(x(Kind::text, Shape::pointer, Way::out_new)), Slot(&value)), "    (*x) = \"********\"\n");
    }
    EXPECT_EQ(entry(masked(x(Kind::text, Shape::array)), Slot(texts)), "    x[0] = \"********\"\n    x[1] = \"********\"\n");
}

TEST_F(Lines, ShowArraysElementByElement)
{
    char text[] = "b";
    char *texts[] = {nullptr, text};
    char bytes[] = {'A', '\x01'};
    int8 numbers[] = {-1, 2};
    Part parts[2] = {{text}, {text}};
    Part *pointers[] = {&parts[0], nullptr};
    Part *later[] = {nullptr, &parts[0]};
    const std::string first = address(&parts[0]) + " <struct Part>\n", second = address(&parts[1]) + " <struct Part>\n";

    const auto given = [&](Kind kind, void *array) { return entry(x(kind, Shape::array), Slot(array)); };
    EXPECT_EQ(given(Kind::text, texts), "    x[0] = \"(null)\"\n    x[1] = \"b\"\n");
    EXPECT_EQ(given(Kind::byte, bytes), "    x[0] = A (41) (0x65)\n    x[1] = . (01) (0x1)\n");
    // The same two bytes read by two kinds: 0xff as int8 is -1, widened with its sign to
    // 0xffffffff, while as uint8 it is 255, or 0xff.
    EXPECT_EQ(given(Kind::int8_, numbers), "    x[0] = -1 (0xffffffff)\n    x[1] = 2 (0x2)\n");
    EXPECT_EQ(given(Kind::uint8_, numbers), "    x[0] = 255 (0xff)\n    x[1] = 2 (0x2)\n");
    EXPECT_EQ(given(Kind::record, pointers), "    (x)[0] = " + first + "    (x)[1] = (nil) <struct Part>\n");
    // In an input array of records a null first entry stands for the whole list, though the second
    // is set. The new arrays below show the same pointers one by one.
    EXPECT_EQ(given(Kind::record, later), "    *(x) = NULL\n");
    EXPECT_EQ(given(Kind::text, nullptr), "    x = NULL\n");

    // A new array comes back through a pointer to the caller's variable, hence &array. With
    // record_values the elements are the records themselves and not pointers, so the second
    // address lies sizeof(Part) further on.
    const auto made = [&](Kind kind, void *array, bool record_values = false) {
        Item item = x(kind, Shape::new_array, Way::out_new);
        item.record_values = record_values;
        return exit(item, Slot(&array));
    };
    EXPECT_EQ(made(Kind::text, texts), "    (*x)[0] = \"(null)\"\n    (*x)[1] = \"b\"\n");
    EXPECT_EQ(made(Kind::record, later), "    (*x)[0] = (nil) <struct Part>\n    (*x)[1] = " + first);
    EXPECT_EQ(made(Kind::record, parts, true), "    (x)[0] = " + first + "    (x)[1] = " + second);
    EXPECT_EQ(made(Kind::text, nullptr), "    *(x) = NULL\n");
}

TEST_F(Lines, StopAfter512Elements)
{
    std::vector<boolean> flags(600, 1);
    const auto show = [&](int32 count) { return entry(x(Kind::boolean_, Shape::array), Slot(flags.data()), count); };
    // Index 511 is the 512th element. The stop line appears even at a count of exactly 512, where
    // nothing is left out; at 511 it doesn't, and 600 ends just as 512 does.
    const std::string stop = "    x[511] = 1 (0x1)\n    <stopped dumping large array after 512 elements>\n";
    EXPECT_EQ(show(-1), "");
    EXPECT_THAT(show(511), EndsWith("    x[510] = 1 (0x1)\n"));
    EXPECT_THAT(show(512), EndsWith(stop));
    EXPECT_THAT(show(600), EndsWith(stop));
}

TEST_F(Lines, NeverReadBeyondABound)
{
    // The vector holds just its three bytes, so looking for a NUL would leave the allocation,
    // where a memory checker can notice it.
    const std::vector<char> text = {'a', 'b', 'c'}; // no NUL
    const Item buffer = bounded(x(Kind::text, Shape::buffer, Way::in_out));
    EXPECT_EQ(entry(buffer, Slot(text.data()), 3), "    x = \"abc\"\n");
    // A bound of -1 is taken as zero characters.
    EXPECT_EQ(exit(buffer, Slot(text.data()), -1), "    x = \"\"\n");
    EXPECT_EQ(entry(buffer, Slot(nullptr), 0), "    x = \"(null)\"\n");

    // Of a list only the first record is shown, if there is one.
    Part part{};
    const std::vector<Part *> parts = {&part};
    Part *const *list = parts.data();
    EXPECT_EQ(entry(bounded(x(Kind::record, Shape::pointer)), Slot(list), 1),
              "    (*x) = " + address(&part) + " <struct Part>\n");
    EXPECT_EQ(entry(bounded(x(Kind::record, Shape::pointer_to_pointer)), Slot(&list), 1),
              "    (**x) = " + address(&part) + " <struct Part>\n");
    // list + 1 points past the only entry, an address that may be formed but not read; with a
    // bound of 0 nothing is read or printed.
    EXPECT_EQ(entry(bounded(x(Kind::record, Shape::pointer)), Slot(list + 1), 0), "");
}

TEST_F(Lines, FollowOnlyWhatIsSet)
{
    tessary_core_set_dumpfile_detail_level(16);
    char name[] = "new";
    Part part{name};
    Part *set = &part;
    // No object lives at this address: it can be printed, but following it would most likely crash
    // the test.
    auto *wild = reinterpret_cast<Part *>(16);
    const std::string shown = address(&part) + " <struct Part>\n        char *name  (UNKNOWN_DIRECTION)\n    name = \"new\"\n";

    const Item destination = x(Kind::record, Shape::pointer, Way::in_out);
    // On entry, and on exit with the outputs unset, the address in an in-out destination is
    // printed but not followed, even at level 16. Only an exit with set outputs goes on into the
    // record's fields.
    EXPECT_EQ(entry(destination, Slot(&wild)), "    (*x) = 0x10 <struct Part>\n");
    EXPECT_EQ(exit(destination, Slot(&wild), 0, Outputs::unset), "    (*x) = 0x10 <struct Part>\n");
    EXPECT_EQ(exit(destination, Slot(&set)), "    (*x) = " + shown);

    // For pure outputs that were not set, the caller's variable isn't shown at all, or 0x10 would
    // appear; each of these shapes says NULL.
    for (const Item &output : {x(Kind::record, Shape::pointer, Way::out_new), x(Kind::text, Shape::pointer, Way::out_new),
                               x(Kind::text, Shape::new_array, Way::out_new), x(Kind::text, Shape::array, Way::out)})
        EXPECT_EQ(exit(output, Slot(&wild), 2, Outputs::unset), "    x = NULL\n");

    // An input record is followed on entry only. On exit its pointer isn't used, so even a wild
    // one passes.
    EXPECT_EQ(entry(x(Kind::record), Slot(&part)), "    (x) = " + shown);
    EXPECT_EQ(exit(x(Kind::record), Slot(wild)), "    x = (value is unmodified during OUTPUT)\n");
}

TEST_F(Trace, ShowsResultsByType)
{
    char text[] = "text";
    const struct {
        Operation::Returns returns;
        Slot result;
        std::string expected;
    } cases[] = {
        {Operation::Returns::nothing, Slot(), ""},
        {Operation::Returns::result, Slot(TESSARY_RESULT_PENDING),
         "  TessaryResult return_value  (OUT)\n    return_value = -101 ((null))\n"},
        {Operation::Returns::number, Slot(int32{-1}), "  int32 return_value  (OUT)\n    return_value = -1 (0xffffffff)\n"},
        {Operation::Returns::pointer, Slot(text), "  void * return_value  (OUT)\n    return_value = " + address(text) + '\n'},
        {Operation::Returns::text, Slot(text), "  char *return_value  (OUT)\n    return_value = \"text\"\n"},
        {Operation::Returns::text, Slot(nullptr), "  char *return_value  (OUT)\n    return_value = \"(null)\"\n"},
    };
    for (const auto &[returns, result, expected] : cases) {
        Operation call = operation({});
        call.returns = returns;
        // The call has no parameters, but an array can't have zero elements, so one unused Slot is
        // passed.
        const Slot arguments[1];
        CallTrace(call, Layer::outer, target.c_str()).exit(arguments, result, Outputs::set);
        EXPECT_THAT(written(), EndsWith(") ;  /* TEST_call */\n" + expected + '\n'));
    }
}

TEST_F(Trace, GoesWhereItIsTold)
{
    const Operation call = operation({});
    const Slot arguments[1];
    const auto to = [&](const char *name) { return CallTrace(call, Layer::outer, name); };
    EXPECT_FALSE(to(nullptr).on());
    EXPECT_EQ(to(nullptr).call_id(), 0);

    // Both names mean standard output, captured anew for each, so one can't pass on the other's
    // text.
    for (const char *name : {"-", "stdout"}) {
        testing::internal::CaptureStdout();
        to(name).enter(arguments);
        EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr("ENTER outer wrapper"));
    }
    testing::internal::CaptureStderr();
    to("stderr").enter(arguments);
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                MatchesRegex("T=[0-9]+\\.[0-9]{6} pid=[0-9]+ \\(tid [0-9]+\\) \nTEST_call[^\n]+\n[^\n]+\n\n"));
    tessary_core_set_dumpfile_detail_level(8);
    testing::internal::CaptureStderr();
    to("stderr").enter(arguments);
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                MatchesRegex("T=[0-9.]+ pid=[0-9]+ \\(ptid [0-9]+\\) \\(tid [0-9]+\\) \n.*"));

    testing::internal::CaptureStderr();
    to("/no/such/folder/trace").enter(arguments);
    // Compared as a whole: a file that can't be opened leaves this one message, and the block
    // itself doesn't go to standard error instead.
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "TRPCDUMP[/no/such/folder/trace] : ERROR opening dumpfile\n");
}

TEST_F(Trace, RaisesNoSignalWhenNobodyReadsIt)
{
    static std::atomic<int> signals = 0;
    const auto handler = std::signal(SIGPIPE, [](int) { ++signals; });
    const AttributeList list({{"key", "value"}});
    const auto trace_to = [](const char *target) {
        const Slot arguments[1];
        CallTrace(operation({}), Layer::outer, target).enter(arguments);
    };
    // Each writer comes with a reference to the standard stream that it uses, so the loop can
    // exchange that very stream for a pipe. Assigning to stderr and stdout works with glibc, where
    // both are variables.
    const std::tuple<const char *, std::FILE *&, std::function<void()>> writers[] = {
        {"a trace", stderr, [&] { trace_to("stderr"); }},
        {"a trace that can't be opened", stderr, [&] { trace_to("/no/such/folder/trace"); }},
        {"the core", stderr, [] { tessary_perror("write"); }},
        {"the library", stderr, [] { to_standard_error("a line\n"); }},
        {"a trace", stdout, [&] { trace_to("stdout"); }},
        {"a list", stdout, [&] { printAttributes(list, 0); }},
    };
    for (const auto &[what, standard, write] : writers)
        for (const int buffering : {_IONBF, _IOFBF}) {
            int ends[2];
            ASSERT_EQ(pipe(ends), 0);
            // With the reading end closed, a write to the pipe fails with EPIPE and raises SIGPIPE
            // unless the writer holds the signal back.
            close(ends[0]);
            std::FILE *stream = fdopen(ends[1], "w");
            std::setvbuf(stream, nullptr, buffering, BUFSIZ);
            std::swap(standard, stream);
            write();
            // Swapped back ahead of the checks, whose messages would otherwise go into the broken
            // pipe.
            std::swap(standard, stream);
            // The error mark proves that the writer really tried the pipe. With full buffering
            // this also means that it flushed before returning.
            EXPECT_TRUE(std::ferror(stream)) << what;
            std::fclose(stream); // writes what still waits, as the process's exit does
            EXPECT_EQ(signals.exchange(0), 0) << what << ", buffering " << buffering;
        }
    std::signal(SIGPIPE, handler);
}

TEST_F(Trace, InAFileDoesNotWaitForStandardError)
{
    flockfile(stderr); // as by a thread whose text nobody takes
    const auto traced = std::async(std::launch::async, [&] {
        const Slot arguments[1];
        CallTrace(operation({}), Layer::outer, target.c_str()).enter(arguments);
    });
    // EXPECT and not ASSERT, as the lock must be released next in any case: the future's
    // destructor waits for its thread, and a thread blocked on stderr would hang the program.
    EXPECT_EQ(traced.wait_for(std::chrono::seconds(5)), std::future_status::ready);
    funlockfile(stderr);
}

TEST_F(Trace, KeepsBlocksWhole)
{
    const Item parameters[] = {{.name = "text", .declaration = "char *text", .kind = Kind::text}};
    const Operation call = operation(parameters);
    constexpr int threads = 4, blocks = 50;
    {
        // The end of this scope joins the threads, so written() below finds their blocks finished.
        std::vector<std::jthread> writers;
        for (int i = 0; i < threads; ++i)
            writers.emplace_back([&, i] {
                const std::string text(20'000, static_cast<char>('a' + i)); // more than a stream's buffer
                const Slot arguments[] = {Slot(text.c_str())};
                // Each block has a CallTrace of its own, so a lock within one object could not
                // keep the threads apart; blocks have to stay whole between objects.
                for (int n = 0; n < blocks; ++n) CallTrace(call, Layer::outer, target.c_str()).enter(arguments);
            });
    }
    std::istringstream lines(written());
    int whole = 0;
    // A whole line is four spaces, the name, the equals sign and a quote (12 characters), then
    // 20,000 equal letters and the closing quote: 20,013 in all. The first letter is at index 12,
    // and the first character that differs must be the quote at 20,012. The length is tested
    // first, so shorter lines never reach line[12].
    for (std::string line; std::getline(lines, line);)
        whole += line.size() == 20'013 && line.find_first_not_of(line[12], 12) == 20'012;
    EXPECT_EQ(whole, threads * blocks);
}

} // namespace
