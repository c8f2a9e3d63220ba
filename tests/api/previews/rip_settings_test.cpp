// The resolution at which a set is ripped, and the exported functions behind that choice.
#include "api/previews/rip_settings.h"

#include "preview_stage.h"

namespace {

void list_resolutions(PreviewStage &stage, const Texts &names)
{
    printserver::Settings::Key key{"OvResolution"};
    for (const std::string &name : names) key.values.push_back({name});
    stage.server.settings.add(0, key);
}

TEST_F(PreviewTest, TheServersSquareResolutionsAreListedAscending)
{
    list_resolutions(*this,
                     {"600x600", "1200x600", " 300x 300dpi", "150 x150", "400", "600x600dpi", "0x0", "9999999999x9999999999"});
    int32 *listed = nullptr, count = 0, free_choice = 0;
    ASSERT_EQ(jobm_get_server_resolutions(session, &listed, &count, &free_choice), 0);
    EXPECT_THAT(std::vector(listed, listed + count), ElementsAre(300, 600, 600));
    EXPECT_EQ(free_choice, 1);
    std::free(listed);

    server.settings.remove(0, "RIPPreviewMode");
    server.settings.remove(0, "OvResolution");
    refuse("ATTR_closeSession", TESSARY_RESULT_BUSY);
    EXPECT_EQ(jobm_get_server_resolutions(session, &listed, &count, &free_choice), TESSARY_RESULT_BUSY);
    EXPECT_TRUE(!listed && count == 0 && free_choice == 0);
}

TEST_F(PreviewTest, TheShorterEdgeIsTruncatedAndNeedsBoth)
{
    const std::tuple<const char *, const char *, int32> cases[] = {
        {" 792.4", "612.9pt", 612}, {"0.9", "792", 0}, {"wide", "792", 0}, {"nan", "792", 0}, {"1e30", "inf", INT32_MAX}};
    for (const auto &[width, height, edge] : cases) {
        set({{"FirstPageX", width}, {"FirstPageY", height}});
        EXPECT_EQ(jobm_get_min_first_page_size(session, id.c_str()), edge) << width;
    }
}

TEST_F(PreviewTest, ListsMatchWhereADefaultStandsInForAMissingValue)
{
    char **keys = nullptr, **defaults = nullptr;
    int32 count = 0;
    ASSERT_EQ(get_interesting_keys(handle, &keys, &defaults, &count), 0);
    const AttributeList usual({{"OvScale", "100"}, {"title", "Menu"}}), half({{"OvScale", "50"}});
    EXPECT_EQ(check_attr_match(usual, nullptr, keys, defaults, count), 1);
    EXPECT_EQ(check_attr_match(usual, nullptr, keys, nullptr, count), 0);
    EXPECT_EQ(check_attr_match(usual, half, keys, defaults, count), 0);
    EXPECT_EQ(check_attr_match(nullptr, nullptr, keys, nullptr, count), 1);
    freeStringList(keys, count);
    freeStringList(defaults, count);
}

TEST(AutomaticPreviews, TheResolutionIsJustFineEnough)
{
    const Texts usual{"600x600", "150x150", "300x300"};
    const struct {
        bool free_choice;
        Texts listed;
        const char *edge;
        int32 image_size;
        std::optional<std::string> resolution;
    } cases[] = {{true, usual, "612", 1000, "120x120dpi"},
                 {true, usual, "612", 1020, "125x125dpi"},
                 {true, usual, "612", 100, "72x72dpi"},
                 {true, usual, "612", 9000, "600x600dpi"},
                 {true, usual, "0", 100, "600x600dpi"},
                 {true, {}, "0", 100, std::nullopt},
                 {true, {}, "1", INT32_MAX, "2147483647x2147483647dpi"},
                 {false, usual, "612", 1275, "300x300dpi"},
                 {false, usual, "612", 9000, "600x600dpi"},
                 {false, {}, "612", 100, std::nullopt}};
    for (const auto &one : cases) {
        PreviewStage stage;
        if (!one.free_choice) stage.server.settings.remove(0, "RIPPreviewMode");
        list_resolutions(stage, one.listed);
        stage.set({{"FirstPageX", one.edge}});
        char *tag = nullptr;
        ASSERT_EQ(JOBM_generatePagePreviews_auto(stage.session, stage.id.c_str(), one.image_size, TESSARY_IMAGE_FORMAT_JPG,
                                                 nullptr, &tag, nullptr),
                  0);
        const Attributes added =
            one.resolution ? Attributes{{"RIPPreviewMode", "YES"}, {"OvResolution", one.resolution}} : Attributes();
        EXPECT_EQ((*stage.sets()[taken(tag)].nested)["settings"].nested, added) << one.image_size;
    }
}

TEST(AutomaticPreviews, ImagesAreLargeWhenAskedForOrWhenThePagesAreFarLarger)
{
    const struct {
        int32 large, image_size;
        const char *height, *width;
        int size_code;
    } cases[] = {{-1, 400, "4000", "3200", 5}, {-1, 400, "5000", "3201", 4}, {0, 400, "5000", "4000", 5}, {1, 400, "1", "1", 4},
                 {-1, 76, "1", "none", 4},     {-1, 77, "5000", "none", 5}}; // 72 dpi give 612 pixels
    for (const auto &one : cases) {
        PreviewStage stage;
        stage.generate({{"OvPixelHeightOutputAttr", one.height}, {"OvPixelWidthOutputAttr", one.width}}, one.image_size,
                       one.large);
        EXPECT_EQ(stage.size_codes(), std::vector<std::int64_t>(3, one.size_code)) << one.image_size << ' ' << one.width;
    }
}

} // namespace
