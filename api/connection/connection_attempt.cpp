// One attempt to connect: from an application's settings to a handle that is ready for its calls.
#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <optional>
#include <string>

#include "api/connection/connection.h"
#include "api/connection/connection_record.h"
#include "api/connection/debug_trace.h"
#include "api/shared/results.h"
#include "layers.h"
#include "services/call_terms.h"
#include "services/original.h"

namespace zorp10 {
namespace {

constexpr int32 newest_version = 20;
constexpr int32 default_port = 8021;
constexpr int32 tls_ports = 10000; // a server's TLS port lies so far above its plain one

enum Tls : int32 { plain, required, optional };

// The port that the environment sets for every connection of this process; 0: none.
int32 port_of_environment()
{
    static const int32 port = [] {
        const char *text = std::getenv("TRPCPORT");
        if (!text) text = std::getenv("TRPC_PORT");
        const std::string_view digits(text ? text : "");
        int32 number = 0;
        const auto [end, error] = std::from_chars(digits.begin(), digits.end(), number);
        return error == std::errc() && end == digits.end() ? std::max(number, 0) : 0;
    }();
    return port;
}

class Attempt {
public:
    Attempt(const Connecting &connecting, TessaryServerHandle *handle);
    ~Attempt();
    Attempt(const Attempt &) = delete;
    Attempt &operator=(const Attempt &) = delete;

    TessaryResult run();

private:
    void read_protocol();
    void choose_port();
    bool is_kind(std::initializer_list<const char *> kinds) const;

    void reset_handle();
    int32 open_transport(int32 &version);
    int32 open_transport_once(int32 &version);
    TessaryResult set_up(int32 uid, int32 version);
    bool ask_for_encryption();
    bool passes_probes();
    bool is_too_old(int32 version) const;
    TessaryResult finish();
    void close();

    const Connecting &connecting_;
    const ConnectSettings &settings_ = connecting_.settings;
    TessaryServerHandle *const handle_;
    const int32 limit_ = patience_of(settings_.timeout_seconds);
    const CallTerms terms_{handle_, {.seconds = limit_, .sets_up = true}};

    const char *host_ = settings_.hostname;
    int32 port_ = settings_.port;
    Tls tls_ = plain;
    std::optional<std::string> kind_; // the protocol without what it says of TLS
    ServerTraits traits_;
};

Attempt::Attempt(const Connecting &connecting, TessaryServerHandle *handle) : connecting_(connecting), handle_(handle)
{
    read_protocol();
    tessary_core_redirect_localhost(&host_, &port_);
    choose_port();
}

Attempt::~Attempt()
{
    if (host_ != settings_.hostname) tessary_core_free(const_cast<char *>(host_));
}

void Attempt::read_protocol()
{
    if (!settings_.protocol) return;
    kind_ = settings_.protocol;
    const std::pair<const char *, Tls> suffixes[] = {{"/sslopt", optional}, {"/ssl", required}};
    for (const auto &[suffix, tls] : suffixes) {
        const std::size_t at = kind_->find(suffix);
        if (at == kind_->npos) continue;
        kind_->resize(at);
        tls_ = tls;
        return;
    }
}

void Attempt::choose_port()
{
    if (port_ < 0) port_ = tls_ == plain ? default_port : default_port + tls_ports;
    if (port_of_environment() == 0) return;
    tessary_trace1(__FILE__, __LINE__, "env var override: using trpc port %d (instead of %d)\n", port_of_environment(), port_);
    port_ = port_of_environment();
}

bool Attempt::is_kind(std::initializer_list<const char *> kinds) const
{
    return kind_ && std::ranges::any_of(kinds, [this](const char *kind) { return nullok_strcasecmp(kind_->c_str(), kind) == 0; });
}

TessaryResult failure_of(int32 core_code)
{
    switch (core_code) {
    case 0: return TESSARY_RESULT_GENERAL_FAILURE;
    case ZORPCORE_HOST_NOT_FOUND: return TESSARY_RESULT_HOST_NOT_FOUND;
    case ZORPCORE_SYSTEM_ERROR: return TESSARY_RESULT_SYSTEM_ERROR;
    case ZORPCORE_REFUSED: return TESSARY_RESULT_ACCESS_DENIED;
    default: return TESSARY_RESULT_CONNECTION_FAILED;
    }
}

TessaryResult Attempt::run()
{
    reset_handle();
    int32 version = settings_.trpc_version;
    if (version > newest_version)
        tessary_trace1(__FILE__, __LINE__, "WARNING: user requested trpc version %d, but I only know about %d\n", version,
                       newest_version);
    if (version == 0 || version > newest_version) version = -1;
    const bool known = !kind_ || is_kind({"trpc", "fulltrpc", "fulltrpcorrqm", "plq4"});
    const int32 uid = known ? open_transport(version) : ZORPCORE_NO_CONNECTION;
    if (uid <= 0) {
        DEBUG_TRACE("CHECKPOINT 7...\n");
        return failure_of(uid);
    }
    const CallTerms over_this_one(handle_, {.connection = uid}); // an application's own handle may soon have another
    const TessaryResult result = set_up(uid, version);
    if (failed(result)) close();
    return result;
}

// A caller's own record may hold anything. One that an automatic connection keeps is in use.
void Attempt::reset_handle()
{
    DEBUG_TRACE("CHECKPOINT 0...\n");
    if (!connecting_.record) {
        tessary_cut_off_copies(handle_); // it may have lost a connection and never been disconnected
        *handle_ = {};
        handle_->uid = -31;
        handle_->timeout_seconds = settings_.timeout_seconds;
        handle_->last_call = "INIT_connect...";
        handle_->encrypted = 1;
    }
    write(handle_->trpc_version, -1);
    write(handle_->use_lpc, 0);
    write(handle_->self, handle_);
}

// Gives a connection number, or the core's code for its failure.
int32 Attempt::open_transport(int32 &version)
{
    const int32 uid = open_transport_once(version);
    if (uid != ZORPCORE_VERSION_NOT_AGREED) return uid;
    version = 0;
    return open_transport_once(version);
}

int32 Attempt::open_transport_once(int32 &version)
{
    int32 agreed = version;
    int32 uid = tessary_trpc_io_initialize(host_, port_, &agreed, limit_, 0, tls_);
    DEBUG_TRACE("CHECKPOINT 1a (uid=%d)...\n", uid);
    if (uid <= 0 && tls_ == optional) {
        tls_ = plain;
        if (port_ > tls_ports) port_ -= tls_ports;
        agreed = version;
        uid = tessary_trpc_io_initialize(host_, port_, &agreed, limit_, 0, tls_);
        DEBUG_TRACE("CHECKPOINT 1b (uid=%d)...\n", uid);
    }
    if (uid > 0) version = agreed;
    return uid;
}

TessaryResult Attempt::set_up(int32 uid, int32 version)
try {
    DEBUG_TRACE("CHECKPOINT 2...\n");
    write(handle_->trpc_version, version);
    tessary_set_connection(handle_, uid);
    if (connecting_.record) change_state(connecting_.record, not_ready);
    DEBUG_TRACE("CHECKPOINT 3...\n");
    // Later the handle has the name that the server knows, or what INIT_reviseConnection has put in its place.
    if (!connecting_.connected_before &&
        !set_login(handle_, settings_.username ? settings_.username : "guest", settings_.password ? settings_.password : ""))
        return TESSARY_RESULT_CONNECTION_FAILED;
    DEBUG_TRACE("CHECKPOINT 4...\n");
    tessary_init_packager(handle_, connecting_.record);

    if (!ask_for_encryption()) return TESSARY_RESULT_CONNECTION_FAILED;
    DEBUG_TRACE("CHECKPOINT 5...\n");
    if (!passes_probes() || is_too_old(version)) return TESSARY_RESULT_CONNECTION_FAILED;
    DEBUG_TRACE("CHECKPOINT 7...\n");
    const TessaryResult result = log_in(connecting_, handle_);
    return failed(result) ? result : finish();
} catch (const std::bad_alloc &) {
    return TESSARY_RESULT_SYSTEM_ERROR; // like any failure, it has to close the transport
}

// What the application switched on with INIT_encrypt holds for the next connection too. False: the server refuses.
bool Attempt::ask_for_encryption()
{
    if (connecting_.record && read(handle_->encrypted)) return !failed(trpc_blocking_INIT_encrypt(handle_, connecting_.ticket));
    if (read(handle_->trpc_version) >= 12) write(handle_->encrypted, 0);
    return !read(handle_->encrypted) || con_seal_events(read(handle_->uid), 1) >= 0; // older versions begin encrypted
}

bool Attempt::passes_probes()
{
    const bool full = is_kind({"fulltrpc", "fulltrpcorrqm", "plq4"});
    const bool passed =
        (!full || test_full_trpc_support(handle_, kind_->c_str(), traits_)) && always_check_certain_features(handle_, traits_);
    DEBUG_TRACE("CHECKPOINT 6...\n");
    return passed;
}

bool Attempt::is_too_old(int32 version) const
{
    const bool requested = settings_.trpc_version > 0 && settings_.trpc_version <= newest_version;
    return !requested && version < 11 && !is_kind({"trpc", "fulltrpc"});
}

TessaryResult Attempt::finish()
{
    DEBUG_TRACE("CHECKPOINT 12...\n");
    tshx *const record = take_record(handle_, host_, kind_ ? kind_->c_str() : nullptr, connecting_.record, port_);
    if (!record) return TESSARY_RESULT_GENERAL_FAILURE;
    write(record->custom_impose, read(handle_->trpc_version) > 13 ? 1 : traits_.custom_impose);
    write(record->rip_hold_new_job, traits_.rip_hold_new_job);
    write(record->archive_workaround, traits_.archive_workaround);
    write(record->event_con_handle, -1);
    write(record->event_channel_ready, 0);
    const TessaryResult introduced = introduce_application(connecting_, handle_, record, port_);
    if (failed(introduced)) return introduced;
    tessary_renew_interests(handle_);
    change_state(record, connected); // from here on the application's calls are let through, too
    return TESSARY_RESULT_OK;
}

void Attempt::close()
{
    if (connecting_.record)
        init_do_the_core_disconnect(handle_, connecting_.record, 0);
    else
        end_failed_connection(handle_);
}

} // namespace

TessaryResult init_connect_once(const Connecting &connecting)
{
    const ConnectSettings &settings = connecting.settings;
    DEBUG_TRACE("init_connect_once: to [%s:%d] from (app %s/key %s/user %s)\n", settings.hostname, settings.port,
                settings.application_name, "********", settings.username);
    if (connecting.handle && (is_copy(connecting.handle) || tessary_check_for_existing_server_handle(connecting.handle))) {
        tessary_trace1(__FILE__, __LINE__, "ERROR: tessary server handle is already in use\n");
        return TESSARY_RESULT_INVALID_HANDLE;
    }
    std::unique_ptr<TessaryServerHandle, CoreFree> made;
    if (!connecting.handle) {
        write(*connecting.handle_out, nullptr);
        made.reset(static_cast<TessaryServerHandle *>(tessary_core_calloc(1, sizeof(TessaryServerHandle))));
        if (!made) return TESSARY_RESULT_GENERAL_FAILURE;
    }

    const TessaryResult result = Attempt(connecting, made ? made.get() : connecting.handle).run();
    DEBUG_TRACE("CHECKPOINT 17 (result=%d)...\n", result);
    // No sooner: a failure would free it under the threads that have seen it, and their disconnect under the attempt.
    if (made && !failed(result)) std::atomic_ref(*connecting.handle_out) = made.release();
    return result;
}

} // namespace zorp10
