// Every operation that only copies or releases a record, called as an application does, with the heap watched.
#include <functional>

#include <gtest/gtest.h>

#include "connected.h"
#include "heap_watch.h"
#include "layers.h"

using namespace zorp10;

namespace {

// --- The operations, whatever their parameters, in one form. One that returns nothing counts as answering 0.

using Copy = std::function<int32(TessaryServerHandle *, void **place, void *source)>;
using Release = std::function<int32(TessaryServerHandle *, void *record)>;

template <class Function, class... Records>
int32 call(Function function, TessaryServerHandle *server, Records... records)
{
    if constexpr (requires { function(server, records..., nullptr); })
        return function(server, records..., nullptr);
    else if constexpr (requires { function(server, records...); })
        return function(server, records...);
    else if constexpr (requires { function(records..., nullptr); })
        return function(records..., nullptr);
    else if constexpr (std::is_void_v<decltype(function(records...))>)
        return function(records...), 0;
    else
        return function(records...);
}

enum Trait { none = 0, owns_handle = 1, silent = 2, place_optional = 4, keeps_place = 8, one_node = 16 };

struct Case {
    const RecordType *type;
    const char *name; // of its release
    Release release;
    Copy copy;
    int traits;
};

template <class Record, class ReleaseFunction, class CopyFunction = std::nullptr_t>
Case make_case(const RecordType &type, const char *name, ReleaseFunction release, CopyFunction copy = nullptr, int traits = none)
{
    Case made{&type,
              name,
              [=](auto *server, void *record) { return call(release, server, static_cast<Record *>(record)); },
              {},
              traits};
    if constexpr (!std::is_null_pointer_v<CopyFunction>)
        made.copy = [=](auto *server, void **place, void *source) {
            return call(copy, server, reinterpret_cast<Record **>(place), static_cast<Record *>(source));
        };
    return made;
}
#define CASE(Record, release, ...) make_case<Record>(record_##Record, #release, release __VA_OPT__(, ) __VA_ARGS__)

const Case cases[] = {
    CASE(TessaryAttributes, freeTessaryAttributes, duplicateTessaryAttributes, silent),
    CASE(TessaryAccountingEvent, ACCT_freeTessaryAccountingEvent, ACCT_duplicateTessaryAccountingEvent, owns_handle),
    CASE(TessaryExtendedAccountingEvent, ACCT_freeTessaryExtendedAccountingEvent, ACCT_duplicateTessaryExtendedAccountingEvent,
         owns_handle),
    CASE(TessaryKey, ATTR_freeKey, ATTR_copyKey, place_optional),
    CASE(TessaryValue, ATTR_freeValue, ATTR_copyValue, place_optional),
    CASE(TessaryAttrEvent, ATTR_freeTessaryAttrEvent, ATTR_duplicateTessaryAttrEvent),
    CASE(TessaryScopeEvent, ATTR_freeTessaryScopeEvent, ATTR_duplicateTessaryScopeEvent),
    CASE(TessaryAuthEvent, AUTH_freeTessaryAuthEvent),
    CASE(TessaryDeviceInfo, DEV_freeInfo),
    CASE(TessaryDeviceInfo, DEV_freeTessaryDeviceInfo, DEV_duplicateTessaryDeviceInfo),
    CASE(TessaryDeviceEvent, DEV_freeTessaryDeviceEvent, DEV_duplicateTessaryDeviceEvent),
    CASE(TessaryTrayInfo, DEV_freeTrayInfo),
    CASE(TessaryFineAlignTrayInfo, DEV_freeFineAlignTrayInfo),
    CASE(TessaryDiscoveredQuarnEx, DISCOV_freeDiscoveredQuarnEx),
    CASE(TessaryDirList, FT_freeDirList),
    CASE(TessaryFTDriveEvent, FT_freeDriveEvent, FT_duplicateDriveEvent, silent | keeps_place),
    CASE(TessaryJobEvent, JOBM_freeTessaryJobEvent, JOBM_duplicateTessaryJobEvent, owns_handle),
    CASE(TessaryJobGroupInfo, JOBM_freeGroupInfo),
    CASE(TessaryLockFlagEvent, JOBM_freeLockFlagEvent, JOBM_duplicateLockFlagEvent, silent),
    CASE(TessarySystemLockEvent, JOBM_freeTessarySystemLockEvent, JOBM_duplicateTessarySystemLockEvent, silent),
    CASE(TessaryPreviewEvent, JOBM_freeTessaryPreviewEvent, JOBM_duplicateTessaryPreviewEvent, silent | keeps_place),
    CASE(TessaryLpEvent, LP_freeTessaryLpEvent),
    CASE(TessaryServerInfo, SERVER_freeInfo),
    CASE(TessaryServerInfo64, SERVER_freeInfo64),
    CASE(TessaryServerInfo, SERVER_freeTessaryServerInfo, SERVER_duplicateTessaryServerInfo),
    CASE(TessaryRipInfo, SERVER_freeRipInfo),
    CASE(TessaryRipInfo, SERVER_freeTessaryRipInfo, SERVER_duplicateTessaryRipInfo),
    CASE(TessaryServerEvent, SERVER_freeTessaryServerEvent, SERVER_duplicateTessaryServerEvent),
    CASE(TessaryServerStatusEvent, SERVER_freeTessaryServerStatusEvent),
    CASE(TessaryServerStatusInfo, SERVER_freeTessaryServerStatusInfo, SERVER_duplicateTessaryServerStatusInfo, one_node),
    CASE(TessaryServerStatusInfoEvent, SERVER_freeTessaryServerStatusInfoEvent, SERVER_duplicateTessaryServerStatusInfoEvent),
    CASE(TessaryStorageInfoEvent, SERVER_freeTessaryStorageInfoEvent, SERVER_duplicateTessaryStorageInfoEvent),
};

// --- Records of any type.

template <class T = char *>
T &at(void *record, int32 offset)
{
    return *reinterpret_cast<T *>(static_cast<char *>(record) + offset);
}

struct Filling {
    int32 count; // of every array
    bool arrays;
};
constexpr Filling full{2, true};
constexpr Filling fillings[] = {full, {2, false}, {0, true}, {-1, true}, {-1, false}};

class Copies : public testing::Test {
protected:
    void SetUp() override
    {
        tessary_replace_credentials(handle_, "user", "secret");
        before_ = heap_watch::blocks();
    }
    void TearDown() override { heap_watch::allocations_left = -1; }
    bool nothing_is_left() const { return heap_watch::blocks() == before_; }

    // On the library heap, with every field set and three levels of records below it.
    void *sample(const RecordType &type, Filling filling = full, int traits = none, int levels = 3)
    {
        void *const record = tessary_core_calloc(1, type.size);
        for (const Item &field : type.fields)
            if (field.shape != Shape::array) fill(field, &at<char>(record, field.offset), filling, traits, levels);
        for (const Item &field : type.fields) {
            if (field.shape != Shape::array) continue;
            at<int32>(record, type.fields[field.count].offset) = filling.count;
            if (!filling.arrays) continue;
            char *const array = at(record, field.offset) =
                static_cast<char *>(tessary_core_calloc(std::max(filling.count, 0), width(field.kind)));
            for (int32 i = 0; i < filling.count; ++i) fill(field, array + i * width(field.kind), filling, traits, levels);
        }
        return record;
    }

    void expect_copy(const RecordType &type, void *copy, void *source, int traits)
    {
        ASSERT_EQ(copy == nullptr, source == nullptr);
        if (!source) return;
        ASSERT_NE(copy, source);
        for (const Item &field : type.fields) {
            SCOPED_TRACE(field.name);
            if (field.shape != Shape::array) {
                expect_equal(field, &at<char>(copy, field.offset), &at<char>(source, field.offset), traits);
                continue;
            }
            char *const copied = at(copy, field.offset), *const array = at(source, field.offset);
            const int32 count = array ? at<int32>(source, type.fields[field.count].offset) : 0;
            ASSERT_EQ(copied != nullptr, count > 0);
            for (int32 i = 0; i < count; ++i)
                expect_equal(field, copied + i * width(field.kind), array + i * width(field.kind), traits);
        }
    }

    printserver::PrintServer server_{{.log = false}};
    Connected handle_{server_};

private:
    void fill(const Item &field, char *place, Filling filling, int traits, int levels)
    {
        ++serial_;
        if (field.kind == Kind::text)
            at(place, 0) = tessary_core_strdup(std::to_string(serial_).c_str());
        else if (field.kind == Kind::record)
            at<void *>(place, 0) = levels > 0 ? sample(*field.record, filling, traits, levels - 1) : nullptr;
        else if (field.kind != Kind::server_handle)
            *place = static_cast<char>(serial_ % 2); // bytes of an image include NULs
        else if (traits & owns_handle)
            tessary_duplicateTessaryServerHandle(&at<TessaryServerHandle *>(place, 0), handle_);
        else
            at<TessaryServerHandle *>(place, 0) = handle_;
    }

    void expect_equal(const Item &field, char *copy, char *source, int traits)
    {
        if (field.kind == Kind::text) {
            EXPECT_STREQ(at(copy, 0), at(source, 0));
            EXPECT_NE(at<void *>(copy, 0), at<void *>(source, 0));
        } else if (field.kind == Kind::record) {
            expect_copy(*field.record, at(copy, 0), traits & one_node ? nullptr : at(source, 0), traits);
        } else if (field.kind == Kind::server_handle) {
            auto *const handle = at<TessaryServerHandle *>(copy, 0);
            EXPECT_EQ(handle != at<TessaryServerHandle *>(source, 0), bool(traits & owns_handle));
            EXPECT_STREQ(handle->hostname, handle_->hostname);
            EXPECT_STREQ(handle->username, "user");
            EXPECT_STREQ(handle->password, "secret");
            EXPECT_TRUE(tessary_check_for_existing_server_handle(handle));
        } else {
            EXPECT_EQ(std::memcmp(copy, source, static_cast<std::size_t>(width(field.kind))), 0);
        }
    }

    std::set<void *> before_;
    int serial_ = 0;
};

TEST_F(Copies, AreEqualAndReleasedWhole)
{
    for (const Case &one : cases)
        for (const Filling filling : fillings) {
            SCOPED_TRACE(testing::Message() << one.name << ", count " << filling.count << ", arrays " << filling.arrays);
            void *const source = sample(*one.type, filling, one.traits);
            if (void *copy = nullptr; one.copy) {
                EXPECT_EQ(one.copy(handle_, &copy, source), 0);
                expect_copy(*one.type, copy, source, one.traits);
                EXPECT_EQ(one.release(handle_, copy), 0);
            }
            EXPECT_EQ(one.release(nullptr, source), 0);
            ASSERT_TRUE(nothing_is_left());
        }
}

TEST_F(Copies, WorkOnTheCallersOwnRecordWhenInputsAreCopied)
{
    ASSERT_EQ(INIT_copyNBInputBuffers(handle_, 1), 0);
    for (const Case &one : cases) {
        SCOPED_TRACE(one.name);
        void *const source = sample(*one.type, full, one.traits);
        if (void *copy = nullptr; one.copy) {
            EXPECT_EQ(one.copy(handle_, &copy, source), 0);
            expect_copy(*one.type, copy, source, one.traits);
            EXPECT_EQ(one.release(handle_, copy), 0);
        }
        EXPECT_EQ(one.release(handle_, source), 0);
        ASSERT_TRUE(nothing_is_left());
    }
}

TEST_F(Copies, AnswerForWhatIsMissing)
{
    for (const Case &one : cases) {
        SCOPED_TRACE(one.name);
        EXPECT_EQ(one.release(handle_, nullptr), 0);
        if (!one.copy) continue;
        void *const source = sample(*one.type, full, one.traits);
        EXPECT_EQ(one.copy(handle_, nullptr, source), one.traits & (silent | place_optional) ? 0 : TESSARY_RESULT_BAD_PARAM);
        void *place = source;
        EXPECT_EQ(one.copy(handle_, &place, nullptr), 0);
        EXPECT_EQ(place, one.traits & keeps_place ? source : nullptr);
        one.release(handle_, source);
        ASSERT_TRUE(nothing_is_left());
    }
}

TEST_F(Copies, LeaveNothingWhereverTheHeapRunsOut)
{
    for (const Case &one : cases) {
        if (!one.copy) continue;
        void *const source = sample(*one.type, full, one.traits, 2);
        const std::size_t blocks = heap_watch::blocks().size();
        void *copy = nullptr;
        for (int allowed = 0; !copy; ++allowed) {
            SCOPED_TRACE(testing::Message() << one.name << " with room for " << allowed);
            ASSERT_EQ(heap_watch::blocks().size(), blocks);
            copy = source;
            heap_watch::allocations_left = allowed;
            const int32 result = one.copy(nullptr, &copy, source);
            heap_watch::allocations_left = -1;
            ASSERT_EQ(result, copy || one.traits & silent ? 0 : TESSARY_RESULT_SYSTEM_ERROR);
        }
        expect_copy(*one.type, copy, source, one.traits); // no lack went unnoticed
        for (void *const record : {copy, source}) one.release(nullptr, record);
        ASSERT_TRUE(nothing_is_left()) << one.name;
    }
}

TEST_F(Copies, OfArraysAreReleasedWithOrWithoutTheArray)
{
    const struct {
        const RecordType &type;
        std::function<int32(void *array, int32 count)> release;
        bool keeps_array;
    } lists[] = {
        {record_TessaryAttrKeyConstraint,
         [&](void *array, int32 count) {
             return ATTR_freeKeyConstraints(handle_, static_cast<TessaryAttrKeyConstraint **>(array), count, nullptr);
         },
         false},
        {record_TessaryFontType,
         [&](void *array, int32 count) {
             return FONT_freeFontList(handle_, static_cast<TessaryFontType **>(array), count, nullptr);
         },
         false},
        {record_TessaryDiscoveredQuarn,
         [](void *array, int32 count) {
             auto **list = static_cast<TessaryDiscoveredQuarn **>(array);
             return DISCOV_freeQuarnList(&list, count, nullptr);
         },
         false},
        {record_TessaryDiscoveredQuarnEx,
         [](void *array, int32 count) {
             return DISCOV_freeDiscoveredQuarnExList(static_cast<TessaryDiscoveredQuarnEx **>(array), count, nullptr);
         },
         true},
    };
    ASSERT_EQ(INIT_copyNBInputBuffers(handle_, 1), 0);
    for (const auto &list : lists)
        for (const int32 count : {3, 0, -1}) {
            SCOPED_TRACE(testing::Message() << list.type.name << ", count " << count);
            EXPECT_EQ(list.release(nullptr, count), 0);
            auto **const array = static_cast<void **>(tessary_core_calloc(std::max(count, 0), sizeof(void *)));
            for (int32 i = 0; i < count; i += 2) array[i] = sample(list.type);
            EXPECT_EQ(list.release(array, count), 0);
            ASSERT_EQ(heap_watch::blocks().contains(array), list.keeps_array);
            if (list.keeps_array) tessary_core_free(array);
            ASSERT_TRUE(nothing_is_left());
        }
    EXPECT_EQ(DISCOV_freeQuarnList(nullptr, 1, nullptr), 0);
}

TEST_F(Copies, OfTreesGoDeeperThanTheWireDoes)
{
    auto *const top = static_cast<TessaryKey *>(sample(record_TessaryKey, {1, true}, none, 1));
    TessaryKey *last = top;
    for (int level = 0; level < 200; ++level)
        last = last->values[0]->subkeys[0] = static_cast<TessaryKey *>(sample(record_TessaryKey, {1, true}, none, 1));
    TessaryKey *copy = nullptr;
    EXPECT_EQ(ATTR_copyKey(handle_, &copy, top, nullptr), 0);
    expect_copy(record_TessaryKey, copy, top, none);
    for (TessaryKey *const tree : {top, copy}) EXPECT_EQ(ATTR_freeKey(handle_, tree, nullptr), 0);
    EXPECT_TRUE(nothing_is_left());
}

TEST_F(Copies, OfServerHandlesOutliveTheConnection)
{
    TessaryJobEvent *copy = nullptr, *copy_of_copy = nullptr;
    {
        Connected passing(server_);
        TessaryJobEvent event{};
        event.server_handle = passing;
        ASSERT_EQ(JOBM_duplicateTessaryJobEvent(passing, &copy, &event), 0);
        ASSERT_EQ(JOBM_duplicateTessaryJobEvent(passing, &copy_of_copy, copy), 0);
        EXPECT_EQ(JOBM_freeTessaryJobEvent(passing, copy), 0);
        EXPECT_TRUE(tessary_check_for_existing_server_handle(copy_of_copy->server_handle));
    }
    EXPECT_FALSE(tessary_check_for_existing_server_handle(copy_of_copy->server_handle));
    EXPECT_EQ(JOBM_freeTessaryJobEvent(nullptr, copy_of_copy), 0);
}

} // namespace
