// Which pages a server can print of itself, and their keys. For an older server the library has to know both.
#include <cstdlib>
#include <vector>

#include "api/shared/fallback.h"
#include "api/shared/features.h"
#include "api/shared/owned.h"
#include "api/shared/results.h"

using namespace zorp10;

namespace {

struct KnownPage {
    TessaryPage page;
    uint64 bit;      // in the feature "LCDPages"; 0: it is never listed
    const char *key; // NULL: it has none
};

// In the order in which they are listed.
constexpr KnownPage known_pages[] = {
    {TESSARY_PS_TEST_PAGE, 0x2, "PSTESTPAGE"},    {TESSARY_PCL_TEST_PAGE, 0x40, "PCLTESTPAGE"},
    {TESSARY_CONFIG_PAGE, 0x1, "CONFIGTITLE"},    {TESSARY_JOB_LOG, 0x10, "JOBLOGTITLE"},
    {TESSARY_CONTROL_PANEL, 0x4, "HELPTITLE"},    {TESSARY_COLOR_CHART, 0x80, "COLREFTITLE"},
    {TESSARY_PS_FONT_LIST, 0x8, "FONTLISTTITLE"}, {TESSARY_PCL_FONT_LIST, 0x20, "PCLFONTLIST"},
    {TESSARY_EMAIL_LOG, 0x100, "MAILCOMMLOG"},    {TESSARY_FTP_LOG, 0x200, "SFTP_LOGNAME"},
    {TESSARY_KESTRO_ERROR_LOG, 0x400, nullptr},   {TESSARY_DEMO_PAGE, 0, "DEMOPAGETITLE"},
};

TessaryResult known_key(TessaryPage page, char **page_key)
{
    const KnownPage *const known = std::ranges::find(known_pages, page, &KnownPage::page);
    if (!page_key || known == std::end(known_pages) || !known->key) return TESSARY_RESULT_BAD_PARAM;
    clear(page_key);
    new_text(known->key).hand_to(page_key);
    return TESSARY_RESULT_OK;
}

// Of several entries the last one that begins with a number decides.
uint64 page_mask(const Features &features)
{
    uint64 mask = 0;
    for (const char *const value : features.values_of("LCDPages")) {
        if (!value) continue;
        char *end = nullptr;
        const uint64 number = std::strtoull(value, &end, 16);
        if (end != value) mask = number;
    }
    return mask;
}

TessaryResult pages_from_features(TessaryServerHandle *handle, TessaryPage **page_list, int32 *num_pages)
{
    if (!page_list || !num_pages) return TESSARY_RESULT_BAD_PARAM;
    const Features features(handle);
    if (failed(features.result())) return TESSARY_RESULT_SYSTEM_ERROR;

    clear(page_list, num_pages);
    const uint64 mask = page_mask(features);
    std::vector<TessaryPage> pages;
    for (const KnownPage &known : known_pages)
        if (mask & known.bit) pages.push_back(known.page);
    if (!pages.empty()) OwnedArray<TessaryPage>::of(pages).hand_to(page_list, num_pages);
    return TESSARY_RESULT_OK;
}

} // namespace

TessaryResult trpc_blocking_DEV_getPageName(TessaryServerHandle *server_handle, TessaryPage page, char **page_key,
                                            TessaryNBTicket *)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    const auto ask_server = [&] {
        Text key;
        const TessaryResult result = trpc_physical_DEV_getPageName(server_handle, page, key.out(), nullptr);
        if (!failed(result)) key.hand_to(page_key);
        return result;
    };
    return with_fallback(ask_server, [&] { return known_key(page, page_key); });
}

TessaryResult trpc_blocking_DEV_getAvailablePages(TessaryServerHandle *server_handle, TessaryPage **page_list, int32 *num_pages,
                                                  TessaryNBTicket *)
{
    if (!server_handle) return TESSARY_RESULT_INVALID_HANDLE;
    const auto ask_server = [&] {
        OwnedArray<TessaryPage> pages;
        const TessaryResult result = trpc_physical_DEV_getAvailablePages(server_handle, pages.out(), pages.count_out(), nullptr);
        if (!failed(result)) pages.hand_to(page_list, num_pages);
        return result;
    };
    return with_fallback(ask_server, [&] { return pages_from_features(server_handle, page_list, num_pages); });
}
