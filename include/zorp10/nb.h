/* Tickets: calls that run in the background. Every operation that ends in nbticket waits for its result when it gets
 * NULL there, and otherwise returns as soon as the call has started. The ticket, and whatever the call reads or writes,
 * must then stay in place until the call has ended; NB_destroy waits for that. Prepare a ticket with NB_zero, and
 * destroy it before its next use. */
#ifndef ZORP10_NB_H
#define ZORP10_NB_H

#include <zorp10/common.h>

ZORP_BEGIN

/* From start to end. */
ZORP_LOCAL TessaryResult NB_zero(TessaryNBTicket *ticket);

/* The result is TESSARY_RESULT_PENDING while the call runs. NULL for what isn't wanted. */
ZORP_LOCAL TessaryResult NB_checkTicket(
    TessaryNBTicket *ticket,
    ZORP_OUT float32 *percent,
    ZORP_OUT int32 *count,
    ZORP_OUT TessaryResult *result);

ZORP_LOCAL TessaryResult NB_block(TessaryNBTicket *ticket);

/* Waits, then gives the call's result. The operation's own result only says whether that worked. */
ZORP_LOCAL TessaryResult NB_blockAndCheck(TessaryNBTicket *ticket, ZORP_OUT TessaryResult *result);

ZORP_LOCAL TessaryResult NB_waitForProgress(
    TessaryNBTicket *ticket,
    float32 percent_increment,
    int32 count_increment);

/* The call ends with TESSARY_RESULT_CANCELED as soon as it notices. On a connection with a dedicated thread only a
 * subscription can be cancelled: for any other running call the answer is TESSARY_RESULT_BUSY. */
ZORP_LOCAL TessaryResult NB_cancel(TessaryNBTicket *ticket);

/* Waits for the call to end. */
ZORP_LOCAL TessaryResult NB_destroy(TessaryNBTicket *ticket);

ZORP_LOCAL TessaryResult NB_cancel_block_destroy(TessaryNBTicket *ticket);

/* Gives the ticket up without waiting: it may carry another call at once. */
ZORP_LOCAL TessaryResult NB_abandon(TessaryNBTicket *ticket);

/* Callbacks. Each gets its local_state. */

/* Called when the call has ended. */
ZORP_LOCAL TessaryResult NB_registerCallback(
    TessaryNBTicket *ticket,
    void * local_state,
    void (MSWSTDCALL *callback)(char *));

/* A second one of the same kind. */
ZORP_LOCAL TessaryResult NB_registerAuxCallback(
    TessaryNBTicket *ticket,
    void * local_state,
    void (MSWSTDCALL *callback)(char *));

/* Called whenever the ticket has advanced by one of the steps. A step of 0 isn't watched. */
ZORP_LOCAL TessaryResult NB_registerProgressCallback(
    TessaryNBTicket *ticket,
    float32 percent_step,
    int32 count_step,
    void * local_state,
    void (MSWSTDCALL *callback)(char *));

/* Work of the application's own on a ticket. */

/* Runs callback(local_state) on a thread of the library. What it returns is the ticket's result. */
ZORP_CLIENT ZORP_WORKER TessaryResult NB_spawn(
    TessaryResult (MSWSTDCALL *callback)(void *),
    void * local_state,
    ZORP_TICKET);

/* Both values are absolute and only ever rise. TESSARY_RESULT_CANCELED asks the caller to stop. */
ZORP_LOCAL TessaryResult NB_updateProgress(TessaryNBTicket *ticket, float32 percent, int32 count);

/* The interface's version. */
ZORP_VERSION(2, 0) void NB_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
