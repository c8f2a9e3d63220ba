// The operations that build their answers themselves, with the library's heap running out at each allocation in turn.
#include "starve.h"
#include "tray_media.h"

namespace {

using DevicesMemory = DevicesTest;

TEST_F(DevicesMemory, ConvertedTraysComeWholeOrNotAtAll)
{
    // Forces the library to convert the older call's trays itself, which is where it allocates.
    server.bend("DEV_getFineAlignTrayInfo", not_offered);
    starve([&] {
        TessaryFineAlignTrayInfo **trays = nullptr;
        int32 count = 0;
        const TessaryResult result = DEV_getFineAlignTrayInfo(handle, 0, &trays, &count, nullptr);
        // Lifts the limit once the call is over, so the checks and the release below do not run
        // out of memory themselves.
        heap_watch::allocations_left = -1;
        // Both trays or none: a list cut short must not be handed out.
        EXPECT_EQ(count, result == 0 ? 2 : 0);
        for (TessaryFineAlignTrayInfo *tray : taken(trays, count)) DEV_freeFineAlignTrayInfo(handle, tray, nullptr);
        return result;
    });
}

TEST_F(DevicesMemory, TrayMediaComeWholeOrNotAtAll)
{
    starve([&] {
        const TrayMedia found(handle);
        // A failure at the second tray must not leave the first one's media behind.
        EXPECT_EQ(found.media, (found.result == 0 ? Texts{"A4", "Card"} : Texts{}));
        return found.result;
    });
}

TEST_F(DevicesMemory, ATextThatCannotBeCopiedIsAFailure)
{
    starve([&] {
        char *name = nullptr;
        const TessaryResult result = DEV_getDeviceEventDescription(handle, TESSARY_EVENT_DEVICE_JAM, &name, nullptr);
        // The name is still null after a failure.
        EXPECT_EQ(taken(name), result == 0 ? "TESSARY_EVENT_DEVICE_JAM" : "NULL");
        return result;
    });
    // A post has no output, so its result is all there is to judge.
    starve(
        [&] { return DEV_setEvent(handle, TESSARY_EVENT_DEVICE_JAM, TESSARY_DEVICE_EVENT_OP_EVENT_OCCURRED, "Jam", nullptr); });
}

} // namespace
