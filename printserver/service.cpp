#include "service.h"

#include <stdexcept>

#include "sessions.h"

namespace printserver {

Service::Service(PrintServer &server, std::int32_t unknown_session) : server(server), unknown_session_(unknown_session)
{
    server.services_.push_back(this);
}

void Service::answer(const Calls &calls, Reply fixed)
{
    teach(calls, [fixed = std::move(fixed)](const Request &) { return fixed; });
}

void Service::push_event(std::int32_t code, std::int32_t sub_state, std::int32_t value, std::int32_t index,
                         const std::optional<std::string> &data) const
{
    server.push(code, sub_state, value, index, data ? &*data : nullptr);
}

void Service::teach_work(const Calls &calls, const std::function<Reply(const Request &)> &work, Pace pace)
{
    for (const std::string_view name : calls.names) {
        const CatalogueEntry *const entry = catalogue_entry(name);
        if (!entry) throw std::logic_error("the library makes no call " + std::string(name));
        const auto serve = [this, entry, work, pace](const Request &request) -> Reply {
            auto held = lock();
            if (entry->in_session && !server.sessions().is_open(request.session())) return {unknown_session_};
            if (pace == Pace::slow) held.unlock();
            try {
                return work(request);
            } catch (const Refused &refused) {
                return {refused.result};
            }
        };
        const auto handler = [entry, serve](const Received &call) {
            const Request request(*entry, call);
            return request.answer(serve(request));
        };
        server.teach(entry->name, handler, pace);
    }
}

} // namespace printserver
