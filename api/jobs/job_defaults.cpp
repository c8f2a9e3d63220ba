// A job's attributes, completed by the defaults of a scope.
#include "api/jobs/packed_attributes.h"
#include "api/shared/numbers.h"
#include "api/shared/results.h"
#include "api/shared/session.h"
#include "api/shared/step.h"
#include "api/shared/two_waits.h"

using namespace zorp10;

namespace {

// Of the scope's keys that the job lacks, as far as they can be had.
AttributeList missing_defaults(TessaryServerHandle *server, const char *scope, const TessaryAttributes *job)
{
    Session settings(server, ATTR_openSession, ATTR_closeSession);
    if (failed(settings.result())) return nullptr;

    int32 count = 0;
    OwnedArray<char *> keys(&count);
    OwnedArray<char *> scopes(&count);
    OwnedArray<TessaryAttributeType> types(&count);
    const TessaryResult listed =
        ATTR_getAttributeKeys(settings, 0, scope, keys.out(), scopes.out(), types.out(), &count, nullptr);
    if (failed(listed)) {
        tessary_trace1(__FILE__, __LINE__, "ATTR_getAttributeKeys returns error %d\n", listed);
        return nullptr;
    }

    const int32 device = leading_number<int32>(value_of(job, device_index_key)).value_or(0);
    TwoWaits waits(server);
    ListBuilder defaults;
    for (const char *const key : keys) {
        if (!key || first_entry(job, key)) continue;
        Text value;
        const TessaryResult result = waits.note(ATTR_getDefault(settings, device, key, value.out(), nullptr));
        if (failed(result)) tessary_trace1(__FILE__, __LINE__, "ATTR_getDefault return error %d\n", result);
        if (value) defaults.add(copy_of(key), std::move(value));
    }
    return defaults.finish();
}

void add_defaults(TessaryServerHandle *server, const char *scope, AttributeList &job)
try {
    const AttributeList defaults = missing_defaults(server, scope, job.get());
    for (const Attribute entry : Entries(defaults.get())) {
        if (!job) job = new_record<TessaryAttributes>();
        tessary_update_attribute(job.get(), entry.key, entry.value, false);
    }
} catch (const std::bad_alloc &) {
    // Like every failure here it only leaves keys without their defaults.
}

} // namespace

TessaryResult trpc_blocking_JOBM_getJobAttributesEx(TessarySessionHandle *session, const char *job_id, const char *scope,
                                                    TessaryAttributes **attributes, TessaryNBTicket *nbticket)
{
    if (!attributes) return TESSARY_RESULT_BAD_PARAM;
    AttributeList job;
    const TessaryResult result = run_step(nbticket, {whole_progress}, [&](TessaryNBTicket *inner) {
        return JOBM_getJobAttributes(session, job_id, job.out(), inner);
    });
    if (!failed(result) && scope) add_defaults(session->server_handle, scope, job);
    // A list that came with a failure is the caller's too, unless a repetition would lose it.
    if (!failed(result) || (job && result != TESSARY_RESULT_CONNECTION_FAILED)) job.hand_to(attributes);
    return result;
}
