#include "services/ticket_id.h"

#include "services/call_terms.h"

namespace zorp10 {

bool TicketId::report(int32 count_increment, float32 percent) const
{
    const CallTerms::Lifted for_the_callback;
    TessaryNBTicket ticket = record();
    return !*this || nb_update_progress(&ticket, count_increment, percent) != 1;
}

} // namespace zorp10
