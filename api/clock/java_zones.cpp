// The Java time-zone ids that the library knows. Many of these offsets are history by now, but applications and servers rely on
// the translations that follow from them, and from the order of the ids.
#include "api/clock/zone_matching.h"

namespace zorp10 {
namespace {

struct Row {
    ZoneKey key;
    std::initializer_list<const char *> ids;
};

// clang-format off
const Row java_zones[] = {
    {{ 660, 0}, {"Pacific/Niue", "Pacific/Apia", "MIT", "Pacific/Pago_Pago"}},
    {{ 600, 1}, {"America/Adak"}},
    {{ 600, 0}, {"Pacific/Tahiti", "Pacific/Fakaofo", "Pacific/Honolulu", "HST", "Pacific/Rarotonga"}},
    {{ 570, 0}, {"Pacific/Marquesas"}},
    {{ 540, 1}, {"America/Anchorage", "AST"}},
    {{ 540, 0}, {"Pacific/Gambier"}},
    {{ 480, 1}, {"America/Vancouver", "America/Tijuana", "America/Los_Angeles", "PST"}},
    {{ 480, 0}, {"Pacific/Pitcairn"}},
    {{ 420, 1}, {"America/Edmonton", "America/Mazatlan", "America/Denver", "MST"}},
    {{ 420, 0}, {"America/Dawson_Creek", "America/Phoenix", "PNT"}},
    {{ 360, 1}, {"America/Winnipeg", "Pacific/Easter", "America/Mexico_City", "America/Chicago", "CST"}},
    {{ 360, 0}, {"America/Belize", "America/Regina", "Pacific/Galapagos", "America/Guatemala", "America/Tegucigalpa",
                 "America/El_Salvador", "America/Costa_Rica", "America/Managua"}},
    {{ 300, 1}, {"America/Nassau", "America/Montreal", "America/Havana", "America/Grand_Turk", "America/New_York", "EST"}},
    {{ 300, 0}, {"America/Porto_Acre", "America/Bogota", "America/Guayaquil", "America/Jamaica", "America/Cayman",
                 "America/Panama", "America/Lima", "America/Indianapolis", "IET", "America/Port-au-Prince"}},
    {{ 240, 1}, {"Antarctica/Palmer", "Atlantic/Bermuda", "America/Cuiaba", "America/Halifax", "Atlantic/Stanley",
                 "America/Thule", "America/Asuncion", "America/Santiago"}},
    {{ 240, 0}, {"America/Antigua", "America/Anguilla", "America/Curacao", "America/Aruba", "America/Barbados", "America/La_Paz",
                 "America/Manaus", "America/Dominica", "America/Santo_Domingo", "America/Grenada", "America/Guadeloupe",
                 "America/Guyana", "America/St_Kitts", "America/St_Lucia", "America/Martinique", "America/Montserrat",
                 "America/Puerto_Rico", "PRT", "America/Port_of_Spain", "America/St_Vincent", "America/Tortola",
                 "America/St_Thomas", "America/Caracas"}},
    {{ 210, 1}, {"America/St_Johns", "CNT"}},
    {{ 180, 1}, {"America/Fortaleza", "America/Godthab", "America/Miquelon", "America/Sao_Paulo", "BET"}},
    {{ 180, 0}, {"America/Cayenne", "America/Paramaribo", "America/Montevideo", "America/Buenos_Aires", "AGT"}},
    {{ 120, 0}, {"America/Noronha", "Atlantic/South_Georgia"}},
    {{  60, 1}, {"America/Scoresbysund", "Atlantic/Azores"}},
    {{  60, 0}, {"Atlantic/Jan_Mayen", "Atlantic/Cape_Verde"}},
    {{   0, 1}, {"Atlantic/Faeroe", "Atlantic/Canary", "Europe/Dublin", "Europe/Lisbon", "Europe/London", "WET"}},
    {{   0, 0}, {"Africa/Ouagadougou", "Africa/Abidjan", "Africa/Accra", "Africa/Banjul", "Africa/Conakry", "Africa/Bissau",
                 "Atlantic/Reykjavik", "Africa/Monrovia", "Africa/Casablanca", "Africa/Timbuktu", "Africa/Nouakchott",
                 "Atlantic/St_Helena", "Africa/Freetown", "Africa/Dakar", "Africa/Sao_Tome", "Africa/Lome", "GMT", "UTC"}},
    {{ -60, 1}, {"Europe/Andorra", "Europe/Tirane", "Europe/Vienna", "Europe/Brussels", "Europe/Zurich", "Europe/Prague",
                 "Europe/Berlin", "Europe/Copenhagen", "Europe/Madrid", "Europe/Gibraltar", "Europe/Budapest", "Europe/Rome",
                 "Europe/Vaduz", "Europe/Luxembourg", "Europe/Monaco", "Europe/Malta", "Africa/Windhoek", "Europe/Amsterdam",
                 "Europe/Oslo", "Europe/Warsaw", "Europe/Stockholm", "Europe/Belgrade", "Europe/Paris", "ECT"}},
    {{ -60, 0}, {"Africa/Luanda", "Africa/Porto-Novo", "Africa/Bangui", "Africa/Kinshasa", "Africa/Douala", "Africa/Libreville",
                 "Africa/Malabo", "Africa/Niamey", "Africa/Lagos", "Africa/Ndjamena", "Africa/Tunis", "Africa/Algiers"}},
    {{-120, 1}, {"Europe/Sofia", "Europe/Minsk", "Asia/Nicosia", "Africa/Cairo", "ART", "Europe/Helsinki", "Europe/Athens",
                 "Asia/Jerusalem", "Asia/Amman", "Asia/Beirut", "Europe/Vilnius", "Europe/Chisinau", "Europe/Bucharest",
                 "Europe/Kaliningrad", "Asia/Damascus", "Europe/Kiev", "Europe/Istanbul", "EET", "Europe/Simferopol"}},
    {{-120, 0}, {"Africa/Tripoli", "Africa/Bujumbura", "Africa/Gaborone", "Africa/Lubumbashi", "Africa/Maseru", "Africa/Blantyre",
                 "Africa/Maputo", "Africa/Kigali", "Africa/Mbabane", "Africa/Lusaka", "Africa/Harare", "CAT",
                 "Africa/Johannesburg", "Europe/Tallinn", "Europe/Riga"}},
    {{-180, 1}, {"Asia/Baghdad", "Europe/Moscow"}},
    {{-180, 0}, {"Africa/Khartoum", "Asia/Bahrain", "Africa/Djibouti", "Africa/Asmera", "Africa/Addis_Ababa", "EAT",
                 "Africa/Nairobi", "Indian/Comoro", "Asia/Kuwait", "Indian/Antananarivo", "Asia/Qatar", "Africa/Mogadishu",
                 "Africa/Dar_es_Salaam", "Africa/Kampala", "Asia/Aden", "Indian/Mayotte", "Asia/Riyadh"}},
    {{-210, 1}, {"Asia/Tehran", "MET"}},
    {{-240, 1}, {"Asia/Yerevan", "NET", "Asia/Baku", "Asia/Aqtau", "Europe/Samara", "Asia/Tbilisi"}},
    {{-240, 0}, {"Asia/Dubai", "Indian/Mauritius", "Asia/Muscat", "Indian/Reunion", "Indian/Mahe"}},
    {{-270, 0}, {"Asia/Kabul"}},
    {{-300, 1}, {"Asia/Bishkek", "Asia/Aqtobe", "Asia/Yekaterinburg"}},
    {{-300, 0}, {"Indian/Kerguelen", "Indian/Chagos", "Indian/Maldives", "Asia/Dushanbe", "Asia/Ashkhabad", "Asia/Tashkent",
                 "Asia/Karachi", "PLT"}},
    {{-330, 0}, {"Asia/Calcutta", "IST"}},
    {{-345, 0}, {"Asia/Katmandu"}},
    {{-360, 1}, {"Asia/Almaty", "Asia/Novosibirsk"}},
    {{-360, 0}, {"Antarctica/Mawson", "Asia/Thimbu", "Asia/Colombo", "Asia/Dacca", "BST"}},
    {{-390, 0}, {"Indian/Cocos", "Asia/Rangoon"}},
    {{-420, 1}, {"Asia/Krasnoyarsk"}},
    {{-420, 0}, {"Indian/Christmas", "Asia/Jakarta", "Asia/Phnom_Penh", "Asia/Vientiane", "Asia/Saigon", "VST", "Asia/Bangkok"}},
    {{-480, 1}, {"Asia/Ulan_Bator", "Asia/Irkutsk"}},
    {{-480, 0}, {"Antarctica/Casey", "Australia/Perth", "Asia/Brunei", "Asia/Hong_Kong", "Asia/Ujung_Pandang", "Asia/Macao",
                 "Asia/Kuala_Lumpur", "Asia/Manila", "Asia/Singapore", "Asia/Taipei", "Asia/Shanghai", "CTT"}},
    {{-540, 1}, {"Asia/Yakutsk"}},
    {{-540, 0}, {"Asia/Jayapura", "Asia/Pyongyang", "Asia/Seoul", "Pacific/Palau", "Asia/Tokyo", "JST"}},
    {{-570, 1}, {"Australia/Adelaide", "Australia/Broken_Hill"}},
    {{-570, 0}, {"Australia/Darwin", "ACT"}},
    {{-600, 1}, {"Australia/Hobart", "Asia/Vladivostok", "Australia/Sydney", "AET"}},
    {{-600, 0}, {"Antarctica/DumontDUrville", "Pacific/Truk", "Pacific/Guam", "Pacific/Saipan", "Pacific/Port_Moresby",
                 "Australia/Brisbane"}},
    {{-630, 1}, {"Australia/Lord_Howe"}},
    {{-660, 1}, {"Asia/Magadan"}},
    {{-660, 0}, {"Pacific/Ponape", "Pacific/Efate", "Pacific/Guadalcanal", "SST", "Pacific/Noumea", "Pacific/Kosrae"}},
    {{-690, 0}, {"Pacific/Norfolk"}},
    {{-720, 1}, {"Pacific/Fiji", "Antarctica/McMurdo", "Asia/Kamchatka", "Pacific/Auckland", "NST", "Asia/Anadyr"}},
    {{-720, 0}, {"Pacific/Tarawa", "Pacific/Majuro", "Pacific/Nauru", "Pacific/Funafuti", "Pacific/Wake", "Pacific/Wallis"}},
    {{-765, 1}, {"Pacific/Chatham"}},
    {{-780, 1}, {"Pacific/Tongatapu"}},
    {{-780, 0}, {"Pacific/Enderbury"}},
    {{-840, 0}, {"Pacific/Kiritimati"}},
};
// clang-format on

} // namespace

ZoneTree get_java_zones()
{
    ZoneTree tree;
    for (const Row &row : java_zones) tree.push_back({row.key, {row.ids.begin(), row.ids.end()}});
    return tree;
}

} // namespace zorp10
