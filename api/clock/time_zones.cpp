// The server's time zone, by the names in its list and by Java ids.
#include <map>

#include "api/clock/zone_matching.h"
#include "api/shared/outcome.h"
#include "api/shared/owned.h"

using namespace zorp10;

namespace {

struct Zone {
    std::string name;
    ZoneKey key;
};
using ZoneList = std::vector<Zone>;

// Those that have a name, in the server's order.
TessaryResult list_zones(TessaryServerHandle *server, ZoneList &zones)
{
    int32 count = 0;
    OwnedArray<char *> names(&count);
    OwnedArray<boolean> options(&count);
    OwnedArray<int32> offsets(&count);
    const TessaryResult result =
        trpc_blocking_SERVER_getSystemTimezoneList(server, names.out(), options.out(), offsets.out(), &count, nullptr);
    if (failed(result)) return result;
    if (count <= 0) return TESSARY_RESULT_ITEM_NOT_FOUND;
    for (std::size_t i = 0; i < std::min({names.size(), options.size(), offsets.size()}); ++i)
        if (names[i]) zones.push_back({names[i], {offsets[i], options[i]}});
    return TESSARY_RESULT_OK;
}

const Zone *first_named(const ZoneList &zones, std::string_view name)
{
    const auto found = std::ranges::find(zones, name, &Zone::name);
    return found == zones.end() ? nullptr : &*found;
}

// Without daylight saving if the server accepts that, whatever the zone's option is. Only a refusal says that it doesn't.
TessaryResult set_zone(TessaryServerHandle *server, const Zone &zone, boolean *uses_dst)
{
    TessaryResult result = trpc_blocking_SERVER_setSystemTimezone(server, zone.name.c_str(), 0, nullptr);
    if (failed(result) && !is_unknown(result))
        result = trpc_blocking_SERVER_setSystemTimezone(server, zone.name.c_str(), 1, nullptr);
    if (!failed(result)) put(uses_dst, static_cast<boolean>(zone.key.flag));
    return result;
}

// The groups stand in the order in which their keys first appear.
TessaryResult get_system_zones(TessaryServerHandle *server, ZoneTree &tree)
{
    ZoneList zones;
    const TessaryResult result = list_zones(server, zones);
    std::map<ZoneKey, std::size_t> places;
    for (Zone &zone : zones) {
        const auto [place, is_new] = places.emplace(zone.key, tree.size());
        if (is_new) tree.push_back({zone.key, {}});
        tree[place->second].names.push_back(std::move(zone.name));
    }
    return result;
}

enum class Into { system, java };

TessaryResult translate(TessaryServerHandle *server, const char *name, Into into, bool exact, ZoneMatch &match)
{
    if (!name) return TESSARY_RESULT_BAD_PARAM;
    ZoneTree system;
    if (const TessaryResult result = get_system_zones(server, system); failed(result)) return result;
    const ZoneTree java = get_java_zones();
    return into == Into::system ? best_match(name, java, system, exact, match) : best_match(name, system, java, exact, match);
}

struct KeyPlaces {
    int32 *offset;
    int32 *flag;

    void take(ZoneKey key) const
    {
        put(offset, static_cast<int32>(key.offset));
        put(flag, key.flag);
    }
};

TessaryResult translate_for_caller(TessaryServerHandle *server, const char *name, Into into, bool exact, char **translated,
                                   KeyPlaces from, KeyPlaces to)
{
    if (!translated) return TESSARY_RESULT_BAD_PARAM;
    ZoneMatch match{};
    if (const TessaryResult result = translate(server, name, into, exact, match); failed(result)) return result;
    new_text(match.name).hand_to(translated);
    from.take(match.from);
    to.take(match.to);
    return TESSARY_RESULT_OK;
}

} // namespace

TessaryResult trpc_blocking_SERVER_getSystemTimezoneEx(TessaryServerHandle *server_handle, char **zone_name, int32 *uses_dst,
                                                       TessaryNBTicket *)
{
    if (!zone_name) return TESSARY_RESULT_BAD_PARAM;
    ZoneList zones;
    if (const TessaryResult result = list_zones(server_handle, zones); failed(result)) return result;
    Text current;
    int32 setting = 0;
    const TessaryResult result = trpc_blocking_SERVER_getSystemTimezone(server_handle, current.out(), &setting, nullptr);
    if (failed(result)) return result;
    const Zone *const zone = current ? first_named(zones, current.get()) : nullptr;
    if (!zone) return TESSARY_RESULT_KEY_NOT_FOUND;
    current.hand_to(zone_name);
    put(uses_dst, zone->key.flag);
    return TESSARY_RESULT_OK;
}

TessaryResult trpc_blocking_SERVER_setTimezoneBySystemName(TessaryServerHandle *server_handle, const char *system_name,
                                                           boolean *uses_dst, TessaryNBTicket *)
{
    if (!system_name) return TESSARY_RESULT_BAD_PARAM;
    ZoneList zones;
    if (const TessaryResult result = list_zones(server_handle, zones); failed(result)) return result;
    const Zone *const zone = first_named(zones, system_name);
    return zone ? set_zone(server_handle, *zone, uses_dst) : TESSARY_RESULT_KEY_NOT_FOUND;
}

TessaryResult trpc_blocking_SERVER_setTimezoneByJavaName(TessaryServerHandle *server_handle, const char *java_name,
                                                         boolean *uses_dst, TessaryNBTicket *)
{
    ZoneMatch match{};
    if (const TessaryResult result = translate(server_handle, java_name, Into::system, false, match); failed(result))
        return result;
    return set_zone(server_handle, {match.name, match.to}, uses_dst);
}

TessaryResult trpc_blocking_SERVER_translateJavaToSystemTimezone(TessaryServerHandle *server_handle, const char *from_zone,
                                                                 char **to_zone, boolean exact_match, int32 *from_offset,
                                                                 int32 *from_flag, int32 *to_offset, int32 *to_flag,
                                                                 TessaryNBTicket *)
{
    return translate_for_caller(server_handle, from_zone, Into::system, exact_match, to_zone, {from_offset, from_flag},
                                {to_offset, to_flag});
}

TessaryResult trpc_blocking_SERVER_translateSystemToJavaTimezone(TessaryServerHandle *server_handle, const char *from_zone,
                                                                 char **to_zone, boolean exact_match, int32 *from_offset,
                                                                 int32 *from_flag, int32 *to_offset, int32 *to_flag,
                                                                 TessaryNBTicket *)
{
    return translate_for_caller(server_handle, from_zone, Into::java, exact_match, to_zone, {from_offset, from_flag},
                                {to_offset, to_flag});
}
