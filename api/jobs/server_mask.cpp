#include "api/jobs/server_mask.h"

#include <map>
#include <mutex>
#include <set>

#include "api/shared/results.h"
#include "layers.h"
#include "services/call.h"
#include "services/call_terms.h"

namespace zorp10 {

// What the job subscriptions of one connection have in common.
struct ServerMask::Shared {
    std::mutex mutex; // held during the calls too, so that they reach the server in the order of the decisions
    int subscriptions = 0;
};

namespace {

struct Subscriptions {
    std::mutex mutex;
    std::map<const ServerMask *, TessaryServerHandle *> handles;
    // The numbers of the connections on which a mask may stand. It goes with its connection, but can outlast its subscription:
    // the server refuses to clear it when the application has been too quick in closing the session.
    std::set<int32> masked;
};

// Never destroyed: a subscription may run on while the process exits.
Subscriptions &all()
{
    static auto *const all = new Subscriptions;
    return *all;
}

// True: there was one already.
bool note_mask(int32 connection)
{
    const std::lock_guard held(all().mutex);
    return !all().masked.insert(connection).second;
}

bool is_masked(int32 connection)
{
    const std::lock_guard held(all().mutex);
    return all().masked.contains(connection);
}

void forget_mask(int32 connection)
{
    const std::lock_guard held(all().mutex);
    all().masked.erase(connection);
}

bool is_gone(int32 connection)
{
    sockaddr *address = nullptr;
    socklen_t length = 0;
    return tessary_get_connection_address(connection, &address, &length) < 0;
}

bool takes_masks(TessaryServerHandle *server)
{
    const int32 version = read(server->trpc_version);
    tshx *const record = tessary_get_tshx(server);
    return version >= 13 || (version == 12 && record && read(record->custom_impose));
}

} // namespace

void ServerMask::join(TessaryAttributes *filter)
{
    find_the_others();
    const std::lock_guard held(shared_->mutex);
    const bool is_alone = ++shared_->subscriptions == 1;
    if (is_alone && filter)
        set(filter);
    else
        clear();
}

ServerMask::~ServerMask()
{
    if (!shared_) return;
    {
        const std::lock_guard held(shared_->mutex);
        clear();
        --shared_->subscriptions;
    }
    const std::lock_guard held(all().mutex);
    all().handles.erase(this);
    std::erase_if(all().masked, is_gone);
}

void ServerMask::find_the_others()
{
    const std::lock_guard held(all().mutex);
    auto &handles = all().handles;
    const auto other = std::ranges::find_if(handles, [this](auto &one) { return one.second == session_->server_handle; });
    auto shared = other == handles.end() ? std::make_shared<Shared>() : other->first->shared_;
    handles.emplace(this, session_->server_handle);
    shared_ = std::move(shared);
}

void ServerMask::set(TessaryAttributes *filter)
{
    const int32 connection = read(session_->server_handle->uid);
    if (!takes_masks(session_->server_handle)) return;
    const bool replaces = note_mask(connection); // first: after a failure it may stand all the same
    if (failed(send(connection, filter)) && replaces) clear();
}

// One that the server wouldn't clear is tried again by the next subscription that comes or goes.
void ServerMask::clear()
{
    const int32 connection = read(session_->server_handle->uid);
    if (is_masked(connection) && !failed(send(connection, nullptr))) forget_mask(connection);
}

TessaryResult ServerMask::send(int32 connection, TessaryAttributes *mask)
{
    TessaryServerHandle *const server = session_->server_handle;
    const int32 channel = trpc_get_con_handle(connection);
    if (channel < 0) return TESSARY_RESULT_CONNECTION_FAILED;
    const CallTerms terms(server,
                          {.seconds = patience_of(server), .waits = false, .connection = connection, .unless_silent = true});
    return trpc_physical_JOBM_registerMask(session_, channel, mask, nullptr);
}

} // namespace zorp10
