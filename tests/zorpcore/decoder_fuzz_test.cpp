// Garbage for the decoder: well-formed replies with a few things bent, and plain noise. It must take a reply whole or leave
// everything alone, and take no more memory than the reply can fill. Runs the same way every time.
#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "entry_record.h"
#include "heap_watch.h"
#include "values.h"

using namespace zorpcore;

namespace {

constexpr int rounds = 20000; // for each format

// Reads all that was delivered, which is the sanitizers' business.
std::size_t weight(const char *text) { return text ? std::strlen(text) : 0; }
std::size_t weight(int64 number) { return static_cast<std::size_t>(number & 1); }
std::size_t weight(const Entry &entry);
std::size_t weight(const Entry *entry) { return entry ? weight(*entry) : 0; }
template <class Element>
std::size_t weight(const Element *elements, int32 count)
{
    std::size_t sum = 0;
    for (int32 i = 0; elements && i < count; ++i) sum += weight(elements[i]);
    return sum;
}
std::size_t weight(const Entry &entry)
{
    return weight(entry.title) + weight(entry.next) + weight(entry.names, entry.count) + weight(entry.flags, entry.count) +
           weight(entry.children, entry.count);
}

struct Outputs {
    int32 result = 1;
    int32 count = 6; // room in the caller's arrays
    int64 large = 1;
    boolean flag = 1;
    char *text = nullptr, *password = nullptr;
    char **texts = nullptr, **users = nullptr;
    int32 *numbers = nullptr;
    int64 *larges = nullptr;
    char *bytes = nullptr;
    Entry own;
    Entry *entry = nullptr, *side_by_side = nullptr, **entries = nullptr;
    char buffer[6]{}, *buffer_start = buffer;
    boolean flags[6]{}, *flags_start = flags;

    std::size_t weigh() const
    {
        return weight(text) + weight(password) + weight(texts, count) + weight(users, count) + weight(numbers, count) +
               weight(larges, count) + weight(bytes, count) + weight(own) + weight(entry) + weight(side_by_side, count) +
               weight(entries, count);
    }
};

struct Case {
    const char *format;
    std::vector<Value> reply;
    std::function<int32(const char *reply, const char *format, Outputs &)> decode;
};

std::vector<Case> cases()
{
    const auto entry = [](const Value &next, const Value &child) {
        return Value::record({Value::of(true), Value::of(0.5F), Value::of(int64{9}), next, Value::of("title"), Value::of(2),
                              Value::array({child, Value::none()}), Value::array({Value::of(true), Value::of(false)}),
                              Value::array({Value::of("name"), Value::none()})});
    };
    const Value leaf = entry(Value::none(), Value::none());
    const Value tree = entry(entry(leaf, leaf), leaf);
    const Value ok = Value::of(0);
    const Value two = Value::of(2);
    const Value texts = Value::array({Value::of("one"), Value::none()});
    const Value users = Value::array({Value::credential("admin"), Value::credential("")});
    return {
        {"%n%0n%0l%0b%08s%0#8s",
         {ok, two, Value::of(int64{7}), Value::of(true), Value::of("text"), Value::credential("secret")},
         [](const char *reply, const char *format, Outputs &to) {
             return trpc_client_trpc_sscanf(20, 0, nullptr, reply, format, &to.result, &to.count, &to.large, &to.flag, &to.text,
                                            &to.password);
         }},
        {"%n%0n%0n@08*s%0n@0#8*s%0n@8n%0n@8l%0n@8i",
         {ok, two, texts, users, Value::array({ok, two}), Value::array({Value::of(int64{1}), Value::of(int64{2})}),
          Value::bytes(std::string_view("ab"))},
         [](const char *reply, const char *format, Outputs &to) {
             return trpc_client_trpc_sscanf(20, 0, nullptr, reply, format, &to.result, &to.count, &to.texts, 1, &to.count,
                                            &to.users, 1, &to.count, &to.numbers, 1, &to.count, &to.larges, 1, &to.count,
                                            &to.bytes, 1, &to.count);
         }},
        {"%n%0n%0n@08**{%0n@8{%08*{%0{",
         {ok, two, Value::array({tree, Value::none()}), Value::array({leaf, tree}), tree, tree},
         [](const char *reply, const char *format, Outputs &to) {
             return trpc_client_trpc_sscanf(20, 0, nullptr, reply, format, &to.result, &to.count, &to.entries, 1, &to.count,
                                            entry_format, entry_table, &to.side_by_side, 1, &to.count, entry_format, entry_table,
                                            &to.entry, entry_format, entry_table, &to.own, entry_format, entry_table);
         }},
        {"%n%0n%0n@i%0n@b",
         {ok, two, Value::bytes(std::string_view("ab")), Value::array({Value::of(true), Value::of(true)})},
         [](const char *reply, const char *format, Outputs &to) {
             return trpc_client_trpc_sscanf(20, 0, nullptr, reply, format, &to.result, &to.count, &to.buffer_start, 1, &to.count,
                                            &to.flags_start, 1, &to.count);
         }},
    };
}

class Garbler {
public:
    void garble(Bytes &body)
    {
        if (any(8) == 0) {
            body.resize(5 + any(200));
            for (char &byte : body) byte = letter();
        }
        for (std::size_t times = any(4); times > 0 && !body.empty(); --times) bend(body);
        if (body.size() < 5) body.resize(5);
        store(body.data(), static_cast<std::uint32_t>(body.size() - 4));
        body[4] = any(50) == 0;
    }

private:
    std::size_t any(std::size_t below) { return random_() % below; }
    char letter() { return any(2) ? "-nlbfs#iOv[{}"[any(13)] : static_cast<char>(any(4) ? any(4) : any(256)); }

    void bend(Bytes &body)
    {
        const std::size_t from = any(body.size());
        const std::size_t length = std::min(body.size() - from, any(30));
        const auto start = body.begin() + static_cast<std::ptrdiff_t>(from);
        const Bytes part(start, start + static_cast<std::ptrdiff_t>(length));
        switch (any(5)) {
        case 0: body[from] = letter(); break;
        case 1: body.erase(start, start + static_cast<std::ptrdiff_t>(length)); break;
        case 2: body.insert(start, part.begin(), part.end()); break;
        case 3: body.resize(from + 1); break;
        default: {
            const std::uint32_t sizes[] = {0,          1,          0xffffffff,
                                           0x7fffffff, 0x10000000, static_cast<std::uint32_t>(body.size() - from)};
            if (body.size() - from >= 4) store(&body[from], sizes[any(6)]);
        }
        }
    }

    std::mt19937 random_{20}; // NOLINT: the same garbage in every run
};

TEST(DecoderFuzz, TakesAReplyWholeOrNotAtAll)
{
    Garbler garbler;
    std::size_t taken = 0;
    std::size_t weight = 0;
    for (const Case &each : cases()) {
        const Bytes good = write_body(each.reply, nullptr, false);
        for (int round = 0; round < rounds; ++round) {
            Bytes body = good;
            if (round > 0) garbler.garble(body);
            Outputs to;
            heap_watch::bytes = 0;
            const int32 code = each.decode(body.data(), each.format, to);
            ASSERT_LE(heap_watch::bytes, 10 * body.size()) << each.format << ", round " << round;
            if (code == 0) {
                ++taken;
                weight += to.weigh();
                ASSERT_TRUE(read_body(body, nullptr)) << each.format << ", round " << round;
            } else {
                ASSERT_GT(round, 0) << each.format;
                ASSERT_TRUE(to.result == TESSARY_RESULT_PROTOCOL_ERROR && to.count == 6 && to.weigh() == 0 && !to.buffer[0]);
                ASSERT_TRUE(heap_watch::blocks().empty()) << each.format << ", round " << round;
                read_body(body, nullptr);
            }
            heap_watch::release_all();
        }
    }
    EXPECT_GT(taken, std::size_t{rounds} / 10);
    EXPECT_GT(weight, 0U);
}

} // namespace
