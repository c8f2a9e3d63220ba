// Years with four digits, and the time of day of any server.
#include "api/server/information.h"
#include "api/shared/fallback.h"
#include "api/shared/outcome.h"
#include "api/shared/owned.h"

using namespace zorp10;

namespace {

// The hundred years that two digits can name.
constexpr int32 first_year = 1970;
constexpr int32 last_year = first_year + 99;

TessaryResult time_from_information(TessaryServerHandle *server, uint32 *seconds, uint32 *microseconds)
{
    Owned<TessaryServerInfo> info;
    if (const TessaryResult result = read_server_info(server, info.out()); failed(result)) return result;
    put(seconds, static_cast<uint32>(info->epoch_time));
    put(microseconds, 0);
    return TESSARY_RESULT_OK;
}

} // namespace

TessaryResult trpc_blocking_SERVER_getSystemDate_4DY(TessaryServerHandle *server_handle, int32 *month, int32 *day, int32 *year,
                                                     TessaryNBTicket *nbticket)
{
    const WholeAnswers whole;
    int32 two_digits = 0;
    const TessaryResult result = trpc_blocking_SERVER_getSystemDate(server_handle, month, day, &two_digits, nbticket);
    if (failed(result)) return result;
    const int64 four_digits = int64{two_digits} + (two_digits < first_year % 100 ? 2000 : 1900);
    if (!std::in_range<int32>(four_digits)) return TESSARY_RESULT_PROTOCOL_ERROR;
    put(year, static_cast<int32>(four_digits));
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_SERVER_setSystemDate_4DY(TessaryServerHandle *server_handle, int32 month, int32 day, int32 year,
                                                     TessaryNBTicket *nbticket)
{
    if (year < first_year || year > last_year) return TESSARY_RESULT_BAD_PARAM;
    return trpc_blocking_SERVER_setSystemDate(server_handle, month, day, year % 100, nbticket);
}

TessaryResult trpc_blocking_SERVER_getTimeOfDay(TessaryServerHandle *server_handle, uint32 *tv_sec, uint32 *tv_usec,
                                                TessaryNBTicket *)
{
    return with_fallback([&] { return trpc_physical_SERVER_getTimeOfDay(server_handle, tv_sec, tv_usec, nullptr); },
                         [&] { return time_from_information(server_handle, tv_sec, tv_usec); });
}
