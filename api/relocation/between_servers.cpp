// The source server sends jobs to the destination itself. Where it can't, the client steps in.
#include <limits>
#include <numeric>

#include "api/relocation/address.h"
#include "api/relocation/relocation.h"
#include "api/shared/outcome.h"
#include "api/shared/step.h"
#include "services/call.h"

namespace zorp10::relocation {
namespace {

struct Disconnect {
    void operator()(TessaryServerHandle *handle) const { INIT_disconnect(handle, nullptr); }
};
using Connection = std::unique_ptr<TessaryServerHandle, Disconnect>;

// As the application that the source knows, and in UTF-8 if the destination takes that.
TessaryResult connect(const Route &route, Connection &connection)
{
    tshx *const source = tessary_get_tshx(route.source->server_handle);
    const CoreBlock name = source ? copy_text(source->application_name) : nullptr;
    const CoreBlock key = source ? copy_text(source->application_key) : nullptr;
    const auto attempt = [&](auto *operation) {
        constexpr int32 version = 16;
        TessaryServerHandle *handle = nullptr;
        const TessaryResult result = operation(route.destination, route.user, route.password, name.get(), key.get(), "plq4", -1,
                                               version, -1, 1, false, false, &handle, nullptr);
        connection.reset(handle);
        return result;
    };
    return failed(attempt(INIT_connectUTF8_auto)) ? attempt(INIT_connect_auto) : TESSARY_RESULT_OK;
}

// Nothing: the server hasn't done it, and the batch is as it was.
std::optional<TessaryResult> ask_source(const Route &route, const std::string &address, const Batch &batch,
                                        TessaryNBTicket *ticket)
{
    int32 count = *batch.count; // a failure's reply has one too
    OwnedArray<char *> new_ids(&count);
    OwnedArray<TessaryResult> results(&count);
    const bool wants_results = batch.results || !batch.has_outputs();
    constexpr Window window{.from = 0, .to = 99.5F, .every = std::numeric_limits<float32>::min(), .full_at = 99.5F};
    TessaryResult started = TESSARY_RESULT_OK;
    const TessaryResult result = run_step(ticket, {.window = window}, [&](TessaryNBTicket *inner) {
        return started = trpc_physical_JOBM_relocateJobs(route.source, batch.jobs, batch.new_ids ? new_ids.out() : nullptr,
                                                         wants_results ? results.out() : nullptr, &count, address.c_str(),
                                                         route.user, route.password, inner);
    });

    if (!failed(result) && (!batch.new_ids || new_ids.get())) {
        if (!batch.has_outputs()) {
            if (count > 0) *batch.count = count; // one that wasn't sent reads as 0
            return std::accumulate(results.begin(), results.end(), result, first_failure);
        }
        if (batch.results && !results.get()) return TESSARY_RESULT_PROTOCOL_ERROR; // it has done something, but what?
        new_ids.hand_to(batch.new_ids, batch.count);
        results.hand_to(batch.results);
        return result;
    }
    if (nb_is_canceled(ticket)) return TESSARY_RESULT_CANCELED;
    // It may have done the work all the same.
    if (!failed(started) && (is_out_of_reach(result) || result == TESSARY_RESULT_PROTOCOL_ERROR)) return result;
    return std::nullopt;
}

} // namespace

TessaryResult relocate_batch(const Route &route, const Batch &batch, TessaryNBTicket *ticket)
{
    if (*batch.count < 1) return TESSARY_RESULT_BAD_PARAM;
    Connection destination;
    if (const TessaryResult connected = connect(route, destination); failed(connected)) return connected;
    const Address address = address_for_source(route, destination.get());
    if (failed(address.result)) return address.result;
    if (address.text)
        if (const auto result = ask_source(route, *address.text, batch, ticket)) return *result;
    return relocate_through_archive(route.source->server_handle, destination.get(), batch, ticket);
}

} // namespace zorp10::relocation
