// Caches and conversions when the library's heap runs out.
#include "heap_watch.h"
#include "text_session.h"

namespace {

using TextMemory = LocalisationTest;

TEST_F(TextMemory, ACacheIsBuiltWholeOrNotAtAll)
{
    TessaryResult result = TESSARY_RESULT_UNINITIALIZED;
    bool ran_out_while_building = false;
    for (int allocations = 0; result != TESSARY_RESULT_OK; ++allocations) {
        ASSERT_LT(allocations, 100);
        const std::size_t blocks = heap_watch::blocks().size();
        {
            TextSession session(handle, "en_US");
            heap_watch::allocations_left = allocations;
            result = LOCL_cacheStrings(session, nullptr);
            heap_watch::allocations_left = -1;
            ran_out_while_building = result == TESSARY_RESULT_OK ? ran_out_while_building : result == TESSARY_RESULT_SYSTEM_ERROR;
            server.forget();
            EXPECT_EQ(session.texts({"size", "tray"}), (Texts{"Size", "Tray"}));
            EXPECT_EQ(requests(), result == TESSARY_RESULT_OK ? Texts{} : Texts{"LOCL_getStrings"});
        }
        EXPECT_EQ(heap_watch::blocks().size(), blocks) << allocations;
    }
    EXPECT_TRUE(ran_out_while_building);
}

TEST_F(TextMemory, ALookupNeverSucceedsWithoutItsCachedTexts)
{
    TextSession session(handle, "en_US");
    session.cache();
    const std::size_t blocks = heap_watch::blocks().size();
    for (int allocations = 0; allocations < 8; ++allocations) {
        heap_watch::allocations_left = allocations;
        const bool whole = session.texts({"size", "tray"}) == Texts{"Size", "Tray"};
        EXPECT_EQ(whole, session.result == TESSARY_RESULT_OK);
        heap_watch::allocations_left = allocations;
        const bool found = session.text("size") == "Size";
        EXPECT_EQ(found, session.result == TESSARY_RESULT_OK);
    }
    heap_watch::allocations_left = -1;
    EXPECT_EQ(heap_watch::blocks().size(), blocks);
}

TEST_F(TextMemory, AConversionProducesNothing)
{
    char own = 0, *output = &own;
    int32 size = 7;
    heap_watch::allocations_left = 0;
    EXPECT_EQ(LOCL_UTF8_to_UCS2("a", 1, &output, &size), TESSARY_RESULT_OK);
    heap_watch::allocations_left = -1;
    EXPECT_EQ(output, nullptr);
    EXPECT_EQ(size, 0);
}

} // namespace
