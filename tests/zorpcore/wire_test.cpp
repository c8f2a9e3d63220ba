// The cipher between client and server, and bodies read without their format.
#include <gtest/gtest.h>

#include <set>
#include <thread>

#include "values.h"

using namespace zorpcore;
using namespace std::string_view_literals;

namespace {

// Each side seals with its out cipher and opens with its in cipher. Sealing "secret" gives 6 + 24
// = 30 bytes and the empty text 24, so the inner loop also covers a message that is nothing but
// number and tag.
TEST(Cipher, OpensOnlyWhatTheOtherSideSealedForThisDirection)
{
    const KeyExchange client;
    const KeyExchange server;
    const auto ours = client.agree(server.public_key(), KeyExchange::Side::client);
    const auto theirs = server.agree(client.public_key(), KeyExchange::Side::server);
    ASSERT_TRUE(ours && theirs);
    for (const std::string_view text : {"secret"sv, ""sv}) {
        const Bytes sealed = ours->out->seal(text);
        EXPECT_EQ(theirs->in->open(sealed), Bytes(text.begin(), text.end()));
        EXPECT_FALSE(ours->in->open(sealed)); // thrown back at its sender
        // Each position is tried twice: once with its lowest bit flipped, once with the message
        // cut off just before it. Neither may open, whether the damage hits the number, the text
        // or the tag.
        for (std::size_t i = 0; i < sealed.size(); ++i) {
            Bytes bent = sealed;
            bent[i] ^= 1;
            EXPECT_FALSE(theirs->in->open(bent)) << i;
            EXPECT_FALSE(theirs->in->open(View(sealed).first(i))) << i;
        }
    }
    // With such a key everybody would know the secret.
    EXPECT_FALSE(client.agree(protocol::PublicKey{}, KeyExchange::Side::client));
}

TEST(Cipher, NeverUsesANonceTwice)
{
    Cipher cipher(Cipher::Key{});
    // The four vectors exist before any thread starts, so the references the threads hold stay
    // valid. Each thread fills only its own, and that one is read after the join.
    std::vector<std::vector<Bytes>> sealed(4);
    std::vector<std::thread> threads;
    for (auto &mine : sealed)
        threads.emplace_back([&] {
            for (int i = 0; i < 1000; ++i) mine.push_back(cipher.seal("the same"sv));
        });
    std::set<Bytes> different;
    for (std::size_t i = 0; i < threads.size(); ++i) {
        threads[i].join();
        // Key and text are the same throughout, so a number used twice would give two equal
        // messages, which the set would merge into fewer than 4 × 1000.
        different.insert(sealed[i].begin(), sealed[i].end());
    }
    EXPECT_EQ(different.size(), 4000U);
}

TEST(Values, ABodyDoesNotUnfoldIntoEndlessMemory)
{
    Bytes body = write_body({Value::array({Value::of(true)})}, nullptr, false);
    const std::uint32_t count = 100u << 20;
    // One zero byte is added for each element claimed beyond the first, so the count of
    // 104,857,600 isn't refused merely for lack of input. The length at the front leaves out its
    // own four bytes, hence the 4 subtracted below.
    body.resize(body.size() + count - 1);
    store(&body[6], count);
    store(body.data(), static_cast<std::uint32_t>(body.size() - 4));
    EXPECT_FALSE(read_body(body, nullptr));
}

} // namespace
