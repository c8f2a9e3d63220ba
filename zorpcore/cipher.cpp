/*
 * Seals and opens messages with ChaCha20-Poly1305 and agrees on the keys for it by X25519 and
 * HKDF. Both ways through a cipher run start, run and finish in this order on one context per
 * thread, with the tag fetched after sealing or set before opening. A key exchange turns the
 * shared secret into two keys, one for each direction, and wraps each in a cipher of its own.
 * Failures of OpenSSL come back as false, null or an empty result, not as exceptions.
 */
#include "cipher.h"

#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/kdf.h>
#include <openssl/params.h>

#include "openssl_errors.h"

namespace zorpcore {

namespace {

// A sealed message: the nonce's 64-bit number, the enciphered bytes, the tag.
constexpr std::size_t number_size = 8;
constexpr std::size_t tag_size = 16;
static_assert(Cipher::overhead == number_size + tag_size);

// Makes a deleter type out of a free function, so that the unique_ptrs below need not store a
// function pointer.
template <auto release>
struct Release {
    template <class Object>
    void operator()(Object *object) const
    {
        release(object);
    }
};
using Context = std::unique_ptr<EVP_CIPHER_CTX, Release<EVP_CIPHER_CTX_free>>;
using KeyContext = std::unique_ptr<EVP_PKEY_CTX, Release<EVP_PKEY_CTX_free>>;
using KeyPair = std::unique_ptr<EVP_PKEY, Release<EVP_PKEY_free>>;
using Kdf = std::unique_ptr<EVP_KDF, Release<EVP_KDF_free>>;
using KdfContext = std::unique_ptr<EVP_KDF_CTX, Release<EVP_KDF_CTX_free>>;

unsigned char *octets(char *bytes) { return reinterpret_cast<unsigned char *>(bytes); }
const unsigned char *octets(const char *bytes) { return reinterpret_cast<const unsigned char *>(bytes); }

// Looking the algorithm up and making a context cost more than sealing a text, so each thread keeps its context.
Context make_context()
{
    const OwnErrors errors; // OpenSSL may be set up without this algorithm
    static const EVP_CIPHER *const algorithm = EVP_CIPHER_fetch(nullptr, "ChaCha20-Poly1305", nullptr);
    Context context(EVP_CIPHER_CTX_new());
    // Only the algorithm is set here; key and nonce follow with each message.
    if (!algorithm || !context || EVP_CipherInit_ex2(context.get(), algorithm, nullptr, nullptr, 1, nullptr) != 1) return nullptr;
    return context;
}

EVP_CIPHER_CTX *start(const Cipher::Key &key, const char *number, bool seal)
{
    // A context that couldn't be made stays null for the life of the thread, and each later start
    // on it fails. As the context is shared, a message must be finished before the next one is
    // started on the same thread.
    thread_local const Context context = make_context();
    unsigned char nonce[12] = {};
    // The nonce is the 8-byte number followed by four zero bytes. Only the number travels with the
    // message; the other side fills up the rest in the same way.
    std::memcpy(nonce, number, number_size);
    // The null algorithm keeps the one chosen in make_context, so only key, nonce and direction
    // change.
    if (!context || EVP_CipherInit_ex2(context.get(), nullptr, octets(key.data()), nonce, seal, nullptr) != 1) return nullptr;
    return context.get();
}

bool run(EVP_CIPHER_CTX *context, View from, char *to)
{
    int written = 0;
    // An empty text has nothing to encipher, but finish still makes or checks its tag.
    return from.empty() ||
           EVP_CipherUpdate(context, octets(to), &written, octets(from.data()), static_cast<int>(from.size())) == 1;
}

bool finish(EVP_CIPHER_CTX *context)
{
    unsigned char nothing[16];
    int written = 0;
    // This cipher holds no bytes back, so nothing is written here. When opening, this is the step
    // that compares the tag, and without it altered bytes would pass.
    return EVP_CipherFinal_ex(context, nothing, &written) == 1;
}

std::optional<Cipher::Key> derive(View secret, View salt, std::string_view direction)
{
    const Kdf hkdf(EVP_KDF_fetch(nullptr, "HKDF", nullptr));
    const KdfContext context(EVP_KDF_CTX_new(hkdf.get()));
    // Without the algorithm there is no context either, so one check covers both.
    if (!context) return std::nullopt;
    const auto octet_string = [](const char *name, View bytes) {
        // OSSL_PARAM has no const pointers, but inputs are only read through them. They are not
        // copied, so secret, salt and direction must last until the derivation below.
        return OSSL_PARAM_construct_octet_string(name, const_cast<char *>(bytes.data()), bytes.size());
    };
    char digest[] = "SHA256";
    const OSSL_PARAM parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, digest, 0),
                                     octet_string(OSSL_KDF_PARAM_KEY, secret), octet_string(OSSL_KDF_PARAM_SALT, salt),
                                     octet_string(OSSL_KDF_PARAM_INFO, direction), OSSL_PARAM_construct_end()};
    Cipher::Key key;
    if (EVP_KDF_derive(context.get(), octets(key.data()), key.size(), parameters) != 1) return std::nullopt;
    return key;
}

} // namespace

bool Cipher::seal(View plain, char *to)
{
    if (plain.size() > protocol::max_payload) return false;
    // The atomic increment gives each message its own number even when threads seal at once, and
    // that is all it is for, so relaxed order is enough. A repeated nonce under one key would
    // break the encryption.
    store(to, next_nonce_.fetch_add(1, std::memory_order_relaxed));
    EVP_CIPHER_CTX *const context = start(key_, to, true);
    // The buffer needs 24 bytes more than the text. For "secret" the number takes bytes 0 to 7,
    // the enciphered text 8 to 13 and the tag 14 to 29. The tag exists only after finish.
    return context && run(context, plain, to + number_size) && finish(context) &&
           EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_GET_TAG, tag_size, to + number_size + plain.size()) == 1;
}

bool Cipher::open(View sealed, char *to) const
{
    if (sealed.size() < overhead || sealed.size() > protocol::max_payload) return false;
    // Of 30 sealed bytes, 6 remain between number and tag. The size check above keeps this
    // subtraction from wrapping round.
    const View body = sealed.subspan(number_size, sealed.size() - overhead);
    char *const tag = const_cast<char *>(sealed.last(tag_size).data()); // only read
    const OwnErrors errors; // the peer may have sent anything
    EVP_CIPHER_CTX *const context = start(key_, sealed.data(), false);
    // The text is written to the buffer before finish has checked the tag, so after false its
    // contents must not be used.
    return context && EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_TAG, tag_size, tag) == 1 && run(context, body, to) &&
           finish(context);
}

std::optional<std::span<char>> Cipher::open_in_place(std::span<char> sealed) const
{
    // The text takes the place of its own enciphered bytes, 8 bytes into the buffer, so nothing is
    // moved. Even a failed attempt may have overwritten them, and a second try on the same buffer
    // is pointless.
    if (sealed.size() < overhead || !open(sealed, sealed.data() + number_size)) return std::nullopt;
    return sealed.subspan(number_size, sealed.size() - overhead);
}

Bytes Cipher::seal(View plain)
{
    Bytes sealed(plain.size() + overhead);
    // Empty stands for failure without ambiguity, as even an empty text seals to 24 bytes.
    if (!seal(plain, sealed.data())) sealed.clear();
    return sealed;
}

std::optional<Bytes> Cipher::open(View sealed) const
{
    if (sealed.size() < overhead) return std::nullopt;
    Bytes plain(sealed.size() - overhead);
    if (!open(sealed, plain.data())) return std::nullopt;
    // An empty text that was opened is an empty vector, which is not the same as nullopt: callers
    // must test the optional, not the size.
    return plain;
}

KeyExchange::KeyExchange()
{
    const OwnErrors errors; // as for a context
    KeyPair key(EVP_PKEY_Q_keygen(nullptr, nullptr, "X25519"));
    std::size_t size = public_key_.size();
    // The key is handed over to the member, which the destructor frees, only when its public half
    // could be read. Otherwise agree finds no private key and returns nothing.
    if (key && EVP_PKEY_get_raw_public_key(key.get(), octets(public_key_.data()), &size) == 1) private_key_ = key.release();
}

KeyExchange::~KeyExchange() { EVP_PKEY_free(static_cast<EVP_PKEY *>(private_key_)); }

std::optional<CipherPair> KeyExchange::agree(const protocol::PublicKey &peer, Side side) const
{
    if (!private_key_) return std::nullopt;
    const OwnErrors errors; // the peer may have sent anything
    const KeyPair peer_key(EVP_PKEY_new_raw_public_key(EVP_PKEY_X25519, nullptr, octets(peer.data()), peer.size()));
    const KeyContext context(EVP_PKEY_CTX_new(static_cast<EVP_PKEY *>(private_key_), nullptr));
    std::array<char, 32> secret;
    std::size_t size = secret.size();
    if (!peer_key || !context || EVP_PKEY_derive_init(context.get()) != 1 ||
        EVP_PKEY_derive_set_peer(context.get(), peer_key.get()) != 1 ||
        EVP_PKEY_derive(context.get(), octets(secret.data()), &size) != 1)
        return std::nullopt;

    // Both public keys go into the salt, so that the keys belong to this one exchange.
    const bool client = side == Side::client;
    Bytes salt;
    Writer writer(salt);
    // The client's key comes first on both sides, whichever side is computing. In the order "mine,
    // then the peer's" the salts would differ, and so would the keys.
    writer.raw(client ? public_key_ : peer);
    writer.raw(client ? peer : public_key_);
    const auto to_server = derive(secret, salt, "to the server");
    const auto to_client = derive(secret, salt, "to the client");
    if (!to_server || !to_client) return std::nullopt;
    // What the client sends with, the server receives with. Both directions may count through the
    // same numbers, because their keys differ; for the same reason a side can't open its own
    // messages sent back to it.
    const auto out = std::make_shared<Cipher>(client ? *to_server : *to_client);
    const auto in = std::make_shared<Cipher>(client ? *to_client : *to_server);
    return CipherPair{out, in};
}

} // namespace zorpcore
