// The operations that release a record which another one handed out.
#include "layers.h"
#include "services/records.h"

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
