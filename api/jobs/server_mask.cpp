#include "api/jobs/server_mask.h"

#include <map>
#include <mutex>
#include <optional>

#include "layers.h"
#include "services/call.h"
#include "services/call_terms.h"

namespace zorp10 {

// What the job subscriptions of one connection have in common.
struct ServerMask::Shared {
    struct Standing {
        int32 connection; // the mask goes with it
        int32 channel;
    };

    std::mutex mutex; // held during the calls too, so that they reach the server in the order of the decisions
    int subscriptions = 0;
    std::optional<Standing> standing;
};

namespace {

struct Subscriptions {
    std::mutex mutex;
    std::map<const ServerMask *, TessaryServerHandle *> handles;
};

// Never destroyed: a subscription may run on while the process exits.
Subscriptions &all()
{
    static auto *const all = new Subscriptions;
    return *all;
}

// The handle in a kept event is a copy.
bool share_connection(TessaryServerHandle *one, TessaryServerHandle *other)
{
    const int32 connection = read(one->uid);
    return one == other || (connection > 0 && connection == read(other->uid));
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
    if (++shared_->subscriptions > 1)
        clear();
    else if (filter)
        set(filter);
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
}

void ServerMask::find_the_others()
{
    const std::lock_guard held(all().mutex);
    auto &handles = all().handles;
    const auto other =
        std::ranges::find_if(handles, [this](auto &one) { return share_connection(one.second, session_->server_handle); });
    auto shared = other == handles.end() ? std::make_shared<Shared>() : other->first->shared_;
    handles.emplace(this, session_->server_handle);
    shared_ = std::move(shared);
}

void ServerMask::set(TessaryAttributes *filter)
{
    const int32 connection = read(session_->server_handle->uid);
    const int32 channel = trpc_get_con_handle(connection);
    if (channel < 0 || !takes_masks(session_->server_handle)) return;
    shared_->standing = {connection, channel};
    send(filter); // after a failure it may stand all the same
}

// One that the server wouldn't clear is tried again by the next subscription that comes or goes.
void ServerMask::clear()
{
    if (!shared_->standing) return;
    const bool is_gone = shared_->standing->connection != read(session_->server_handle->uid);
    if (is_gone || send(nullptr) == TESSARY_RESULT_OK) shared_->standing.reset();
}

TessaryResult ServerMask::send(TessaryAttributes *mask)
{
    TessaryServerHandle *const server = session_->server_handle;
    const auto [connection, channel] = *shared_->standing;
    const CallTerms terms(server, {.seconds = patience_of(server), .waits = false, .connection = connection});
    return trpc_physical_JOBM_registerMask(session_, channel, mask, nullptr);
}

} // namespace zorp10
