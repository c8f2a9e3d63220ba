#include "api/containers/reports.h"

#include <cstring>

#include "api/shared/owned.h"

namespace zorp10::containers {

constexpr int32 job_status_class = 69080;

void report(TessarySessionHandle *session, Report kind, const char *job_id)
{
    const int32 channel = tessary_lookup_con_handle(session->server_handle);
    if (channel < 0 || !job_id) return;
    const Text payload(tessary_core_strdup(job_id)); // a lack of memory mustn't fail work that is done
    if (!payload) return;

    auto record = zorpcore_report();
    record.code = job_status_class;
    record.sub_state = 1;
    record.value = static_cast<int32>(kind);
    record.data = payload.get();
    record.data_length = static_cast<int32>(std::strlen(job_id) + 1);
    trpc_blocking_CON_report_event(session->server_handle, channel, &record, 0);
}

} // namespace zorp10::containers
