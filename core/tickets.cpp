// The operations on tickets. The core keeps what a ticket's call does; these say what an application may ask of it.
#include <type_traits>

#include "layers.h"

namespace {

// An ID of -1 marks a ticket without a call, and NULL counts the same, so the functions below need
// no NULL check of their own.
bool in_use(const TessaryNBTicket *ticket) { return ticket && ticket->ID != -1; }

// Whatever the core answers but 0 is one failure to the caller.
template <class... Wanted>
TessaryResult ask(int32 (*core)(TessaryNBTicket *, Wanted...), TessaryNBTicket *ticket, std::type_identity_t<Wanted>... given)
{
    // The && keeps an unused ticket from reaching the core at all. Since type_identity_t bars the
    // given arguments from deduction, Wanted comes from the core function's signature alone, and a
    // nullptr or 0 simply converts to it.
    return in_use(ticket) && core(ticket, given...) == 0 ? TESSARY_RESULT_OK : TESSARY_RESULT_BAD_PARAM;
}

// A subscription keeps no thread of the server busy, and nothing but a cancel can end it.
bool on_dedicated_thread(TessaryNBTicket *ticket)
{
    return in_use(ticket) && nb_running_work(ticket) != ZORPCORE_SUBSCRIPTION && nb_on_dedicated_thread(ticket);
}

} // namespace

TessaryResult trpc_blocking_NB_zero(TessaryNBTicket *ticket)
{
    // Only NULL is refused, because a fresh ticket may hold any ID and testing it would mean
    // nothing.
    if (!ticket) return TESSARY_RESULT_BAD_PARAM;
    *ticket = {.ID = -1, .server_handle = nullptr};
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_NB_cancel(TessaryNBTicket *ticket)
{
    // An unused ticket isn't on a dedicated thread, so it falls through to ask and gives
    // BAD_PARAM, not BUSY.
    return on_dedicated_thread(ticket) ? TESSARY_RESULT_BUSY : ask(nb_cancel, ticket);
}

TessaryResult trpc_blocking_NB_block(TessaryNBTicket *ticket) { return ask(nb_wait, ticket); }

TessaryResult trpc_blocking_NB_waitForProgress(TessaryNBTicket *ticket, float32 percent_increment, int32 count_increment)
{
    // The core takes the count before the percentage, the reverse of the order here.
    return ask(nb_wait_for_progress, ticket, count_increment, 0, percent_increment);
}

TessaryResult trpc_blocking_NB_checkTicket(TessaryNBTicket *ticket, float32 *percent, int32 *count, TessaryResult *result)
{
    return ask(nb_check_progress, ticket, percent, count, result);
}

// Progress only rises: what is lower than the ticket's own values changes nothing.
TessaryResult trpc_blocking_NB_updateProgress(TessaryNBTicket *ticket, float32 percent, int32 count)
{
    float32 reached_percent = 0;
    int32 reached_count = 0;
    const TessaryResult read = trpc_blocking_NB_checkTicket(ticket, &reached_percent, &reached_count, nullptr);
    if (read != TESSARY_RESULT_OK) return read;

    const bool further = percent > reached_percent;
    const bool more = count > reached_count;
    // The core isn't called on this path, so CANCELED can come only from an update that raises one
    // of the two.
    if (!further && !more) return TESSARY_RESULT_OK;
    // The count goes as a difference and the percentage as a total. A ticket at 40 percent and 3,
    // updated with 30 and 5, passes 2 and 40.
    switch (nb_update_progress(ticket, more ? count - reached_count : 0, further ? percent : reached_percent)) {
    case 0: return TESSARY_RESULT_OK;
    case 1: return TESSARY_RESULT_CANCELED;
    default: return TESSARY_RESULT_BAD_PARAM;
    }
}

TessaryResult trpc_blocking_NB_registerCallback(TessaryNBTicket *ticket, void *local_state, void (*callback)(char *))
{
    return ask(nb_register_callback, ticket, callback, local_state);
}

TessaryResult trpc_blocking_NB_registerAuxCallback(TessaryNBTicket *ticket, void *local_state, void (*callback)(char *))
{
    return ask(nb_register_aux_callback, ticket, callback, local_state);
}

TessaryResult trpc_blocking_NB_registerProgressCallback(TessaryNBTicket *ticket, float32 percent_step, int32 count_step,
                                                        void *local_state, void (*callback)(char *))
{
    return ask(nb_register_progress_callback, ticket, callback, local_state, count_step, percent_step);
}

TessaryResult trpc_blocking_NB_destroy(TessaryNBTicket *ticket)
{
    // The result can be dropped: for an unused ticket the next call gives the same BAD_PARAM.
    trpc_blocking_NB_block(ticket);
    const TessaryResult result = ask(nb_destroy, ticket);
    // Zeroing only after success leaves the ticket its ID when the core refuses, and makes a
    // second destroy fail before it reaches the core.
    return result == TESSARY_RESULT_OK ? trpc_blocking_NB_zero(ticket) : result;
}

TessaryResult trpc_blocking_NB_abandon(TessaryNBTicket *ticket) { return ask(nb_abandon, ticket); }

TessaryResult trpc_blocking_NB_cancel_block_destroy(TessaryNBTicket *ticket)
{
    // After BUSY the destroy still waits, then for the call's own end.
    trpc_blocking_NB_cancel(ticket);
    return trpc_blocking_NB_destroy(ticket);
}

TessaryResult trpc_blocking_NB_blockAndCheck(TessaryNBTicket *ticket, TessaryResult *result)
{
    const TessaryResult waited = trpc_blocking_NB_block(ticket);
    return waited == TESSARY_RESULT_OK ? trpc_blocking_NB_checkTicket(ticket, nullptr, nullptr, result) : waited;
}

TessaryResult trpc_blocking_NB_spawn(TessaryResult (*callback)(void *), void *local_state, TessaryNBTicket *)
{
    // Runs the callback on the caller's thread, so its result comes back directly and the ticket
    // stays untouched.
    return callback ? callback(local_state) : TESSARY_RESULT_BAD_PARAM;
}
