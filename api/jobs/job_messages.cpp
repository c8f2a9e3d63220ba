#include "api/jobs/job_messages.h"

#include "api/jobs/packed_attributes.h"
#include "api/shared/payload.h"
#include "api/shared/results.h"
#include "api/shared/session.h"
#include "api/shared/texts.h"
#include "services/call.h"

using namespace zorp10;

namespace {

// What stands behind the job's ID.
enum class Carries { nothing, list, list_with_device, change };

struct Meaning {
    using Number = int32 TessaryJobEvent::*;

    job_message::Class code;
    TessaryJobEventType type;
    Carries carries;
    Number value = nullptr; // where the message's two numbers go
    Number index = nullptr;
};

constexpr Meaning::Number bytes = &TessaryJobEvent::bytes;
constexpr Meaning::Number page = &TessaryJobEvent::page_number;
constexpr Meaning::Number rip = &TessaryJobEvent::rip_index;
constexpr Meaning::Number device = &TessaryJobEvent::device_index;

constexpr Meaning meanings[] = {
    {job_message::new_job, TESSARY_JOBEVENTTYPE_NEW_JOB, Carries::list_with_device},
    {job_message::initial, TESSARY_JOBEVENTTYPE_INITIAL, Carries::list_with_device},
    {job_message::changed, TESSARY_JOBEVENTTYPE_CHANGED, Carries::change},
    {job_message::deleted, TESSARY_JOBEVENTTYPE_DELETED, Carries::list_with_device},
    {job_message::page_printed, TESSARY_JOBEVENTTYPE_PAGE_PRINTED, Carries::nothing, device, page},
    {job_message::rip_progress, TESSARY_JOBEVENTTYPE_RIP_PROGRESS, Carries::nothing, bytes, rip},
    {job_message::coalesced, TESSARY_JOBEVENTTYPE_COALESCED_CHANGE, Carries::list, device},
    {job_message::raster_progress, TESSARY_JOBEVENTTYPE_RIP_PROGRESS_RASTER, Carries::nothing, bytes, page},
    {job_message::redirect_start, TESSARY_JOBEVENTTYPE_REDIRECT_START, Carries::list_with_device, device},
    {job_message::redirect_end, TESSARY_JOBEVENTTYPE_REDIRECT_END, Carries::list_with_device, device},
    {job_message::page_committed, TESSARY_JOBEVENTTYPE_PAGE_COMMITTED, Carries::list, device, page},
    {job_message::document_page_printed, TESSARY_JOBEVENTTYPE_DOCUMENT_PAGE_PRINTED, Carries::list_with_device, device, page},
    {job_message::list_changed, TESSARY_JOBEVENTTYPE_CHANGED, Carries::list_with_device},
    {job_message::sheet_fed, TESSARY_JOBEVENTTYPE_SHEET_FED, Carries::list_with_device, device, page},
};

constexpr std::size_t bytes_of_bare_deletion = 8; // up to so many behind the ID aren't a list

TessaryJobEvent pushed_event(const JobSubscription &subscription, TessaryJobEventType type, char *job_id)
{
    return {.event_type = type,
            .JobID = job_id,
            .bytes = -1,
            .page_number = -1,
            .rip_index = -1,
            .device_index = 0,
            .attributes = nullptr,
            .server_handle = subscription.server};
}

// A connection also brings what its other subscriptions have asked for.
bool is_meant_for(const JobSubscription &subscription, const zorpcore_event &message)
{
    switch (message.code) {
    case job_message::initial: return message.value == subscription.session_id;
    case job_message::changed: return !subscription.coalesces;
    case job_message::coalesced: return subscription.coalesces;
    default: return true;
    }
}

AttributeList attributes_in(std::string_view rest, const Meaning &meaning, const zorpcore_event &message, int32 &device_index)
{
    if (meaning.carries == Carries::nothing) return nullptr;
    if (meaning.carries == Carries::change)
        return unpack_change(rest, static_cast<char>(message.value), message.index, device_index);
    if (meaning.code == job_message::deleted && rest.size() <= bytes_of_bare_deletion) return nullptr;
    AttributeList list = unpack_list(rest);
    if (meaning.carries == Carries::list_with_device) take_device_index(list.get(), device_index);
    return list;
}

void deliver(const JobSubscription &subscription, const Meaning &meaning, const zorpcore_event &message)
{
    Payload payload(message);
    const auto id = payload.whole_text();
    if (!id || subscription.list.makes_up_for(message, *id)) return;
    const Text job_id = new_text(*id);

    TessaryJobEvent event = pushed_event(subscription, meaning.type, job_id.get());
    if (meaning.code == job_message::list_changed && subscription.coalesces)
        event.event_type = TESSARY_JOBEVENTTYPE_COALESCED_CHANGE;
    if (meaning.value) event.*meaning.value = message.value;
    if (meaning.index) event.*meaning.index = message.index;
    const AttributeList attributes = attributes_in(payload.rest(), meaning, message, event.device_index);
    if (meaning.carries == Carries::change && !attributes) return;
    event.attributes = attributes.get();

    const bool passes_anyway = subscription.every_deletion && meaning.code == job_message::deleted;
    if (passes_anyway || !filter_blocks_event(&event, subscription.filter)) subscription.subscriber.count_and_deliver(event);
}

bool asks_for(const Attribute &wish, const Attribute &attribute)
{
    if (!wish.key || !attribute.key) return false;
    if (attribute.has_key(wish.key)) return !wish.value || are_equal(wish.value, attribute.value);
    return wish.key[0] == '/' && std::string_view(wish.key + 1).starts_with(attribute.key);
}

char *last_id_in(const TessaryAttributes *list)
{
    char *id = nullptr;
    for (const Attribute entry : Entries(list))
        if (entry.has_key("ID") && entry.value) id = list->values[entry.index];
    return id;
}

} // namespace

void trpc_callback_JOBM_getEvents(zorpcore_event *message, void *state)
{
    const auto &subscription = *static_cast<const JobSubscription *>(state);
    const auto meaning = std::ranges::find(meanings, message->code, &Meaning::code);
    if (meaning == std::end(meanings)) return;
    if (!subscription.hold_back.wait() || !is_meant_for(subscription, *message)) return;

    const bool ends_list = message->code == job_message::initial && message->index == 1;
    if (ends_list)
        con_unset_interest(subscription.server, message->connection, message->code, 0, 0, read(subscription.server->encrypted));
    else
        deliver(subscription, *meaning, *message);
}

boolean filter_blocks_event(TessaryJobEvent *event, TessaryAttributes *filter)
{
    if (!event || !event->attributes) return false;
    const Entries wishes(filter);
    const Entries attributes(event->attributes);
    bool passes = false;
    int64 locked_pairs = 0; // of a wish and an attribute: applications may rely on this way of counting
    for (const Attribute wish : wishes) {
        if (wish.has_key("ID") && wish.value) {
            const bool is_that_job = are_equal(wish.value, event->JobID);
            if (wish.locked && !is_that_job) return true;
            passes = passes || is_that_job;
        } else if (wish.locked) {
            locked_pairs += attributes.size();
        } else {
            for (const Attribute attribute : attributes) passes = passes || asks_for(wish, attribute);
        }
    }
    return !passes && locked_pairs != wishes.size();
}

int32 plq4_hack_for_lame_id_change_handling(void *state, TessaryJobEvent *event)
{
    if (!state || !event) return 0;
    const auto &subscription = *static_cast<const JobSubscription *>(state);
    const tshx *const record = tessary_get_tshx(subscription.server);
    char *const new_id = last_id_in(event->attributes);
    if (!record || !are_equal(record->protocol, "plq4") || !new_id || are_equal(new_id, event->JobID)) return 0;

    const auto tell = [&](TessaryJobEventType type, char *job_id, TessaryAttributes *attributes) {
        TessaryJobEvent told = pushed_event(subscription, type, job_id);
        told.device_index = event->device_index;
        told.attributes = attributes;
        subscription.subscriber.deliver(told);
    };
    tell(TESSARY_JOBEVENTTYPE_DELETED, event->JobID, nullptr);
    AttributeList attributes;
    if (Session jobs(subscription.server, JOBM_openSession, JOBM_closeSession); !failed(jobs.result()))
        JOBM_getJobAttributes(jobs, new_id, attributes.out(), nullptr);
    tell(TESSARY_JOBEVENTTYPE_NEW_JOB, new_id, attributes.get());
    return 1;
}
