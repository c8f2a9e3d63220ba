// What a server is asked while a connection to it is set up: the services and features it has, whether it lets the user in, and
// to take note of the application.
#include <cstdlib>
#include <cstring>
#include <string>

#include "api/connection/connection.h"
#include "api/connection/debug_trace.h"
#include "api/connection/service_call.h"
#include "api/shared/credentials.h"
#include "api/shared/fallback.h"
#include "api/shared/features.h"
#include "api/shared/local_files.h"
#include "api/shared/outcome.h"
#include "api/shared/owned.h"
#include "api/shared/session.h"
#include "api/shared/texts.h"
#include "layers.h"
#include "services/call_terms.h"

namespace zorp10 {
namespace {

constexpr char masked[] = "********"; // in traces, whatever the text
constexpr int32 login_seconds = 128;  // whatever the connect allows: the server may have to ask a directory

// A service that refuses us is there all the same.
bool offers(const char *call, const Session &session)
{
    const TessaryResult result = session.result();
    const bool missing = is_not_offered(result);
    if (missing) tessary_trace1(__FILE__, __LINE__, "FULLTRPC: %s missing\n", call);
    return !missing;
}

bool offers(const char *call, TessaryServerHandle *handle, Session::Open *open, Session::Close *close)
{
    return offers(call, Session(handle, open, close));
}

bool offers_printing(TessaryServerHandle *handle)
{
    const char *const probe = "mossgale";
    const auto open = [&](TessarySessionHandle *session) {
        return trpc_physical_trpc_blocking_DL_openSession(handle, "hold", probe, probe, probe, probe, session, nullptr);
    };
    return offers("DL_openSession", Session(open, DL_cancel));
}

bool tells_of_itself(TessaryServerHandle *handle)
{
    Owned<TessaryServerInfo, SERVER_freeInfo> info;
    const bool told = !failed(SERVER_getInfo(handle, info.out(), nullptr));
    if (!told) tessary_trace1(__FILE__, __LINE__, "FULLTRPC: SERVER_getInfo missing\n");
    return told;
}

// One kind of device speaks less than it says.
bool has_full_device(TessaryServerHandle *handle)
{
    Owned<TessaryDeviceInfo, DEV_freeInfo> info;
    const bool told = !failed(DEV_getInfo(handle, 0, info.out(), nullptr));
    if (!told) tessary_trace1(__FILE__, __LINE__, "FULLTRPC: DEV_getInfo missing\n");
    const std::string_view name(info && info->device_name ? info->device_name : "");
    const std::string_view pretty_name(info && info->pretty_name ? info->pretty_name : "");
    const bool less = name.starts_with("clci") && pretty_name == "2000";
    return told && !less;
}

// What the server says of them holds for as long as the connection.
Features features_to_keep(TessaryServerHandle *handle)
{
    const WholeAnswers whole;
    return Features(handle);
}

} // namespace

bool test_full_trpc_support(TessaryServerHandle *handle, const char *protocol, ServerTraits &traits)
{
    if (read(handle->trpc_version) < 11) return false;
    const TessaryResult ready = INIT_serverIsReady(handle, nullptr);
    if (ready == TESSARY_RESULT_BUSY) tessary_trace1(__FILE__, __LINE__, "FULLTRPC: server is not finished starting yet.\n");
    if (failed(ready)) return false;

    if (!offers("JOBM_openSession", handle, JOBM_openSession, JOBM_closeSession) ||
        !offers("ACCT_openSession", handle, ACCT_openSession, ACCT_closeSession) ||
        !offers("FONT_openSession", handle, FONT_openSession, FONT_closeSession) || !offers_printing(handle) ||
        !tells_of_itself(handle) || !has_full_device(handle))
        return false;

    const Features features = features_to_keep(handle);
    if (failed(features.result())) {
        tessary_trace1(__FILE__, __LINE__, "FULLTRPC: FEAT_getFeatureList returns error %d\n", features.result());
        return false;
    }
    traits.custom_impose = features.has("CustomImpose");
    return std::strcmp(protocol, "plq4") != 0 || features.has("VUSK_CODEBASE", "yes");
}

bool always_check_certain_features(TessaryServerHandle *handle, ServerTraits &traits)
{
    const Features features = features_to_keep(handle);
    if (failed(features.result())) {
        tessary_trace1(__FILE__, __LINE__, "INIT (ACCF): FEAT_getFeatureList returns error %d\n", features.result());
        return features.result() == TESSARY_RESULT_FUNCTION_NOT_AVAILABLE;
    }
    if (features.has("rip and hold generates new job", "no")) traits.rip_hold_new_job = 0;
    if (!features.has("FEAT_VKT_ARCHIVE_BUG_FIXED")) return true;
    if (!is_blank(std::getenv("TESSAMRY_ARCHIVE_WORKAROUND_FORCE")))
        to_standard_error("vkt archive bug workaround is not needed, but it is forced by env var\n");
    else
        traits.archive_workaround = 0;
    return true;
}

namespace {

// Puts the name under which the server's directory knows the user in the place of the one that the application gave.
void process_connection_username(TessaryServerHandle *handle)
{
    const Credentials credentials = credentials_of(handle);
    if (!credentials.username) return;
    std::string user = credentials.username.get();
    std::string domain;
    TessaryAuthType type = TESSARY_AUTH_TYPE_USER;
    const std::size_t separator = user.find("/:");
    if (separator != user.npos && separator > 0 && separator + 2 < user.size()) {
        domain = user.substr(0, separator);
        user.erase(0, separator + 2);
        type = TESSARY_AUTH_TYPE_LDAP;
    }
    const char *const domain_name = domain.empty() ? nullptr : domain.c_str();
    DEBUG_TRACE("process_connection_username: calling AUTH_getAuthIDEx: typei=[ %d ]  domain_name=[ %s ]  user_id=[ %s ]\n", type,
                domain_name, user.c_str());

    Text name;
    TessaryAuthType auth_type = TESSARY_AUTH_TYPE_NONE;
    const TessaryResult result =
        AUTH_getAuthIDEx(handle, user.c_str(), domain_name, type, nullptr, name.out(), &auth_type, nullptr);
    if (failed(result)) {
        tessary_trace1(__FILE__, __LINE__, "process_connection_username: AUTH_getAuthIDEx: result=[ %d ]\n", result);
    } else if (name) {
        set_login(handle, name.get(), credentials.password.get());
        DEBUG_TRACE("process_connection_username: resulting_name=[ %s ]  typeo=[ %d ]\n", name.get(), auth_type);
    }
}

// "guest" stands in for the name of a connection on which nobody logs in.
bool is_login(const ConnectSettings &settings, const char *username)
{
    return !is_blank(username) && (settings.username || std::strcmp(username, "guest") != 0);
}

TessaryResult result_of_login(int32 answer)
{
    constexpr int32 no_authentication = 7733;
    switch (answer) {
    case TESSARY_RESULT_FUNCTION_NOT_AVAILABLE: return TESSARY_RESULT_BUSY;
    case no_authentication: return TESSARY_RESULT_AUTH_NOT_AVAILABLE;
    default: return static_cast<TessaryResult>(answer);
    }
}

} // namespace

TessaryResult log_in(const Connecting &connecting, TessaryServerHandle *handle)
{
    if (!is_login(connecting.settings, credentials_of(handle).username.get())) return TESSARY_RESULT_OK;
    DEBUG_TRACE("INIT CHECKPOINT 8...\n");
    const CallTerms terms(handle, {.seconds = login_seconds});
    if (!connecting.connected_before) process_connection_username(handle);

    const Credentials credentials = credentials_of(handle);
    char *const username = credentials.username.get();
    char *const password = credentials.password.get();
    DEBUG_TRACE("calling AUTH_verifyPassword: [%s] [%s]...\n", username, masked);
    DEBUG_TRACE("INIT CHECKPOINT 9...\n");
    const auto verify = [&] { return AUTH_verifyPassword(handle, username, password, nullptr); };
    const auto verify_utf8 = [&] { return AUTH_verifyPasswordUTF8(handle, username, password, nullptr); };
    const TessaryResult answer = connecting.settings.utf8 ? with_fallback(verify_utf8, verify) : verify();
    DEBUG_TRACE("CHECKPOINT 10...\n");
    if (failed(answer))
        tessary_trace1(__FILE__, __LINE__, "AUTH_verifyPassword (%s,%s,%s): returned %d\n", connecting.settings.hostname,
                       username, masked, answer);
    return result_of_login(answer);
}

namespace {

// The last steps of the set-up. All are made, also after a failed one, and the last failure counts.
class Introduction {
public:
    Introduction(const Connecting &connecting, TessaryServerHandle *handle, tshx *record)
        : connecting_(connecting), handle_(handle), record_(record)
    {
    }

    void find_codebase();
    void name_application();
    void fetch_fingerprints();
    void await_status();
    TessaryResult result() const { return result_; }

private:
    int32 ask(const char *call, const char *text = nullptr)
    {
        return service_call(handle_, call, text, time_limit(handle_), connecting_.ticket);
    }
    int32 tell(const char *call, const char *text)
    {
        const int32 code = ask(call, text);
        if (code != 0) fail(code);
        return code;
    }
    void fail(int32 code) { result_ = code == ZORPCORE_NO_REPLY ? TESSARY_RESULT_TIMEOUT : TESSARY_RESULT_CONNECTION_FAILED; }

    const Connecting &connecting_;
    TessaryServerHandle *const handle_;
    tshx *const record_;
    TessaryResult result_ = TESSARY_RESULT_OK;
};

void Introduction::find_codebase()
{
    const int32 code = ask("query_ostrel_codebase");
    if (code == ZORPCORE_NO_REPLY) fail(code);
    write(record_->ostrel_codebase, code == 0);
    if (code == 0) write(record_->rip_hold_new_job, 0);
    DEBUG_TRACE("detected %sostrel based server\n", code == 0 ? "" : "non-");
}

void Introduction::name_application()
{
    const ConnectSettings &settings = connecting_.settings;
    if (const char *const name = settings.application_name ? settings.application_name : std::getenv("_")) {
        if (const int32 code = tell("trpc_set_application_name", name); code == 0)
            replace_text(record_->application_name, name);
        else
            tessary_trace1(__FILE__, __LINE__, "WARNING: trpc_set_application_name returns %d\n", code);
    }
    if (const char *const key = settings.application_key) {
        if (const int32 code = tell("trpc_set_application_key", key); code == 0)
            replace_text(record_->application_key, key);
        else
            DEBUG_TRACE("WARNING: trpc_set_application_key returns %d\n", code);
    }
    if (!settings.utf8) return;
    if (read(handle_->trpc_version) > 15 && tell("trpc_set_utf8_connection_version", "1") == 0)
        write(record_->utf8_connection, 1);
    write(record_->utf8_requested, 1);
}

void Introduction::fetch_fingerprints()
{
    CoreBlock list;
    // The list may take long, but not in silence: until it is there the application's calls don't get through, nor does a
    // disconnect of its own handle.
    const int32 idle_seconds = read(record_->idle_timeout_secs);
    const auto fetch = [&] {
        return service_call(handle_, "trpc_get_fingerprints", nullptr, 256, connecting_.ticket, &list, idle_seconds);
    };
    int32 code = fetch();
    if (code == ZORPCORE_NO_REPLY && keeps_silent(handle_)) code = fetch(); // it may only have stood still for some seconds
    DEBUG_TRACE("CHECKPOINT 14... (get_fingerprints r=%d)\n", code);
    if (code > 0) {
        DEBUG_TRACE("CHECKPOINT 16...\n");
        trpc_client_add_fingerprints(handle_, list.get());
        return;
    }
    DEBUG_TRACE("CHECKPOINT 15...\n");
    tessary_trace1(__FILE__, __LINE__, "INIT trpc_get_fingerprints: trpc_call returns error %d\n", code);
    if (code < 0) fail(code);
}

void Introduction::await_status()
{
    if (tessary_get_server_status_event(handle_, time_limit(handle_)) == 0) return;
    tessary_trace1(__FILE__, __LINE__, "INIT: tessary_get_server_status_event failed! (possible CON handshake timeout)\n");
    result_ = TESSARY_RESULT_TIMEOUT;
}

} // namespace

TessaryResult introduce_application(const Connecting &connecting, TessaryServerHandle *handle, tshx *record, int32 port)
{
    const int32 version = read(handle->trpc_version);
    Introduction introduction(connecting, handle, record);
    write(record->ostrel_codebase, 0);
    if (version > 15) introduction.find_codebase();
    DEBUG_TRACE("CHECKPOINT 13...\n");
    if (version > 12) introduction.name_application();
    introduction.fetch_fingerprints();
    if (version > 14 && port % 10000 == 8021) introduction.await_status();
    return introduction.result();
}

} // namespace zorp10
