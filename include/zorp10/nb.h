/* Tickets: calls that run in the background. An operation that ends in ZORP_TICKET waits for its result when it gets NULL
 * there. With a ticket it returns at once:
 *
 *     TessaryNBTicket ticket;
 *     NB_zero(&ticket);
 *     TessaryResult result = FT_putFile(&files, "poster.pdf", "/poster.pdf", &ticket);
 *     if (result == TESSARY_RESULT_OK) {        it has started; otherwise there is nothing to wait for or destroy
 *         ...                                   NB_checkTicket, NB_cancel, callbacks
 *         NB_blockAndCheck(&ticket, &result);   the call's own result
 *         NB_destroy(&ticket);                  ready for another call
 *     }
 *
 * The ticket, and all that the call reads or writes, must stay in place until the call has ended; INIT_copyNBInputBuffers
 * lifts that for inputs. A ticket that hasn't been destroyed refuses another call with TESSARY_RESULT_CANNOT_REUSE_NBTICKET.
 *
 * A ticket shows progress as a percentage and a count. Long operations such as transfers raise the percentage. Every call's
 * reads 100 once it has ended, also after a failure, but a few reach that earlier: only the result tells the end. Where the
 * count means something, the operation says so.
 *
 * A subscription (ZORP_SUBSCRIPTION) is a call that hands events to a callback until its ticket is cancelled: start it on a
 * ticket and end it with NB_cancel_block_destroy. Without a ticket it never returns, or is refused where that is ZORP_REQUIRED.
 *  - Its result is -103. Until it has ended, even after the cancel, the callback may run, its session must stay open, and its
 *    handle can't be disconnected.
 *  - Ending it may take eight seconds while the server keeps silent, whatever the time limits, or the time limit of the request
 *    under way while a job list is being read. So hide its window first.
 *  - It listens a moment after it has started. Unless the operation says so, nothing shows when.
 *  - The event is only lent to the callback. That may cancel the ticket, but must not wait for it or destroy it. It may make
 *    calls, except those that wait for events of the same connection, such as FT_streamFile and the waits for a job.
 *  - A lost connection doesn't end it. On an automatic one it goes on after the reconnection, without the events in between.
 *    But one that reads through its session (the job log's, the logical printers') goes silent when the server has lost that
 *    session, as in a restart: only what needs no read, such as a deletion, still comes. Begin it again in a new session.
 *
 * To quit, whether the server is there or not: NB_cancel every ticket, then NB_destroy each. Leave an automatic connection's own
 * to the disconnect, since the handle goes with it. Then give the handle a timeout if it has none, close the sessions and
 * disconnect. Where that answers -12, an automatic connect has only just begun or has ended by itself: then cancel and destroy
 * its ticket too.
 *
 * A cancelled call whose connection is down, or goes down later, ends with -103 within five seconds. This holds also for
 * operations that a cancel doesn't stop while the connection stands; their work is unfinished then. In that time a call may still
 * wait for an automatic connection, so that a short outage doesn't cut its work short. The few operations that take longer say
 * so. Before a server that only falls silent, such an operation waits until the time limit of the request under way, and not again
 * with each further one if that limit is above three seconds. Three things need a timeout set beforehand (init.h): that silence,
 * calls that can't be cancelled since they have no ticket (those of your callbacks too), and calls on a dedicated thread.
 *
 * Call nothing of the library in a signal handler: even NB_cancel may wait there for ever. Set a flag instead, and wait in a loop
 * that asks NB_checkTicket and looks at the flag. A program that waits for signals itself (signalfd, sigwait) has to block them
 * before its first call, since the library's threads start with the caller's mask. To end the program you may simply exit,
 * whatever is running. A print job that is being sent then stays on the server unfinished. But exit destroys static C++ objects,
 * so no running call or callback may use one. After a fork without exec the child must not use the library.
 *
 * Except NB_zero and NB_spawn, the operations here answer -1 for a ticket that is NULL or carries no call. */
#ifndef ZORP10_NB_H
#define ZORP10_NB_H

#include <zorp10/common.h>

ZORP_BEGIN

/* --- From start to end. */

/* Prepares a ticket for its first call. Not for one that still carries a call. */
ZORP_LOCAL TessaryResult NB_zero(TessaryNBTicket *ticket);

/* Doesn't wait. *result is TESSARY_RESULT_PENDING while the call runs. NULL for what isn't wanted. */
ZORP_LOCAL TessaryResult NB_checkTicket(
    TessaryNBTicket *ticket,
    ZORP_OUT float32 *percent,
    ZORP_OUT int32 *count,
    ZORP_OUT TessaryResult *result);

/* Both wait for the call's end and for the ticket's callbacks, so hold no lock that those take. Their own result only says
 * whether that worked: the call's is in *result. */
ZORP_LOCAL TessaryResult NB_block(TessaryNBTicket *ticket);
ZORP_LOCAL TessaryResult NB_blockAndCheck(TessaryNBTicket *ticket, ZORP_OUT TessaryResult *result);

/* Waits until the ticket has advanced by either increment, counted from where the last such wait ended, or from the call's
 * start. An increment of 0 isn't watched. -1 when the call ends or is cancelled first. */
ZORP_LOCAL TessaryResult NB_waitForProgress(
    TessaryNBTicket *ticket,
    float32 percent_increment,
    int32 count_increment);

/* Doesn't wait. A call on a server ends with -103 as soon as it notices, even if the server has done the work; nothing is
 * undone unless the operation says so. On a connection with a dedicated thread only a subscription and INIT_monitorServer can
 * be cancelled: for any other running call the answer is TESSARY_RESULT_BUSY. */
ZORP_LOCAL TessaryResult NB_cancel(TessaryNBTicket *ticket);

/* Both wait likewise and make the ticket ready for another call, so take the result of this one first. The second cancels the
 * call before it waits. */
ZORP_LOCAL TessaryResult NB_destroy(TessaryNBTicket *ticket);
ZORP_LOCAL TessaryResult NB_cancel_block_destroy(TessaryNBTicket *ticket);

/* Gives the ticket up without waiting: it may carry another call at once. The call goes on, and still needs its inputs, its
 * outputs and its handle. */
ZORP_LOCAL TessaryResult NB_abandon(TessaryNBTicket *ticket);

/* --- Callbacks. Register them once the call has started: what is due by then is made up for. Each gets its local_state as
 * the char *, and may use its ticket. A ticket has one of each kind, and a new one takes the old one's place. */

/* Called once, when the call has ended. */
ZORP_LOCAL TessaryResult NB_registerCallback(
    TessaryNBTicket *ticket,
    void * local_state,
    void (MSWSTDCALL *callback)(char *));

/* A second one for the end, called after the first. */
ZORP_LOCAL TessaryResult NB_registerAuxCallback(
    TessaryNBTicket *ticket,
    void * local_state,
    void (MSWSTDCALL *callback)(char *));

/* Called whenever the ticket has advanced by either step, and once more when the call has ended. A step of 0 isn't watched.
 * NB_checkTicket tells it how far the call is. */
ZORP_LOCAL TessaryResult NB_registerProgressCallback(
    TessaryNBTicket *ticket,
    float32 percent_step,
    int32 count_step,
    void * local_state,
    void (MSWSTDCALL *callback)(char *));

/* --- Work of your own on a ticket. */

/* Runs callback(local_state) on a thread of the library. What it returns is the call's result, also after a cancel. */
ZORP_CLIENT ZORP_WORKER TessaryResult NB_spawn(
    TessaryResult (MSWSTDCALL *callback)(void *),
    void * local_state,
    ZORP_TICKET);

/* For such work to report how far it is; hand it the ticket in its local_state. Both values are absolute, and one that is lower
 * than the ticket's is ignored. -103 says that the ticket has been cancelled, but only when one of the values is higher. */
ZORP_LOCAL TessaryResult NB_updateProgress(TessaryNBTicket *ticket, float32 percent, int32 count);

/* --- Versions. */

ZORP_VERSION(2, 0) void NB_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
