#include "services/original.h"

#include <condition_variable>
#include <mutex>

namespace zorp10 {
namespace {

struct Held {
    std::mutex lock;
    std::condition_variable moment_ended;
    Original *first = nullptr;
};

// Never destroyed: calls may run while the process exits.
Held &all = *new Held;

thread_local const BodyArguments *innermost = nullptr; // of those with something replaced

TessaryServerHandle *other_connection_of(const Operation &operation, const Slot *arguments)
{
    const int8 index = operation.other_session;
    return index < 0 ? nullptr : handle_behind(operation.parameters[index], arguments[index]);
}

bool is_new_session(const Item &item, const Slot &argument)
{
    return item.kind == Kind::session_handle && item.way == Way::out && argument.as<TessarySessionHandle *>();
}

} // namespace

void Original::look_up()
{
    const std::lock_guard held(all.lock);
    handle_ = tessary_original_of(given_);
    if (is_held()) next_ = std::exchange(all.first, this);
}

void Original::let_go()
{
    const std::lock_guard held(all.lock);
    Original **link = &all.first;
    while (*link != this) link = &(*link)->next_;
    *link = next_;
    if (use_ == Use::moment) all.moment_ended.notify_all();
}

int32 Original::count(const TessaryServerHandle *handle, Use use)
{
    int32 count = 0;
    for (const Original *at = all.first; at; at = at->next_) count += at->handle_ == handle && at->use_ == use;
    return count;
}

// A call through a copy holds the original until its ticket runs on it, so under the lock it is seen as the one or the other.
int32 Original::claim(TessaryServerHandle *handle, int32 own_tickets)
{
    std::unique_lock held(all.lock);
    if (const int32 calls = std::max(nb_server_handle_in_use(handle, own_tickets), count(handle, Use::call))) return calls;
    tessary_cut_off_copies(handle);
    all.moment_ended.wait(held, [handle] { return count(handle, Use::moment) == 0; });
    return 0;
}

BodyArguments::BodyArguments(const Operation &operation, const Slot *given, Original::Use use)
    : operation_(operation), given_(given), carrier_(checked_connection_of(operation, given), use),
      other_(other_connection_of(operation, given), use)
{
    if (carrier_.is_held() || other_.is_held()) replace_copies();
}

BodyArguments::~BodyArguments()
{
    if (!replaced_) return;
    innermost = replaced_->outer;
    if (carrier_.is_held()) deliver_new_sessions();
}

void BodyArguments::replace_copies()
{
    replaced_ = Replaced{{}, {}, std::exchange(innermost, this)};
    std::copy_n(given_, operation_.parameters.size(), replaced_->arguments.begin());
    const auto replace = [this](std::size_t index, TessaryServerHandle *handle) {
        if (operation_.parameters[index].kind == Kind::server_handle) {
            replaced_->arguments[index] = Slot(handle);
        } else {
            replaced_->sessions[index] = {given_[index].as<TessarySessionHandle *>()->session_id, handle};
            replaced_->arguments[index] = Slot(&replaced_->sessions[index]);
        }
    };
    if (other_.is_held()) replace(operation_.other_session, other_.get());
    if (!carrier_.is_held()) return;
    replace(operation_.carrier, carrier_.get());
    for (std::size_t i = 0; i < operation_.parameters.size(); ++i)
        if (is_new_session(operation_.parameters[i], given_[i])) replace(i, nullptr);
}

// An open that gets no answer leaves the caller's record as it was.
void BodyArguments::deliver_new_sessions() const
{
    for (std::size_t i = 0; i < operation_.parameters.size(); ++i) {
        if (!is_new_session(operation_.parameters[i], given_[i])) continue;
        const TessarySessionHandle &opened = replaced_->sessions[i];
        TessarySessionHandle &callers = *given_[i].as<TessarySessionHandle *>();
        callers.session_id = opened.session_id;
        if (opened.server_handle) callers.server_handle = connection_of(operation_, given_);
    }
}

const TessarySessionHandle *BodyArguments::callers_record(const TessarySessionHandle *session)
{
    for (const BodyArguments *at = innermost; at; at = at->replaced_->outer)
        for (std::size_t i = 0; i < at->operation_.parameters.size(); ++i)
            if (session == &at->replaced_->sessions[i]) return at->given_[i].as<TessarySessionHandle *>();
    return session;
}

} // namespace zorp10
