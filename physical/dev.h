// Remote calls of the DEV family that only bodies written by hand make.
#pragma once

#include <zorp10/dev.h>

ZORP_BEGIN

/* Answers the number itself, or a result code below 0. No reply is -10, not a server without devices. */
ZORP_PHYSICAL ZORP_VERDICT int32 trpc_physical_DEV_getNumDevices(ZORP_INOUT TessaryServerHandle *server_handle, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_DEV_getCurrentEvents(ZORP_INOUT TessaryServerHandle *server_handle, int32 device_index,
                                                               ZORP_NEW_ARRAY(TessaryDeviceEventID, events, num_events),
                                                               ZORP_NEW_ARRAY(char *, messages, num_events),
                                                               ZORP_OUT int32 *num_events, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_DEV_getMessages(ZORP_INOUT TessaryServerHandle *server_handle, int32 device_index,
                                                          ZORP_NEW char **status_message, ZORP_NEW char **error_message,
                                                          ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_DEV_printPage2(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                   ZORP_CREDENTIAL const char *username,
                                                                   ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                                   int32 device_index, TessaryPage page, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_DEV_printPage(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                  int32 device_index, TessaryPage page, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_DEV_printAlignmentPage2(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                            ZORP_CREDENTIAL const char *username,
                                                                            ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                                            int32 device_index, const char *tray_name,
                                                                            int32 duplex, const char *pageSize, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_DEV_printAlignmentPage(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                           int32 device_index, const char *tray_name,
                                                                           int32 duplex, const char *pageSize, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_DEV_printAlignmentConfirmationPage2(
    ZORP_INOUT TessaryServerHandle *server_handle, ZORP_CREDENTIAL const char *username,
    ZORP_MASKED ZORP_CREDENTIAL const char *password, int32 device_index, const char *tray_name, int32 duplex,
    const char *pageSize, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE TessaryResult
trpc_physical_DEV_printAlignmentConfirmationPage(ZORP_INOUT TessaryServerHandle *server_handle, int32 device_index,
                                                 const char *tray_name, int32 duplex, const char *pageSize, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_DEV_getPageName(ZORP_INOUT TessaryServerHandle *server_handle, TessaryPage page,
                                                          ZORP_NEW char **page_key, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_DEV_getAvailablePages(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                ZORP_NEW_ARRAY(TessaryPage, page_list, num_pages),
                                                                ZORP_OUT int32 *num_pages, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_DEV_getFineAlignTrayInfo(
    ZORP_INOUT TessaryServerHandle *server_handle, int32 device_index,
    ZORP_NEW_ARRAY(TessaryFineAlignTrayInfo *, tray_info, num_trays), ZORP_OUT int32 *num_trays, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_DEV_setFineAlignment(ZORP_INOUT TessaryServerHandle *server_handle, int32 device_index,
                                                               int32 tray_num, float32 valA, float32 valB, float32 valC,
                                                               const char *pageSize, ZORP_TICKET);

ZORP_PHYSICAL TessaryResult trpc_physical_DEV_setDuplexFineAlignment(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                     int32 device_index, int32 tray_num, float32 valA,
                                                                     float32 valB, float32 valC, float32 duplex_valA,
                                                                     float32 duplex_valB, float32 duplex_valC,
                                                                     const char *pageSize, ZORP_TICKET);

ZORP_PHYSICAL ZORP_ONCE TessaryResult trpc_physical_DEV_diagnostic(ZORP_INOUT TessaryServerHandle *server_handle,
                                                                   ZORP_CREDENTIAL const char *username,
                                                                   ZORP_MASKED ZORP_CREDENTIAL const char *password,
                                                                   int32 device_index, TessaryDeviceDiagnostic diagnostic_type,
                                                                   int32 time, ZORP_TICKET);

ZORP_END
