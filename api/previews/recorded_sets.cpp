/*
 * Turns a finished set of previews into attributes to be stored with a job, and finds, compares
 * and reads such sets again. properties_of picks out the job's own values for the rerip keys;
 * matching_tag later lays a set's settings over them and compares the outcome with that of a
 * wanted set. create_page_preview_attrs writes the nesting that the lookups walk, so a key changed
 * in one of them must change in the others too.
 */
#include "api/previews/recorded_sets.h"

#include <string>
#include <unordered_map>

#include "api/previews/rip_settings.h"
#include "api/shared/numbers.h"
#include "api/shared/outcome.h"

using namespace zorp10;
using namespace zorp10::previews;

namespace {

constexpr char sets_key[] = "pagePreviews";

// Index 0 gives "page_1". Writing and reading both take their keys from here, which keeps them in
// step.
std::string page_key(std::size_t index) { return "page_" + std::to_string(index + 1); }

// Keys that begin with a full stop are neither sets nor settings.
bool counts(const char *key) { return key && key[0] != '.'; }

// -1 stands for a number that is missing or can't be read.
int32 number_in(const TessaryAttributes *set, const char *key) { return leading_number<int32>(value_of(set, key)).value_or(-1); }

// Without the keys there is no telling which sets differ. A server that doesn't know the scope has said that none do.
bool knows_keys(const ScopeKeys &rerip) { return !failed(rerip.listing) || rerip.listing == TESSARY_RESULT_NO_SUCH_SCOPE; }

// What a RIP would see of the keys. Of several settings for one key the last holds.
AttributeList in_effect(const TessaryAttributes *properties, const TessaryAttributes *settings, const ScopeKeys &rerip)
{
    ListBuilder values;
    for (const char *const key : rerip.keys) {
        if (!key) continue;
        // A key with a leading full stop gets its value from the properties, even if the settings
        // have an entry for it.
        const auto setting = counts(key) ? last_entry(settings, key) : std::nullopt;
        values.add(key, setting ? setting->value : value_of(properties, key));
    }
    return values.finish();
}

// Moves the texts out but leaves the vector at its length, with its elements used up.
AttributeList page_list(std::vector<Text> &pages)
{
    ListBuilder list;
    for (std::size_t i = 0; i < pages.size(); ++i) list.add(new_text(page_key(i)), std::move(pages[i]));
    return list.finish_unless_empty();
}

// The server may keep them in any order.
OwnedArray<char *> pages_in(const TessaryAttributes *list, int32 count)
{
    // The map's keys are views into the list, which has to outlive it. emplace keeps the first of
    // two entries with the same key.
    std::unordered_map<std::string_view, const char *> paths;
    for (const Attribute entry : Entries(list))
        if (entry.key) paths.emplace(entry.key, entry.value);
    auto pages = OwnedArray<char *>::of_zeros(static_cast<std::size_t>(count));
    // A page without an entry stays NULL, so the array always has count elements and index i is
    // page i + 1.
    for (std::size_t i = 0; i < pages.size(); ++i)
        if (const auto path = paths.find(page_key(i)); path != paths.end()) pages[i] = copy_of(path->second).release();
    return pages;
}

} // namespace

// The tag returned belongs to the job's list and is good only as long as that is.
const char *previews::matching_tag(const TessaryAttributes *job, const PreviewSet &wanted, const ScopeKeys &rerip)
{
    if (!knows_keys(rerip)) return nullptr;
    const AttributeList requested = in_effect(wanted.properties.get(), wanted.settings.get(), rerip);
    for (const Attribute set : Entries(nested_of(job, sets_key))) {
        if (!counts(set.key)) continue;
        if (number_in(set.nested, "size") != wanted.image_size || number_in(set.nested, "format") != wanted.format) continue;
        // Both sides are reduced to their effective values first. A set whose job had "A" and
        // whose setting said "B" therefore matches a wanted one whose job has "B" and no setting.
        const AttributeList stored = in_effect(nested_of(set.nested, "properties"), nested_of(set.nested, "settings"), rerip);
        if (check_attr_match(stored.get(), requested.get(), rerip.keys.get(), rerip.defaults.get(), rerip.keys.count()))
            return set.key;
    }
    return nullptr;
}

// Where the keys aren't known, any might be among them. With none the set would later pass for one of the defaults.
AttributeList previews::properties_of(const TessaryAttributes *job, const ScopeKeys &rerip)
{
    ListBuilder properties;
    // A key without a value is left out, so that check_attr_match later puts the key's default in
    // its place.
    const auto keep = [&](const char *key, const char *value) {
        if (key && value) properties.add(key, value);
    };
    if (knows_keys(rerip))
        for (const char *const key : rerip.keys) keep(key, key ? value_of(job, key) : nullptr);
    else
        for (const Attribute entry : Entries(job)) keep(entry.key, entry.value);
    return properties.finish();
}

bool previews::has_set(const TessaryAttributes *job, const char *tag)
{
    return first_entry(nested_of(job, sets_key), tag).has_value();
}

AttributeList previews::create_page_preview_attrs(const char *tag, PreviewSet set)
{
    // Built from the inside out: the fields, then the tag around them, then "pagePreviews" around
    // that.
    ListBuilder fields;
    fields.add("size", std::to_string(set.image_size).c_str());
    fields.add("format", std::to_string(set.format).c_str());
    fields.add("rotation", std::to_string(set.rotation).c_str());
    // The count is the entry's value and the paths are its nested list. The two arguments may be
    // evaluated in either order, which does no harm because page_list doesn't change the vector's
    // size.
    fields.add("images", std::to_string(set.pages.size()).c_str(), false, page_list(set.pages));
    fields.add("settings", "", false, std::move(set.settings));
    fields.add("properties", "", false, std::move(set.properties));
    AttributeList sets = ListBuilder().add(tag, nullptr, false, fields.finish()).finish();
    return ListBuilder().add(sets_key, nullptr, false, std::move(sets)).finish();
}

TessaryResult trpc_blocking_JOBM_retrievePagePreviews(TessarySessionHandle *session, const char *JobID, const char *preview_tag,
                                                      char ***page_images, int32 *num_pages, int32 *image_rotation,
                                                      TessaryNBTicket *)
{
    if (!page_images || !num_pages) return TESSARY_RESULT_BAD_PARAM;
    clear(page_images, num_pages);
    AttributeList job;
    if (const TessaryResult result = ask(JOBM_getJobAttributes, session, JobID, job.out()); failed(result)) return result;

    // Without a tag the set is null, and the request ends at the count below like one for an
    // unknown tag.
    const TessaryAttributes *const set = preview_tag ? nested_of(nested_of(job.get(), sets_key), preview_tag) : nullptr;
    const TessaryAttributes *const images = nested_of(set, "images");
    const int32 count = number_in(set, "images");
    // Has to come before pages_in, which turns the count into an array size: -1 would become a
    // huge one. A count of "3" with two entries is refused as well, while surplus entries are
    // tolerated.
    if (count < 1 || Entries(images).size() < count) return TESSARY_RESULT_ITEM_NOT_FOUND;
    // The paths are copies, since the job's attributes are released on return.
    pages_in(images, count).hand_to(page_images, num_pages);
    // If no rotation was recorded, the set is still delivered and nothing is put into
    // image_rotation here.
    if (const auto rotation = leading_number<int32>(value_of(set, "rotation"))) put(image_rotation, *rotation);
    return TESSARY_RESULT_OK;
}
