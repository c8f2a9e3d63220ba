// Files that are too large for older servers. Nothing is sent: this program answers the library's calls itself, as the dynamic
// linker finds them here first.
#include <gtest/gtest.h>

#include "layers.h"

namespace {

// The highest offset that was asked for. It starts below zero so that the first piece, at offset
// 0, isn't taken for a step back.
int64 last_offset = -1;

// An offset that wrapped leads back to the file's start.
TessaryResult take(int32 offset)
{
    // After 2147352576 another 131072 would wrap to -2147483648. That is less than the last offset
    // and gives an error which neither test expects.
    if (offset < last_offset) return TESSARY_RESULT_SYSTEM_ERROR;
    last_offset = offset;
    return TESSARY_RESULT_OK;
}

} // namespace

TessaryResult FT_delete(TessarySessionHandle *, const char *, TessaryNBTicket *) { return TESSARY_RESULT_OK; }
TessaryResult trpc_blocking_FT_checkError(TessarySessionHandle *, TessaryNBTicket *) { return TESSARY_RESULT_OK; }
TessaryResult trpc_physical_FT_write64(TessarySessionHandle *, const char *, const char *, int64, int32, TessaryNBTicket *)
{
    // Leaves the library only the older call with its 32-bit offset.
    return TESSARY_RESULT_FUNCTION_NOT_AVAILABLE;
}
TessaryResult trpc_physical_FT_write(TessarySessionHandle *, const char *, const char *, int32 offset, int32, TessaryNBTicket *)
{
    return take(offset);
}

TessaryResult FT_getFileLength64(TessarySessionHandle *, const char *, int64 *length, TessaryNBTicket *)
{
    *length = int64{1} << 40;
    return TESSARY_RESULT_OK;
}
TessaryResult FT_read64(TessarySessionHandle *, const char *, char *, int64, int32 *, TessaryNBTicket *)
{
    return TESSARY_RESULT_FUNCTION_NOT_AVAILABLE;
}
TessaryResult FT_read(TessarySessionHandle *, const char *, char *, int32 offset, int32 *, TessaryNBTicket *)
{
    // The length isn't touched, so all that was wanted counts as read, and the transfer goes on to
    // the next offset.
    return take(offset);
}

namespace {

constexpr int64 last_piece = 0x7ffe0000;

struct LargeTransfer : testing::Test {
    // Both tests use the same global, which would otherwise still hold the end that the first one
    // reached.
    LargeTransfer() { last_offset = -1; }
    TessarySessionHandle session{};
    std::string remote = "/large";
};

TEST_F(LargeTransfer, ToAnOlderServerEndsWhereItsOffsetsEnd)
{
    // It never runs out, so only the limit of the offsets can end the upload.
    std::string endless = "/dev/zero";
    EXPECT_EQ(trpc_blocking_FT_putFile(&session, endless.data(), remote.data(), nullptr), TESSARY_RESULT_OFFSET_OUT_OF_RANGE);
    EXPECT_EQ(last_offset, last_piece);
}

TEST_F(LargeTransfer, FromAnOlderServerEndsWhereItsOffsetsEnd)
{
    // Takes the nearly 2 GiB without storing them.
    std::string nowhere = "/dev/null";
    EXPECT_EQ(trpc_blocking_FT_getFile(&session, remote.data(), nowhere.data(), nullptr), TESSARY_RESULT_OFFSET_OUT_OF_RANGE);
    EXPECT_EQ(last_offset, last_piece);
}

} // namespace
