// The cipher between a client and its server: an X25519 key exchange in the hello, then every sealed message by itself
// under ChaCha20-Poly1305 with a nonce of its own. All primitives are OpenSSL's.
#pragma once

#include <atomic>
#include <memory>

#include "protocol.h"

namespace zorpcore {

// Seals or opens the messages of one direction; any number of threads may use it at once.
class Cipher {
public:
    using Key = std::array<char, 32>;
    explicit Cipher(const Key &key) : key_(key) {}

    static constexpr std::size_t overhead = 24; // a sealed message is so much longer than the plain one

    Bytes seal(View plain); // empty on failure: a sealed message never is
    std::optional<Bytes> open(View sealed) const;

    // The same into the caller's memory, which has room for exactly the outcome. On failure it holds nothing of use.
    bool seal(View plain, char *to);
    bool open(View sealed, char *to) const;
    // The plain message takes the place of a part of the sealed one, with room behind it.
    std::optional<std::span<char>> open_in_place(std::span<char> sealed) const;

private:
    Key key_;
    std::atomic<std::uint64_t> next_nonce_{0};
};

struct CipherPair {
    std::shared_ptr<Cipher> out;
    std::shared_ptr<Cipher> in;
};

class KeyExchange {
public:
    enum class Side { client, server };

    KeyExchange();
    ~KeyExchange();
    KeyExchange(const KeyExchange &) = delete;
    KeyExchange &operator=(const KeyExchange &) = delete;

    const protocol::PublicKey &public_key() const { return public_key_; }
    std::optional<CipherPair> agree(const protocol::PublicKey &peer, Side side) const;

private:
    protocol::PublicKey public_key_{};
    void *private_key_ = nullptr; // an EVP_PKEY
};

} // namespace zorpcore
