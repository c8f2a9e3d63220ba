// The operations that release a record which another one handed out, or copy it.
#include "layers.h"
#include "services/records.h"

namespace {

// Shared by the duplicate operations, which differ only in the record type they pass.
template <class Record>
TessaryResult copy(const zorp10::RecordType &type, Record **dest, const Record *source)
{
    // Checked first, so that no copy is made that nobody could release.
    if (!dest) return TESSARY_RESULT_BAD_PARAM;
    *dest = static_cast<Record *>(zorp10::copy_record(type, source));
    // A NULL source gives a NULL copy and counts as success. NULL from a real source means that
    // the copy couldn't be made.
    return source && !*dest ? TESSARY_RESULT_SYSTEM_ERROR : TESSARY_RESULT_OK;
}

} // namespace

// The handle and the ticket go unused: the record is released here without asking the server, so
// the result doesn't depend on a connection.
TessaryResult trpc_blocking_SERVER_freeInfo(TessaryServerHandle *, TessaryServerInfo *info, TessaryNBTicket *)
{
    zorp10::release_record(zorp10::record_TessaryServerInfo, info);
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_DEV_freeInfo(TessaryServerHandle *, TessaryDeviceInfo *info, TessaryNBTicket *)
{
    zorp10::release_record(zorp10::record_TessaryDeviceInfo, info);
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_FT_freeDirList(TessaryServerHandle *, TessaryDirList *dirlist, TessaryNBTicket *)
{
    zorp10::release_record(zorp10::record_TessaryDirList, dirlist);
    return TESSARY_RESULT_OK;
}

// What the place held before is overwritten, not released, even when the copy fails. The copy
// belongs to the caller, who releases it with SERVER_freeTessaryServerInfo.
TessaryResult SERVER_duplicateTessaryServerInfo(TessaryServerInfo **dest, TessaryServerInfo *source)
{
    return copy(zorp10::record_TessaryServerInfo, dest, source);
}

// Releases the same way as trpc_blocking_SERVER_freeInfo, only without a handle or a ticket.
TessaryResult SERVER_freeTessaryServerInfo(TessaryServerInfo *info)
{
    zorp10::release_record(zorp10::record_TessaryServerInfo, info);
    return TESSARY_RESULT_OK;
}

TessaryResult SERVER_duplicateTessaryRipInfo(TessaryRipInfo **dest, TessaryRipInfo *source)
{
    return copy(zorp10::record_TessaryRipInfo, dest, source);
}

TessaryResult SERVER_freeTessaryRipInfo(TessaryRipInfo *info)
{
    zorp10::release_record(zorp10::record_TessaryRipInfo, info);
    return TESSARY_RESULT_OK;
}

TessaryResult DEV_duplicateTessaryDeviceInfo(TessaryDeviceInfo **dest, TessaryDeviceInfo *source)
{
    return copy(zorp10::record_TessaryDeviceInfo, dest, source);
}

// Also the counterpart for copies from DEV_duplicateTessaryDeviceInfo.
TessaryResult DEV_freeTessaryDeviceInfo(TessaryDeviceInfo *info)
{
    zorp10::release_record(zorp10::record_TessaryDeviceInfo, info);
    return TESSARY_RESULT_OK;
}
