// Remote calls, and what the core knows of the calls that a server or this process offers.
#include <map>

#include "connection.h"
#include "values.h"

namespace zorpcore {

namespace {

// The connection's peer, kept for this thread until it asks for another one's.
Connection::Peer *keep_peer(const Connection &connection)
{
    // The raw pointers given out below stay valid through this reference, even if the connection
    // is closed meanwhile. They may dangle once the same thread asks for another connection's
    // peer, which takes this one's place.
    thread_local std::shared_ptr<Connection::Peer> peer;
    if (peer != connection.peer()) peer = connection.peer();
    return peer.get();
}

Connection::Peer *peer_of(std::int32_t number)
{
    const auto connection = Connection::find(number);
    return connection ? keep_peer(*connection) : nullptr;
}

Connection::Peer *peer_of(TessaryServerHandle *handle)
{
    // Another thread may be storing a new uid in the handle, so it is loaded atomically. Relaxed
    // order suffices for the number alone; it says nothing about the handle's other fields.
    return handle ? peer_of(std::atomic_ref(handle->uid).load(std::memory_order_relaxed)) : nullptr;
}

struct ServedCalls {
    std::mutex lock;
    // std::less<> lets a lookup by string_view do without building a std::string.
    std::map<std::string, trpc_lpc_function, std::less<>> by_name;
};
ServedCalls &served_calls()
{
    static ServedCalls *const calls = new ServedCalls; // never destroyed, like all that calls need
    return *calls;
}

} // namespace

} // namespace zorpcore

using namespace zorpcore;

int32 tessary_trpc_io_initialize(const char *host, int32 port, int32 *version, int32 timeout, int32, int32 tls_mode)
{
    // The version goes both ways: the caller's value is handed to open, and what open leaves in
    // agreed is written back only on success. After a failure the caller's version is unchanged.
    int32 agreed = version ? *version : 0;
    try {
        // Thrown so that a missing host takes the same way out as a refusal by open: as a code in
        // place of the connection's number.
        if (!host) throw Refusal{ZORPCORE_HOST_NOT_FOUND};
        const auto connection = Connection::open(host, port, tls_mode != 0, agreed, in_seconds(timeout));
        if (version) *version = agreed;
        return connection->number();
    } catch (const Refusal &refusal) {
        return refusal.code;
    } catch (const std::exception &) {
        return ZORPCORE_SYSTEM_ERROR; // no memory, or no thread
    }
}

void tessary_trpc_io_disconnect(int32 uid) { Connection::close(uid); }

zorpcore_cipher *tessary_get_fish_state_out(int32 uid)
{
    Connection::Peer *const peer = peer_of(uid);
    // The cipher belongs to the peer, not to the caller, who must not free it and may use it only
    // on this thread until it asks for another connection's peer.
    return peer ? &peer->out : nullptr;
}

zorpcore_cipher *tessary_get_fish_state_in(int32 uid)
{
    Connection::Peer *const peer = peer_of(uid);
    return peer ? &peer->in : nullptr;
}

int32 tessary_get_connection_address(int32 uid, struct sockaddr **address, socklen_t *length)
{
    // The address given out lies inside the peer as well and lives as long as this thread keeps
    // it.
    Connection::Peer *const peer = peer_of(uid);
    if (!peer || !address || !length) return ZORPCORE_NO_CONNECTION;
    *address = reinterpret_cast<sockaddr *>(&peer->address);
    *length = peer->address_size;
    return 0;
}

int32 init_he_is_me(TessaryServerHandle *handle)
{
    const Connection::Peer *const peer = peer_of(handle);
    // An unknown connection counts as not on this host, so 0 doesn't prove that the server is
    // elsewhere.
    return peer && peer->on_this_host;
}

int32 tessary_is_tls(TessaryServerHandle *handle)
{
    const Connection::Peer *const peer = peer_of(handle);
    return peer && peer->tls;
}

int32 check_monitor_host_status(int32 uid)
{
    const auto connection = Connection::find(uid);
    return connection && !connection->lost() ? connection->status() : 0; // nobody would hear of its waking
}

int32 trpc_call(int32 uid, const char *name, const char *request, int32 length, const char *, char **reply, int32 version,
                int32 major, int32 minor, int32 total_timeout, int32 idle_timeout, int32 bulk, const char *fingerprint,
                TessaryNBTicket *ticket, const char *)
{
    // Cleared first, so that the caller finds null rather than an old pointer after each early
    // return, and after a one-way call too.
    if (reply) *reply = nullptr;
    if (!name || length < 0 || (length > 0 && !request)) return ZORPCORE_MALFORMED;
    const auto connection = Connection::find(uid);
    if (!connection) return ZORPCORE_NO_CONNECTION;
    const bool unless_silent = bulk == ZORPCORE_UNLESS_SILENT;
    // A call of this kind may not wait in silence for longer than longest_silence: an idle timeout
    // of 0 or less becomes that limit, and a longer one is cut down to it.
    if (unless_silent) idle_timeout = idle_timeout < 1 ? longest_silence : std::min(idle_timeout, longest_silence);

    protocol::Call call{.name = name,
                        .fingerprint = fingerprint ? fingerprint : "",
                        .version = version,
                        .major = major,
                        .minor = minor,
                        .one_way = unless_silent ? connection->keeps_silent() : bulk != ZORPCORE_AWAITED,
                        .request = {request, static_cast<std::size_t>(length)}};
    const Connection::Limits limits{total_timeout, idle_timeout, ticket, unless_silent || call.fingerprint.empty()};
    try {
        // The texts of service calls are secrets, some of them.
        Bytes sealed;
        if (!fingerprint && length > 0) {
            // A null fingerprint marks a service call. Its request is sealed here and replaces the
            // plain one; an empty result means that sealing failed, and then nothing is sent.
            sealed = connection->peer()->out.cipher->seal(call.request);
            if (sealed.empty()) return ZORPCORE_MALFORMED;
            call.request = sealed;
        }
        if (call.one_way) {
            const int32 code = connection->push(call, limits);
            // Success is reported as ZORPCORE_ONE_WAY rather than 0, so the caller can tell that
            // there is no reply to read.
            return code == 0 ? ZORPCORE_ONE_WAY : code;
        }
        HeapBlock answer;
        const int32 code = connection->call(call, limits, answer);
        keep_peer(*connection); // a progress callback may have asked for another, and the reply is yet to be read
        // The block passes to the caller whatever the code is, so a failed call may come with a
        // reply too, and that has to be released as well.
        if (reply) *reply = answer.release();
        return code;
    } catch (const std::bad_alloc &) {
        return ZORPCORE_MALFORMED;
    }
}

int32 trpc_keeps_silent(int32 uid, int64 since)
{
    const auto connection = Connection::find(uid);
    // since is a bare count of Clock's own ticks, not of seconds or milliseconds. An unknown
    // connection gives 0.
    return connection && connection->keeps_silent(Clock::time_point(Clock::duration(since)));
}

TessaryResult tessary_client_trpc_map_return_codes(int32 code, TessaryServerHandle *, const char *)
{
    // Two codes pass through with their own numbers, since callers must tell them apart from plain
    // success or failure. Other negative codes become protocol errors, and what remains counts as
    // success.
    switch (code) {
    case ZORPCORE_NO_CONNECTION:
    case ZORPCORE_CONNECTION_LOST: return TESSARY_RESULT_CONNECTION_FAILED;
    case ZORPCORE_NOT_SENT:
    case ZORPCORE_NO_REPLY: return TESSARY_RESULT_TIMEOUT;
    case ZORPCORE_CANCELLED: return TESSARY_RESULT_CANCELED;
    case ZORPCORE_UNKNOWN_CALL: return TESSARY_RESULT_FUNCTION_NOT_AVAILABLE;
    case ZORPCORE_ONE_WAY:
    case ZORPCORE_BAD_COUNT: return static_cast<TessaryResult>(code);
    default: return code < 0 ? TESSARY_RESULT_PROTOCOL_ERROR : TESSARY_RESULT_OK;
    }
}

// The server lists its calls as a row of texts: each call's fingerprint, then its interface's.
void trpc_client_add_fingerprints(TessaryServerHandle *handle, const char *reply)
{
    Connection::Peer *const peer = peer_of(handle);
    if (!peer || !reply) return;
    // The reply starts with the length of what follows, so a length of 60 means 64 bytes in all.
    // The caller must hand over a complete body, as its real size isn't known here.
    const std::size_t size = sizeof(std::uint32_t) + load<std::uint32_t>(reply);
    const auto values = read_body({reply, size}, peer->in.cipher.get());
    // Anything but a single array is ignored, and the fingerprints known so far stay.
    if (!values || values->size() != 1 || values->front().kind != Value::Kind::array) return;
    const std::vector<Value> &texts = values->front().items;
    const std::lock_guard lock(peer->lock);
    // The texts are taken in pairs, and an odd one at the end is left out: of five, 0 with 1 and 2
    // with 3 are stored. A call listed again gets the later interface fingerprint.
    for (std::size_t i = 0; i + 1 < texts.size(); i += 2) peer->fingerprints[texts[i].text] = texts[i + 1].text;
}

int32 trpc_client_fingerprint_lookup(TessaryServerHandle *handle, const char *call, const char *interface)
{
    Connection::Peer *const peer = peer_of(handle);
    // There are three answers: -2 when the call isn't known, 1 when its interface's fingerprint is
    // the one given, 0 when it differs. A caller testing only for non-zero would mix up the first
    // two.
    if (!peer || !call || !interface) return -2;
    const std::lock_guard lock(peer->lock);
    const auto found = peer->fingerprints.find(call);
    if (found == peer->fingerprints.end()) return -2;
    return found->second == interface;
}

trpc_lpc_function trpc_lpc_lookup(const char *name)
{
    // The lock covers the lookup only. The function is run by the caller after it is released, so
    // it may itself look up or register calls.
    const std::lock_guard lock(served_calls().lock);
    const auto found = served_calls().by_name.find(std::string_view(name ? name : ""));
    return found == served_calls().by_name.end() ? nullptr : found->second;
}

void trpc_lpc_register(const char *name, trpc_lpc_function function)
{
    if (!name) return;
    const std::lock_guard lock(served_calls().lock);
    // A null function withdraws the name, and a second registration replaces the first.
    if (function)
        served_calls().by_name[name] = function;
    else
        served_calls().by_name.erase(name);
}

void tessary_core_heap_enable_lpc(void) {} // the served functions of this process use the same heap already

void tessary_core_redirect_localhost(const char **, int32 *) {} // a server on this host is reached like any other
