// Call formats against the values that a server reads and writes.
#include <gmock/gmock.h>

#include "cipher_state.h"
#include "entry_record.h"
#include "heap_watch.h"
#include "values.h"

using namespace zorpcore;
using namespace std::string_view_literals;
using testing::ElementsAre;
using testing::StrEq;

namespace {

// Values in short: the letter of their kind and what they hold.
std::string show(const std::vector<Value> &values)
{
    std::string text;
    for (const Value &value : values) {
        if (!text.empty()) text += ' ';
        text += static_cast<char>(value.kind);
        switch (value.kind) {
        case Value::Kind::absent:
        case Value::Kind::out: break;
        case Value::Kind::float32: text += std::to_string(value.real).substr(0, 4); break;
        case Value::Kind::array: text += show(value.items) + "]"; break;
        case Value::Kind::record: text += show(value.items) + "}"; break;
        default: text += value.text.empty() ? std::to_string(value.number) : value.text;
        }
    }
    return text;
}

Bytes plain(const std::vector<Value> &values) { return write_body(values, nullptr, false); }

class Formats : public testing::Test {
protected:
    Formats()
    {
        const KeyExchange client;
        const KeyExchange server;
        const auto ours = client.agree(server.public_key(), KeyExchange::Side::client);
        server_ = *server.agree(client.public_key(), KeyExchange::Side::server);
        out_.cipher = ours->out;
        in_.cipher = ours->in;
    }
    ~Formats() override
    {
        heap_watch::allocations_left = -1;
        heap_watch::release_all();
    }

    // What the server reads of a request; "refused" when none is made.
    template <class... Arguments>
    std::string sent(int32 encrypted, const char *format, Arguments... arguments)
    {
        char *request = nullptr;
        const int32 length = trpc_client_trpc_sprintf(20, encrypted, &out_, &request, format, arguments...);
        if (length < 0) return request ? "refused, with a request" : "refused";
        request_.assign(request, static_cast<std::size_t>(length));
        tessary_core_free(request);
        bool sealed = false;
        const auto values = read_body(request_, server_.in.get(), &sealed);
        if (!values || sealed != !!encrypted) return "unreadable";
        return show(*values);
    }

    template <class... Arguments>
    int32 receive(const Bytes &reply, const char *format, Arguments... arguments)
    {
        return trpc_client_trpc_sscanf(20, 0, &in_, reply.data(), format, arguments...);
    }
    template <class... Arguments>
    int32 receive(const std::vector<Value> &reply, const char *format, Arguments... arguments)
    {
        return receive(write_body(reply, server_.out.get(), false), format, arguments...);
    }

    CipherPair server_;
    CipherState out_{};
    CipherState in_{};
    std::string request_;
};

TEST_F(Formats, ARequestCarriesItsArguments)
{
    int32 five = 5;
    int32 *none = nullptr;
    const char *texts[] = {"a", nullptr, "c"};
    const int32 numbers[] = {1, -2};
    Entry child{.title = const_cast<char *>("child")};
    Entry *children[] = {nullptr, &child};
    boolean flags[] = {1, 0};
    Entry parent{.flags = flags, .children = children, .count = 2, .size = -1, .ratio = 0.5F, .open = 1};
    Entry *entries[] = {&child, nullptr};
    const std::string child_text = "{b0 f0.00 l0 - schild n0 - - -}";

    EXPECT_EQ(sent(0, "%n%l%b%f", -3, int64{1} << 40, 1, 2.5), "n-3 l1099511627776 b1 f2.50");
    EXPECT_EQ(sent(0, "%0*n%0*n%O%O%n", &five, none, &five, none, 7), "n5 - O - n7");
    EXPECT_EQ(sent(0, "%0s%0s%0n@0s%0n@0s%n", "hello", nullptr, texts, 1, 3, nullptr, 1, 2, 4), "shello - [sa - sc] - n4");
    EXPECT_EQ(sent(0, "%0n@n%0n@i%0n@n", numbers, 1, 2, "bytes", 1, 4, numbers, 1, 0), "[n1 n-2] ibyte []");
    EXPECT_EQ(sent(0, "%0*{%0*{", &parent, entry_format, entry_table, nullptr, entry_format, entry_table),
              "{b1 f0.50 l-1 - - n2 [- " + child_text + "] [b1 b0] -} -");
    EXPECT_EQ(sent(0, "%0n@0*{", entries, 1, 2, entry_format, entry_table), "[" + child_text + " -]");
}

TEST_F(Formats, CredentialsNeverStandReadableInARequest)
{
    const char *users[] = {"admin", nullptr};
    EXPECT_EQ(sent(0, "%0s%0#s%0n@0#s", "name", "secret", users, 1, 2), "sname #secret [#admin -]");
    EXPECT_THAT(request_, testing::HasSubstr("name"));
    EXPECT_THAT(request_, testing::Not(testing::AnyOf(testing::HasSubstr("secret"), testing::HasSubstr("admin"))));
    EXPECT_EQ(sent(1, "%0s%0#s", "name", "secret"), "sname #secret");
    EXPECT_THAT(request_, testing::Not(testing::HasSubstr("name")));
}

TEST_F(Formats, WhatCannotBeSentIsRefused)
{
    const int32 numbers[] = {1};
    Entry endless{};
    endless.next = &endless;
    EXPECT_EQ(sent(0, "%0n@n", numbers, 1, -1), "refused");
    EXPECT_EQ(sent(0, "%s", nullptr), "refused");
    EXPECT_EQ(sent(0, "%v", &endless), "refused"); // an address of this process
    EXPECT_EQ(sent(0, "%0*{", &endless, entry_format, entry_table), "refused");
    out_.cipher = nullptr;
    EXPECT_EQ(sent(0, "%0#s", "secret"), "refused");
}

TEST_F(Formats, AReplyFillsEveryKindOfOutput)
{
    const Value entry = Value::record({Value::of(true), Value::of(0.5F), Value::of(int64{9}), Value::none(), Value::of("title"),
                                       Value::of(2), Value::array({Value::none(), Value::none()}), Value::none(),
                                       Value::array({Value::of("x"), Value::none()})});
    int32 result = 1;
    int32 number = 1;
    int32 untouched = 77;
    int64 large = 1;
    boolean flag = 0;
    char *text = nullptr;
    char *password = nullptr;
    ASSERT_EQ(receive({Value::of(-15), Value::of(3), Value::none(), Value::of(int64{-4}), Value::of(true), Value::of("hello"),
                       Value::credential("secret")},
                      "%n%0n%0n%0l%0b%08s%0#8s", &result, &number, &untouched, &large, &flag, &text, &password),
              0);
    EXPECT_THAT(std::tuple(result, number, untouched, large, flag), testing::FieldsAre(-15, 3, 77, -4, 1));
    EXPECT_STREQ(text, "hello");
    EXPECT_STREQ(password, "secret");

    int32 count = 0;
    char **texts = nullptr;
    Entry **entries = nullptr;
    Entry *side_by_side = nullptr;
    int32 *numbers = nullptr;
    Entry own{};
    Entry *fresh = nullptr;
    ASSERT_EQ(
        receive({Value::of(0), Value::of(2), Value::array({Value::of("a"), Value::none()}), Value::array({entry, Value::none()}),
                 Value::array({entry, entry}), Value::array({Value::of(5), Value::of(6)}), entry, entry},
                "%n%0n%0n@08*s%0n@08**{%0n@8{%0n@8n%0{%08*{", &result, &count, &texts, 1, &count, &entries, 1, &count,
                entry_format, entry_table, &side_by_side, 1, &count, entry_format, entry_table, &numbers, 1, &count, &own,
                entry_format, entry_table, &fresh, entry_format, entry_table),
        0);
    EXPECT_EQ(count, 2);
    EXPECT_STREQ(texts[0], "a");
    EXPECT_EQ(texts[1], nullptr);
    EXPECT_EQ(entries[1], nullptr);
    EXPECT_EQ(numbers[1], 6);
    for (const Entry *const each : {entries[0], &side_by_side[0], &side_by_side[1], &own, fresh}) {
        EXPECT_THAT(std::tuple(each->count, each->size, each->ratio, each->open), testing::FieldsAre(2, 9, 0.5F, 1));
        EXPECT_STREQ(each->title, "title");
        EXPECT_STREQ(each->names[0], "x");
        EXPECT_THAT(std::tuple(each->names[1], each->children[1], each->flags, each->next),
                    testing::FieldsAre(nullptr, nullptr, nullptr, nullptr));
    }

    // A count below 0 is a call's own way to say something, and empty arrays are NULL.
    ASSERT_EQ(receive({Value::of(0), Value::of(-2), Value::array({})}, "%n%0n%0n@08*s", &result, &count, &texts, 1, &count), 0);
    EXPECT_EQ(count, -2);
    EXPECT_EQ(texts, nullptr);

    // What nobody wants is read all the same, and doesn't stay behind.
    const std::size_t blocks = heap_watch::blocks().size();
    ASSERT_EQ(
        receive({Value::of(0), Value::of("text"), entry}, "%n%08s%0{", &result, nullptr, nullptr, entry_format, entry_table), 0);
    EXPECT_EQ(heap_watch::blocks().size(), blocks);
    ASSERT_EQ(receive({Value::of(0), entry}, "%n%0{", &result, &own, entry_format, entry_table), 0);
    EXPECT_EQ(heap_watch::blocks().size(), blocks + 4); // title, names and the first of them, children
}

TEST_F(Formats, AnAbsentRecordIsAllZeros)
{
    const auto is_zero = [](const Entry *entry) {
        return std::ranges::count(std::as_bytes(std::span(entry, 1)), std::byte{0}) == sizeof *entry;
    };
    int32 result = 1, count = 0;
    Entry own;
    std::memset(static_cast<void *>(&own), 0xff, sizeof own);
    ASSERT_EQ(receive({Value::of(0), Value::none()}, "%n%0{", &result, &own, entry_format, entry_table), 0);
    EXPECT_TRUE(is_zero(&own));

    Entry *all = nullptr;
    ASSERT_EQ(
        receive({Value::of(-22), Value::array({Value::none()})}, "%n%0n@8{", &result, &all, 1, &count, entry_format, entry_table),
        0);
    ASSERT_EQ(count, 1);
    EXPECT_TRUE(is_zero(all));
}

TEST_F(Formats, ACallersArrayGetsNoMoreThanItHolds)
{
    char buffer[] = "------";
    char *const start = buffer;
    int32 result = 1;
    const auto read = [&](int32 room, int32 count, std::string_view bytes) {
        int32 length = room;
        receive({Value::of(0), Value::of(count), Value::bytes(bytes)}, "%n%0n%0n@i", &result, &length, &start, 1, &length);
        return length;
    };
    EXPECT_EQ(read(3, 5, "abcde"), 3);
    EXPECT_STREQ(buffer, "abc---");
    EXPECT_EQ(read(6, 2, "xy"), 2);
    EXPECT_STREQ(buffer, "xyc---");
    EXPECT_EQ(read(-1, 2, "zz"), 0);
    EXPECT_EQ(read(6, -4, ""), 0);
    EXPECT_EQ(result, 0);
    EXPECT_EQ(read(6, 6, "short"), 6);
    EXPECT_EQ(result, TESSARY_RESULT_PROTOCOL_ERROR);
    EXPECT_STREQ(buffer, "xyc---");
}

// A list of texts with its count, as most calls answer.
struct List {
    int32 result = 0;
    int32 count = 55;
    char **names = reinterpret_cast<char **>(this);
    char **values = names;
};

TEST_F(Formats, AReplyThatDoesNotFitDeliversNothing)
{
    const Value two = Value::array({Value::of("a"), Value::of("b")});
    const Value good = Value::of(2);
    Bytes oversized = plain({Value::of(0), good, two, Value::array({Value::none()})});
    store(&oversized[oversized.size() - 6], std::uint32_t{0x7fffffff}); // the last array's count

    const std::pair<const char *, Bytes> cases[] = {
        {"a value is missing", plain({Value::of(0), good, two})},
        {"a value too many", plain({Value::of(0), good, two, two, Value::none()})},
        {"another type", plain({Value::of(0), good, two, Value::of("ab")})},
        {"other elements", plain({Value::of(0), good, two, Value::array({Value::of(1), Value::of(2)})})},
        {"a text with a NUL", plain({Value::of(0), good, two, Value::array({Value::of("a"), Value::of("b\0c"sv)})})},
        {"an array shorter than its count", plain({Value::of(0), Value::of(3), two, two})},
        {"no array for the count", plain({Value::of(0), good, two, Value::none()})},
        {"more elements than bytes", oversized},
        {"no result", plain({Value::none(), good, two, two})},
    };
    for (const auto &[what, reply] : cases) {
        SCOPED_TRACE(what);
        List list;
        EXPECT_LT(receive(reply, "%n%0n%0n@08*s%0n@08*s", &list.result, &list.count, &list.names, 1, &list.count, &list.values, 1,
                          &list.count),
                  0);
        EXPECT_THAT(std::tuple(list.result, list.count, list.names, list.values),
                    testing::FieldsAre(TESSARY_RESULT_PROTOCOL_ERROR, 55, nullptr, nullptr));
        EXPECT_EQ(heap_watch::blocks().size(), 0U);
    }
}

TEST_F(Formats, AnArrayWithoutAPlaceMayBeAbsent)
{
    List list;
    EXPECT_EQ(receive({Value::of(0), Value::of(2), Value::none()}, "%n%0n%0n@08*s", &list.result, &list.count,
                      static_cast<char ***>(nullptr), 1, &list.count),
              0);
    EXPECT_EQ(list.count, 2);
}

TEST_F(Formats, WhatAServerMayNotSendIsRefused)
{
    const Bytes readable = plain({Value::of(0), Value::credential("plain")});
    const Bytes with_nul = write_body({Value::of(0), Value::credential("a\0b"sv)}, server_.out.get(), false);
    const Bytes address = write_body({Value::of(0), {.kind = Value::Kind::opaque, .number = 1}}, server_.out.get(), false);
    int32 result = 0;
    void *output = nullptr;
    EXPECT_LT(receive({Value::of(0), Value::of("plain")}, "%n%0#8s", &result, &output), 0);
    EXPECT_LT(receive(readable, "%n%0#8s", &result, &output), 0);
    EXPECT_LT(receive(with_nul, "%n%0#8s", &result, &output), 0);
    EXPECT_LT(receive(address, "%n%8v", &result, &output), 0);
    EXPECT_EQ(output, nullptr);

    const Bytes open = write_body({Value::of(0)}, server_.out.get(), false);
    const Bytes sealed = write_body({Value::of(0)}, server_.out.get(), true);
    EXPECT_LT(trpc_client_trpc_sscanf(20, 1, &in_, open.data(), "%n", &result), 0);
    EXPECT_EQ(trpc_client_trpc_sscanf(20, 1, &in_, sealed.data(), "%n", &result), 0);
    EXPECT_EQ(result, 0);
}

TEST_F(Formats, NestedRecordsAreBoundedInDepthAndMemory)
{
    const auto chain = [](int length) {
        Value entry = Value::none();
        for (int i = 0; i < length; ++i)
            entry = Value::record({Value::of(true), Value::of(0.5F), Value::of(int64{9}), entry, Value::none(), Value::of(0),
                                   Value::none(), Value::none(), Value::none()});
        return std::vector<Value>{Value::of(0), entry};
    };
    int32 result = 0;
    Entry *entry = nullptr;
    EXPECT_EQ(receive(chain(max_depth), "%n%08*{", &result, &entry, entry_format, entry_table), 0);
    EXPECT_LT(receive(chain(max_depth + 1), "%n%08*{", &result, &entry, entry_format, entry_table), 0);

    // Each record says that its children fill the rest of the reply, and the first child says so too.
    Bytes greedy = plain({Value::of(0)});
    Writer writer(greedy);
    for (int i = 0; i < max_depth; ++i) writer.raw("{b\0f\0\0\0\0l\0\0\0\0\0\0\0\0--n\0\0\1\0[\0\0\1\0-"sv);
    greedy.resize(greedy.size() + 70000, '-');
    store(greedy.data(), static_cast<std::uint32_t>(greedy.size() - 4));
    heap_watch::bytes = 0;
    EXPECT_LT(receive(greedy, "%n%08*{", &result, &entry, entry_format, entry_table), 0);
    EXPECT_GT(heap_watch::bytes, 65536U);
    EXPECT_LT(heap_watch::bytes, 10 * greedy.size());
}

TEST_F(Formats, AListIsAsLongAsItsReplyReaches)
{
    struct Node {
        int32 number;
        Node *next;
    };
    const char format[] = "%0*{%n";
    const int64 table[] = {sizeof(Node), offsetof(Node, next), reinterpret_cast<int64>(format), reinterpret_cast<int64>(table),
                           offsetof(Node, number)};
    int32 result = 0;
    Node *head = nullptr;
    const auto read = [&](const Bytes &reply) { return receive(reply, "%n%08*{", &result, &head, format, table); };

    std::vector<Value> nodes;
    for (int32 i = 0; i < 10'000; ++i) nodes.push_back(Value::record({Value::of(i)}));
    const Value nested = Value::record({Value::record({Value::none(), Value::of(1)}), Value::of(0)});
    EXPECT_EQ(plain({Value::list({nodes[0], nodes[1]})}), plain({nested}));
    ASSERT_EQ(read(plain({Value::of(0), Value::list(nodes)})), 0);
    int32 in_order = 0;
    for (const Node *node = head; node && node->number == in_order; node = node->next) ++in_order;
    EXPECT_EQ(in_order, 10'000);
    heap_watch::release_all();

    nodes[5000] = Value::record({Value::of("no number")});
    EXPECT_LT(read(plain({Value::of(0), Value::list(nodes)})), 0);
    EXPECT_TRUE(heap_watch::blocks().empty());

    // Nodes that only begin get no memory.
    Bytes begun = plain({Value::of(0)});
    Writer(begun).raw(std::string(100'000, '{') + "-");
    store(begun.data(), static_cast<std::uint32_t>(begun.size() - 4));
    heap_watch::bytes = 0;
    EXPECT_LT(read(begun), 0);
    EXPECT_LE(heap_watch::bytes, 2 * sizeof(Node));
}

TEST_F(Formats, WhenMemoryRunsOutNothingIsHalfDelivered)
{
    const Value entry = Value::record({Value::of(true), Value::of(0.5F), Value::of(int64{9}), Value::none(), Value::of("title"),
                                       Value::of(1), Value::none(), Value::none(), Value::array({Value::of("x")})});
    const Bytes reply = plain({Value::of(0), Value::of(1), Value::array({Value::of("a")}), Value::array({entry})});
    for (int enough = 0;; ++enough) {
        ASSERT_LT(enough, 20);
        List list;
        Entry **entries = nullptr;
        heap_watch::allocations_left = enough;
        const int32 code = receive(reply, "%n%0n%0n@08*s%0n@08**{", &list.result, &list.count, &list.names, 1, &list.count,
                                   &entries, 1, &list.count, entry_format, entry_table);
        if (code == 0) {
            EXPECT_STREQ(entries[0]->names[0], "x");
            EXPECT_EQ(heap_watch::blocks().size(), static_cast<std::size_t>(enough));
            break;
        }
        EXPECT_THAT(std::tuple(list.result, list.count, list.names),
                    testing::FieldsAre(TESSARY_RESULT_PROTOCOL_ERROR, 55, nullptr));
        EXPECT_EQ(heap_watch::blocks().size(), 0U);
    }
}

TEST_F(Formats, APrivateCopyIsRebuilt)
{
    int32 capacity = 8;
    const char *texts[] = {"a", nullptr};
    const char *users[] = {"admin"};
    Entry child{.title = const_cast<char *>("child")};
    Entry *entries[] = {nullptr, &child};
    Entry *entry = &child;
    Entry **entry_pointer = &entry;
    char *copy = nullptr;
    ASSERT_GT(trpc_client_trpc_sprintf(15, 0, nullptr, &copy, "%n%0n@0s%0n@0s%0*n%O%0#s%0n@0#s%0*{%0***{%0n@0*{%0n@b%v%l%b%f", 2,
                                       texts, 1, 2, nullptr, 1, 2, &capacity, nullptr, "secret", users, 1, 1, &child,
                                       entry_format, entry_table, &entry_pointer, entry_format, entry_table, entries, 1, 2,
                                       entry_format, entry_table, "\1\0", 1, 2, &child, int64{-1}, 1, 2.5),
              0);

    struct {
        int32 count, user_count, *capacity;
        char **texts, **none, *password, **users;
        Entry *entry, ***pointer, **entries;
        boolean *flags, flag;
        void *state;
        int64 large;
        float32 real;
    } in{};
    in.none = in.texts = in.users = reinterpret_cast<char **>(&in);
    void *allocations = nullptr;
    ASSERT_EQ(trpc_client_trpc_sscanf_with_alloc_tail(
                  &allocations, 15, 0, nullptr, copy,
                  "%8n%0n@08s%0n@08s%08n%O%0#8s%0n@0#8s%08*{%08***{%0n@08*{%0n@8b%8v%8l%8b%8f", &in.count, &in.texts, 1,
                  &in.count, &in.none, 1, &in.count, &in.capacity, nullptr, nullptr, &in.password, &in.users, 1, &in.user_count,
                  &in.entry, entry_format, entry_table, &in.pointer, entry_format, entry_table, &in.entries, 1, nullptr,
                  entry_format, entry_table, &in.flags, 1, nullptr, &in.state, &in.large, &in.flag, &in.real),
              0);
    tessary_core_free(copy);
    EXPECT_THAT(std::tuple(in.count, in.user_count, *in.capacity), testing::FieldsAre(2, 1, 8));
    EXPECT_STREQ(in.texts[0], "a");
    EXPECT_EQ(in.texts[1], nullptr);
    EXPECT_EQ(in.none, nullptr);
    EXPECT_STREQ(in.password, "secret");
    EXPECT_STREQ(in.users[0], "admin");
    for (const Entry *const each : {in.entry, **in.pointer, in.entries[1]}) {
        EXPECT_NE(each, &child);
        EXPECT_STREQ(each->title, "child");
    }
    EXPECT_EQ(in.entries[0], nullptr);
    EXPECT_THAT(std::tuple(in.flags[0], in.flags[1], in.state, in.large, in.flag, in.real),
                testing::FieldsAre(1, 0, static_cast<void *>(&child), -1, 1, 2.5F));

    trpc_client_trpc_sscanf_free_allocs(&allocations);
    EXPECT_EQ(allocations, nullptr);
    EXPECT_EQ(heap_watch::blocks().size(), 0U);
    trpc_client_trpc_sscanf_free_allocs(&allocations);
}

} // namespace
