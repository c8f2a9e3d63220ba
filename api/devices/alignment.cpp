// The alignment of trays in fractions of a step. An older server knows only whole ones.
#include "api/shared/fallback.h"
#include "api/shared/owned.h"
#include "api/shared/results.h"

using namespace zorp10;

namespace {

// Takes the tray's texts and arrays.
Owned<TessaryFineAlignTrayInfo> refine(TessaryTrayInfo &tray)
{
    auto fine = new_record<TessaryFineAlignTrayInfo>();
    *fine = {.tray_name = std::exchange(tray.tray_name, nullptr),
             .tray_alias = std::exchange(tray.tray_alias, nullptr),
             .tray_number = tray.tray_number,
             .duplex = tray.duplex,
             .media_name = std::exchange(tray.media_name, nullptr),
             .media_alias = std::exchange(tray.media_alias, nullptr),
             .media_duplex = std::exchange(tray.media_duplex, nullptr),
             .num_media = tray.num_media,
             .alignment_A = static_cast<float32>(tray.alignment_A),
             .alignment_B = static_cast<float32>(tray.alignment_B),
             .alignment_C = static_cast<float32>(tray.alignment_C),
             .duplex_alignment_A = static_cast<float32>(tray.duplex_alignment_A),
             .duplex_alignment_B = static_cast<float32>(tray.duplex_alignment_B),
             .duplex_alignment_C = static_cast<float32>(tray.duplex_alignment_C),
             .alignment_timestamp = tray.alignment_timestamp,
             .duplex_alignment_timestamp = tray.duplex_alignment_timestamp};
    return fine;
}

TessaryResult read_whole_steps(TessaryServerHandle *handle, int32 device_index, TessaryFineAlignTrayInfo ***tray_info,
                               int32 *num_trays)
{
    if (!tray_info || !num_trays) return TESSARY_RESULT_BAD_PARAM;
    OwnedArray<TessaryTrayInfo *> trays;
    const TessaryResult result = trpc_blocking_DEV_getTrayInfo(handle, device_index, trays.out(), trays.count_out(), nullptr);
    if (failed(result)) return result;

    clear(tray_info, num_trays);
    const auto refined = [](TessaryTrayInfo *tray) { return tray ? refine(*tray) : nullptr; };
    OwnedArray<TessaryFineAlignTrayInfo *>::of(trays, refined).hand_to(tray_info, num_trays);
    return TESSARY_RESULT_OK;
}

// Whether its whole part is an int32. That of a NaN isn't.
bool fits_whole_steps(float32 value) { return value >= -0x1p31F && value < 0x1p31F; }

template <class... Values>
TessaryResult align(auto fine, auto whole, TessaryServerHandle *handle, int32 device_index, int32 tray_num, const char *page_size,
                    Values... values)
{
    if (!handle) return TESSARY_RESULT_INVALID_HANDLE;
    const auto in_whole_steps = [&] {
        if (!(fits_whole_steps(values) && ...)) return TESSARY_RESULT_BAD_PARAM; // any stand-in would misalign the tray
        return whole(handle, device_index, tray_num, static_cast<int32>(values)..., page_size, nullptr);
    };
    return with_fallback([&] { return fine(handle, device_index, tray_num, values..., page_size, nullptr); }, in_whole_steps);
}

} // namespace

TessaryResult trpc_blocking_DEV_getFineAlignTrayInfo(TessaryServerHandle *server_handle, int32 device_index,
                                                     TessaryFineAlignTrayInfo ***tray_info, int32 *num_trays, TessaryNBTicket *)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    const auto read_fractions = [&] {
        OwnedArray<TessaryFineAlignTrayInfo *> trays;
        const TessaryResult result =
            trpc_physical_DEV_getFineAlignTrayInfo(server_handle, device_index, trays.out(), trays.count_out(), nullptr);
        if (!failed(result)) trays.hand_to(tray_info, num_trays);
        return result;
    };
    return with_fallback(read_fractions, [&] { return read_whole_steps(server_handle, device_index, tray_info, num_trays); });
}

TessaryResult trpc_blocking_DEV_setFineAlignment(TessaryServerHandle *server_handle, int32 device_index, int32 tray_num,
                                                 float32 valA, float32 valB, float32 valC, const char *pageSize,
                                                 TessaryNBTicket *)
{
    return align(trpc_physical_DEV_setFineAlignment, trpc_blocking_DEV_setAlignmentValuesWithPageSize, server_handle,
                 device_index, tray_num, pageSize, valA, valB, valC);
}

TessaryResult trpc_blocking_DEV_setDuplexFineAlignment(TessaryServerHandle *server_handle, int32 device_index, int32 tray_num,
                                                       float32 valA, float32 valB, float32 valC, float32 duplex_valA,
                                                       float32 duplex_valB, float32 duplex_valC, const char *pageSize,
                                                       TessaryNBTicket *)
{
    return align(trpc_physical_DEV_setDuplexFineAlignment, trpc_blocking_DEV_setDuplexAlignmentValuesWithPageSize, server_handle,
                 device_index, tray_num, pageSize, valA, valB, valC, duplex_valA, duplex_valB, duplex_valC);
}
