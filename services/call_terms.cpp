#include "services/call_terms.h"

#include "services/call.h"

namespace zorp10 {
namespace {

constexpr int32 usual_seconds = 128;

thread_local const CallTerms *innermost = nullptr;

} // namespace

CallTerms::CallTerms(const TessaryServerHandle *handle, const Terms &terms)
    : handle_(handle), terms_(of(handle)), outer_(std::exchange(innermost, this))
{
    if (terms.seconds > 0) terms_.seconds = terms.seconds;
    if (terms.connection != 0) terms_.connection = terms.connection;
    if (!terms.waits || terms.sets_up) terms_.waits = false;
    if (terms.sets_up) terms_.sets_up = true;
    if (terms.insists) terms_.insists = true;
    if (terms.unless_silent) terms_.unless_silent = true;
    if (terms.grace > 0) terms_.grace = terms.grace;
}

// Terms that began in the middle of a body may end before or after later ones.
CallTerms::~CallTerms()
{
    const CallTerms **link = &innermost;
    while (*link != this) link = &(*link)->outer_;
    *link = outer_;
}

Terms CallTerms::of(const TessaryServerHandle *handle)
{
    for (const CallTerms *at = innermost; at; at = at->outer_)
        if (at->handle_ == handle) return at->terms_;
    return {};
}

CallTerms::Lifted::Lifted() : hidden_(std::exchange(innermost, nullptr)) {}
CallTerms::Lifted::~Lifted() { innermost = hidden_; }

int32 time_limit(TessaryServerHandle *handle)
{
    const int32 own = CallTerms::of(handle).seconds;
    return own > 0 ? own : read(handle->timeout_seconds);
}

int32 patience_of(TessaryServerHandle *handle) { return patience_of(read(handle->timeout_seconds)); }
int32 patience_of(int32 seconds) { return seconds < 1 ? usual_seconds : seconds; }

} // namespace zorp10
