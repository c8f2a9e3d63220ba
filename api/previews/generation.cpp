// Making a set of previews: a hidden duplicate of the job is ripped, and the images of its pages are saved with the job.
#include <thread>

#include "api/jobs/single_job.h"
#include "api/previews/hidden_duplicate.h"
#include "api/previews/page_image.h"
#include "api/previews/recorded_sets.h"
#include "api/previews/rip_settings.h"
#include "api/previews/tag_claim.h"
#include "api/shared/numbers.h"
#include "api/shared/outcome.h"
#include "api/shared/progress.h"
#include "api/shared/texts.h"
#include "services/ticket_id.h"

using namespace zorp10;
using namespace zorp10::previews;

namespace {

// The operation's large_image: above 0 they are large, and below 0 that is measured.
constexpr int32 ordinary = 0;
constexpr int32 automatic = -1;

struct Order {
    TessarySessionHandle *session;
    const char *job_id;
    int32 large_image;
    const TessaryAttributes *settings; // the caller's
    TessaryNBTicket *ticket;
    Resolution resolution{};

    bool is_automatic() const { return large_image < 0; }
    bool has_settings() const { return Entries(settings).size() > 0; }
};

void set_value(TessaryAttributes *settings, const char *key, const std::string &value)
{
    trpc_blocking_tessary_update_attribute(settings, key, value.c_str(), false);
    if (!are_equal(value_of(settings, key), value.c_str())) throw std::bad_alloc();
}

TessaryResult add_resolution(Order &order, PreviewSet &set)
{
    order.resolution = choose_resolution(order.session, order.job_id, set.image_size);
    if (order.resolution.dpi != 0) {
        const std::string dpi = std::to_string(order.resolution.dpi);
        set_value(set.settings.get(), "RIPPreviewMode", "YES");
        set_value(set.settings.get(), "OvResolution", dpi + "x" + dpi + "dpi");
    }
    return order.resolution.result;
}

// The shorter edge of the ripped pages, or else what the resolution was expected to give.
int64 pixels_of(const Order &order, JobReader &ripped)
{
    const auto pixels = [&](const char *key) { return leading_number<int64>(ripped.value(key).get()).value_or(0); };
    const int64 height = pixels("OvPixelHeightOutputAttr");
    const int64 width = pixels("OvPixelWidthOutputAttr");
    return height > 0 && width > 0 ? std::min(height, width) : order.resolution.pixels;
}

ImageKind kind_of_images(const Order &order, JobReader &ripped, const PreviewSet &set)
{
    const bool large = order.is_automatic() ? pixels_of(order, ripped) > 8 * int64{set.image_size} : order.large_image > 0;
    return {large ? TESSARY_IMAGE_SIZE_USER_SIZE_MAX : TESSARY_IMAGE_SIZE_USER_SIZE_MAX2, set.image_size, set.format};
}

// An image may not be ready yet when the RIP has ended.
PageImage await_image(TessarySessionHandle *session, const char *duplicate, int32 page, const ImageKind &kind)
{
    constexpr int most_requests = 5;
    for (int requests = 1;; ++requests) {
        const PageImage image = request_image(session, duplicate, page, kind);
        if (image.result != TESSARY_RESULT_ITEM_NOT_FOUND || requests == most_requests) return image;
        std::this_thread::sleep_for(requests * std::chrono::milliseconds(200));
    }
}

TessaryResult save_image(const Order &order, const PageImage &image, Text &path)
{
    const TessaryResult saved = JOBM_saveTempfile(order.session, order.job_id, image.path.data(), path.out(), nullptr);
    if (failed(saved)) path.reset();
    return with_output(saved, !is_blank(path.get()));
}

// Only a refusal may leave a page without its image, since that hole stays in the set for good.
TessaryResult save_pages(const Order &order, const char *duplicate, int32 count, PreviewSet &set)
{
    JobReader ripped(order.session, duplicate);
    const ImageKind kind = kind_of_images(order, ripped, set);
    if (failed(ripped.result())) return ripped.result();

    const TicketId ticket(order.ticket);
    for (int32 page = 1; page <= count; ++page) {
        if (!ticket.report(1, percent_done(page, count))) return TESSARY_RESULT_CANCELED;
        Text &path = set.pages.emplace_back();
        const PageImage image = await_image(order.session, duplicate, page, kind);
        if (failed(image.result) && (is_unknown(image.result) || page == count)) return image.result;
        if (failed(image.result)) continue;

        set.rotation = image.rotation;
        if (const TessaryResult saved = save_image(order, image, path); is_unknown(saved)) return saved;
    }
    return ticket.cancelled() ? TESSARY_RESULT_CANCELED : TESSARY_RESULT_OK;
}

TessaryResult count_pages(TessarySessionHandle *session, const char *duplicate, int32 &count)
{
    constexpr int32 most_in_a_list = std::numeric_limits<int32>::max() / sizeof(char *); // the library's heap has no larger block
    if (const TessaryResult result = ask(JOBM_getNumPages, session, duplicate, &count); failed(result)) return result;
    if (count < 0) return TESSARY_RESULT_PROTOCOL_ERROR;
    return count > most_in_a_list ? TESSARY_RESULT_GENERAL_FAILURE : TESSARY_RESULT_OK;
}

TessaryResult make_images(const Order &order, PreviewSet &set)
{
    HiddenDuplicate duplicate(order.session, order.job_id);
    if (failed(duplicate.result())) return duplicate.result();
    // Images with the resolution refused are still the right ones. Images without the caller's settings aren't.
    const TessaryResult written = JOBM_setJobAttributes(order.session, duplicate.id(), set.settings.get(), nullptr);
    if (is_unknown(written) || (failed(written) && order.has_settings())) return written;
    if (const TessaryResult result = duplicate.rip(order.ticket); failed(result)) return result;

    int32 count = 0;
    if (const TessaryResult result = count_pages(order.session, duplicate.id(), count); failed(result)) return result;
    return save_pages(order, duplicate.id(), count, set);
}

TessaryResult make_set(Order order, const TessaryAttributes *job, PreviewSet set, TagClaim &claim, Text &tag)
{
    const TessaryResult chosen = order.is_automatic() ? add_resolution(order, set) : TESSARY_RESULT_OK;
    if (failed(chosen)) return chosen;
    uint32 seconds = 0, microseconds = 0;
    const TessaryResult clock = ask(SERVER_getTimeOfDay, order.session->server_handle, &seconds, &microseconds);
    if (failed(clock)) return clock;
    if (const TessaryResult result = make_images(order, set); failed(result)) return result;

    tag = new_text(claim.choose(job, seconds, microseconds));
    const AttributeList record = create_page_preview_attrs(tag.get(), std::move(set));
    return JOBM_setJobAttributes(order.session, order.job_id, record.get(), nullptr);
}

TessaryResult find_or_make_set(const Order &order, int32 image_size, TessaryImageFormat format, Text &tag)
{
    TagClaim claim;
    const ScopeKeys rerip = read_scope_keys(order.session->server_handle, rerip_scope, true);
    AttributeList job;
    if (const TessaryResult result = JOBM_getJobAttributes(order.session, order.job_id, job.out(), nullptr); failed(result))
        return result;
    if (!job) return TESSARY_RESULT_PROTOCOL_ERROR;

    PreviewSet set{.image_size = image_size,
                   .format = format,
                   .settings = order.has_settings() ? copy_of(order.settings) : new_record<TessaryAttributes>(),
                   .properties = properties_of(job.get(), rerip)};
    tag = copy_of(matching_tag(job.get(), set, rerip));
    return tag ? TESSARY_RESULT_OK : make_set(order, job.get(), std::move(set), claim, tag);
}

} // namespace

TessaryResult trpc_blocking_JOBM_generatePagePreviews2(TessarySessionHandle *session, const char *JobID, int32 image_size,
                                                       TessaryImageFormat image_format, int32 large_image,
                                                       TessaryAttributes *temp_settings, char **preview_tag,
                                                       TessaryNBTicket *nbticket)
try {
    clear(preview_tag);
    if (!session) return TESSARY_RESULT_INVALID_HANDLE;
    Text tag;
    const TessaryResult result =
        find_or_make_set({session, JobID, large_image, temp_settings, nbticket}, image_size, image_format, tag);
    if (nb_is_canceled(nbticket)) return TESSARY_RESULT_CANCELED; // whose caller expects no tag
    if (!failed(result)) tag.hand_to(preview_tag);
    return result;
} catch (const std::bad_alloc &) {
    return TESSARY_RESULT_GENERAL_FAILURE;
}

TessaryResult trpc_blocking_JOBM_generatePagePreviews(TessarySessionHandle *session, const char *JobID, int32 image_size,
                                                      TessaryImageFormat image_format, TessaryAttributes *temp_settings,
                                                      char **preview_tag, TessaryNBTicket *nbticket)
{
    return trpc_blocking_JOBM_generatePagePreviews2(session, JobID, image_size, image_format, ordinary, temp_settings,
                                                    preview_tag, nbticket);
}

TessaryResult trpc_blocking_JOBM_generatePagePreviews_auto(TessarySessionHandle *session, const char *JobID, int32 image_size,
                                                           TessaryImageFormat image_format, TessaryAttributes *temp_settings,
                                                           char **preview_tag, TessaryNBTicket *nbticket)
{
    return trpc_blocking_JOBM_generatePagePreviews2(session, JobID, image_size, image_format, automatic, temp_settings,
                                                    preview_tag, nbticket);
}
