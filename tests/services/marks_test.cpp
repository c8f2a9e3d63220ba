// What the marks of a declaration make the frame do, and what it does with replies that lack something.
#include <semaphore>

#include "file_session.h"

using namespace printserver;
using testing::HasSubstr;

namespace {

template <class T>
T *wild()
{
    return reinterpret_cast<T *>(8);
}

std::binary_semaphore inputs_changed{0};
std::function<void()> meanwhile;
char *categories_found[] = {const_cast<char *>("fonts")};

} // namespace

// The library finds these bodies in the program before its own.
TessaryResult trpc_blocking_ATTR_exportValues(TessarySessionHandle *, int32, const char *key, char **selected, int32 num_selected,
                                              boolean, char **export_data, TessaryNBTicket *)
{
    if (!export_data) return selected ? TESSARY_RESULT_OK : TESSARY_RESULT_BAD_PARAM;
    inputs_changed.acquire();
    *export_data = tessary_strdup((key + std::to_string(num_selected)).c_str());
    return TESSARY_RESULT_OK;
}
TessaryResult trpc_blocking_SYSCONF_getFileCategories(TessaryServerHandle *, char ***categories, int32 *count, const char *file,
                                                      TessaryNBTicket *)
{
    if (!file) return TESSARY_RESULT_OK;
    if (meanwhile) meanwhile();
    *categories = categories_found;
    *count = 1;
    return TESSARY_RESULT_OK;
}

namespace {

struct Marks : FileSession {
    void answer(const std::string &call, std::vector<Value> values)
    {
        server.bend(call, {.answer = Answer::with(std::move(values))});
    }
    void stay_silent(const std::string &call) { server.bend(call, {.answer = Answer::only(0)}); }

    const Value ok = Value::of(0);
    const Value none = Value::none();
};

TEST_F(Marks, OnlyASubscriptionCanBeCancelledOnADedicatedThread)
{
    handle->dedicated_thread = 1;
    WatchedTicket subscription, call;
    ASSERT_EQ(FT_getDriveEvents(
                  &session, [](TessaryFTDriveEvent *, void *) {}, nullptr, subscription),
              TESSARY_RESULT_OK);
    ASSERT_EQ(NB_cancel(subscription), TESSARY_RESULT_OK);
    EXPECT_EQ(subscription.result(), TESSARY_RESULT_CANCELED);

    server.bend("FT_checkError", {.answer = Answer::result(TESSARY_RESULT_PENDING), .hold = true});
    auto other = std::make_unique<Connected>(server);
    (*other)->dedicated_thread = 1;
    TessarySessionHandle other_session{1, *other};
    ASSERT_EQ(FT_checkError(&other_session, call), TESSARY_RESULT_OK);
    EXPECT_EQ(NB_cancel(call), TESSARY_RESULT_BUSY);

    // The call has ended, though its result says otherwise, and its handle may be gone.
    server.release("FT_checkError");
    EXPECT_EQ(call.result(), TESSARY_RESULT_PENDING);
    other.reset();
    EXPECT_EQ(NB_cancel(call), TESSARY_RESULT_OK);
}

TEST_F(Marks, ASubscriptionIsRefusedOnlyWhatItRequires)
{
    EXPECT_EQ(LP_getEvents(
                  &session, [](TessaryLpEvent *) {}, nullptr),
              TESSARY_RESULT_BAD_PARAM);
    WatchedTicket ticket;
    EXPECT_EQ(LP_getEvents(&session, nullptr, ticket), TESSARY_RESULT_OK);
    NB_cancel(ticket);
}

TEST_F(Marks, ARequiredArrayIsRefusedWhenItsElementsAreMissing)
{
    for (const int32 copies : {0, 1}) {
        SCOPED_TRACE(copies);
        connection.record().copy_nb_inputs = copies;
        EXPECT_EQ(trpc_physical_FT_write(&session, "/a", nullptr, 0, 5, nullptr), ZORPCORE_BAD_COUNT);
        EXPECT_EQ(trpc_physical_FT_write(&session, "/a", "bytes", 0, -5, nullptr), ZORPCORE_BAD_COUNT);
        EXPECT_EQ(trpc_physical_FT_pushBuffer64(&session, "/a", nullptr, 0, 5, nullptr), ZORPCORE_BAD_COUNT);
        int32 room = 1;
        EXPECT_EQ(JOBM_getJobList(&session, 0, 1, nullptr, &room, nullptr), ZORPCORE_BAD_COUNT);
        EXPECT_EQ(JOBM_getJobList(&session, 0, 1, nullptr, nullptr, nullptr), ZORPCORE_BAD_COUNT);
    }
    EXPECT_TRUE(server.log().empty());
    EXPECT_EQ(trpc_physical_FT_write(&session, "/a", nullptr, 0, 0, nullptr), TESSARY_RESULT_OK);
}

TEST_F(Marks, AVerdictNeedsAReplyButOnlyItsRequiredOutputs)
{
    TessaryAttributes *conflict = nullptr, *solutions = nullptr;
    int32 count = 0;
    const auto check = [&] { return ATTR_checkConstraints2(&session, nullptr, &conflict, &solutions, &count, nullptr); };
    stay_silent("ATTR_checkConstraints2");
    EXPECT_EQ(check(), TESSARY_RESULT_PROTOCOL_ERROR);
    answer("ATTR_checkConstraints2", {ok, none, none, none});
    EXPECT_EQ(check(), TESSARY_RESULT_OK);

    char *key = nullptr, *value = nullptr, **values = nullptr;
    const auto check_job = [&] { return JOBM_checkConstraint(&session, "1", "k", "v", &key, &value, &values, &count, nullptr); };
    stay_silent("JOBM_checkConstraint");
    EXPECT_EQ(check_job(), TESSARY_RESULT_PROTOCOL_ERROR);
    answer("JOBM_checkConstraint", {ok, none, none, none, none});
    EXPECT_EQ(check_job(), TESSARY_RESULT_OK);

    boolean allowed = 1;
    answer("AUTH_checkAccessByIndex", {ok, none});
    EXPECT_EQ(AUTH_checkAccessByIndex(&session, 0, 0, "ann", &allowed, nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
    EXPECT_EQ(allowed, 0);
}

TEST_F(Marks, AWholeTextIsNeverCut)
{
    const std::string longest(63, 'j');
    const Value list = Value::record({Value::of(0), none, none, none, none});
    const auto page = [&](const std::string &second) {
        const Value ids = Value::array({Value::of("first"), Value::of(second)});
        answer("JOBM_getJobListWithAttributes", {ok, Value::of(2), Value::array({list, list}), ids});
    };
    char ids[3][64] = {"old"};
    char *jobs[] = {ids[0], ids[1], ids[2]};
    auto *lists = wild<TessaryAttributes *>();
    int32 count = 3;
    page(longest + "j");
    EXPECT_EQ(JOBM_getJobListWithAttributes(&session, 0, 3, jobs, &lists, &count, nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
    EXPECT_THAT(std::tuple(std::string(ids[0]), count, lists), testing::FieldsAre("old", 3, nullptr));
    page(longest);
    EXPECT_EQ(JOBM_getJobListWithAttributes(&session, 0, 3, jobs, nullptr, &count, nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(std::tuple(std::string(ids[1]), count), testing::FieldsAre(longest, 2));

    answer("DL_getJobID", {ok, Value::of(longest + "j")});
    EXPECT_EQ(DL_getJobID(&session, ids[0], nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
    EXPECT_STREQ(ids[0], "first");
}

TEST_F(Marks, TextBuffersAndTheirCountCanBeReadAfterEverySuccess)
{
    char name[256] = "old", description[256] = "old";
    stay_silent("AUTH_getClassInfo");
    EXPECT_EQ(AUTH_getClassInfo(handle, 0, name, description, nullptr, nullptr), TESSARY_RESULT_OK);
    EXPECT_STREQ(name, "");
    EXPECT_STREQ(description, "");

    answer("AUTH_getClassInfo", {ok, none, none, Value::of(std::string(300, 'c'))});
    EXPECT_EQ(AUTH_getClassInfo(handle, 0, name, description, nullptr, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(name, std::string(255, 'c'));

    char *names[] = {name};
    int32 count = 1;
    answer("AUTH_getUserList", {ok, Value::of(-5), none});
    EXPECT_EQ(AUTH_getUserList(&session, names, &count, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(count, 0);
}

TEST_F(Marks, AListingWithEntriesHasAllItsArrays)
{
    auto *listing = wild<TessaryDirList>();
    answer("FT_dirList", {ok, Value::record({Value::of(1), none, none, none, Value::array({Value::of("name")})})});
    EXPECT_EQ(FT_dirList(&session, "/", &listing, nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
    EXPECT_EQ(listing, nullptr);

    answer("FT_dirList", {ok, Value::record({Value::of(0), none, none, none, none})});
    EXPECT_EQ(FT_dirList(&session, "/", &listing, nullptr), TESSARY_RESULT_OK);
    EXPECT_NE(listing, nullptr);
    tessary_free(listing);
}

TEST_F(Marks, ACopyIsMadeThoughACountIsNegative)
{
    connection.record().copy_nb_inputs = 1;
    char key[] = "media";
    char *exported = nullptr;
    WatchedTicket ticket;
    ASSERT_EQ(ATTR_exportValues(&session, 0, key, wild<char *>(), -1, 0, &exported, ticket), TESSARY_RESULT_OK);
    key[0] = 'X';
    inputs_changed.release();
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_OK);
    EXPECT_STREQ(exported, "media-1");
    tessary_free(exported);
}

TEST_F(Marks, ACopyTellsAnEmptyArrayFromAMissingOne)
{
    connection.record().copy_nb_inputs = 1;
    EXPECT_EQ(ATTR_exportValues(&session, 0, "media", wild<char *>(), 0, 0, nullptr, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(ATTR_exportValues(&session, 0, "media", nullptr, 0, 0, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
}

TEST_F(Marks, ACopyMayBeLargerThanAFrame)
{
    connection.record().copy_nb_inputs = 1;
    const std::string bytes(257 << 20, 'b');
    server.bend("FT_write", {.answer = Answer::result(TESSARY_RESULT_ACCESS_DENIED)});
    EXPECT_EQ(FT_write(&session, "/a", bytes.data(), 0, static_cast<int32>(bytes.size()), nullptr), TESSARY_RESULT_ACCESS_DENIED);
}

TEST_F(Marks, ACallThatGivesUpKeepsTheCountOfItsLastRun)
{
    TessaryNBTicket reconnecting{};
    connection.record().reconnect_ticket = &reconnecting;
    handle->timeout_seconds = 1;
    server.teach("FT_read", [&](const Received &) {
        std::atomic_ref(connection.record().fubar) = 1;
        return Answer::result(TESSARY_RESULT_CONNECTION_FAILED);
    });
    char buffer[10];
    int32 length = sizeof buffer;
    EXPECT_NE(FT_read(&session, "/a", buffer, 0, &length, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(length, 0);
}

// What this is about shows under the address sanitizer.
TEST_F(Marks, ARepeatedCallReleasesWhatItsEarlierReplyBrought)
{
    TessaryNBTicket reconnecting{};
    connection.record().reconnect_ticket = &reconnecting;
    const Answer lost = Answer::with({Value::of(TESSARY_RESULT_CONNECTION_FAILED), Value::of("/first/")});
    server.bend("FT_mktmpdir", {.answer = lost, .times = 1});
    char *path = nullptr;
    EXPECT_EQ(FT_mktmpdir(&session, &path, nullptr), TESSARY_RESULT_OK);
    EXPECT_STRNE(path, "/first/");
    tessary_free(path);
    connection.record().reconnect_ticket = nullptr;
}

TEST_F(Marks, TheTraceFollowsOnlyWhatABodyHasSet)
{
    trpc_tessary_global_set_dumpfile(local.c_str());
    char **categories = wild<char *>();
    int32 count = 7;
    EXPECT_EQ(SYSCONF_getFileCategories(handle, &categories, &count, nullptr, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(categories, wild<char *>());
    EXPECT_THAT(contents(local), HasSubstr("    categories = NULL\n"));

    categories = categories_found; // the address that it is about to get once more
    EXPECT_EQ(SYSCONF_getFileCategories(handle, &categories, &count, "file", nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(contents(local), HasSubstr("    (*categories)[0] = \"fonts\"\n"));
    trpc_tessary_global_set_dumpfile(nullptr);
}

// It may lie in one of the inputs, or be in use until the call has ended.
TEST_F(Marks, TheTraceLeavesACallersPlaceAloneWhileTheBodyRuns)
{
    trpc_tessary_global_set_dumpfile(local.c_str());
    char **categories = wild<char *>();
    int32 count = 0;
    meanwhile = [&] { EXPECT_EQ(categories, wild<char *>()); };
    EXPECT_EQ(SYSCONF_getFileCategories(handle, &categories, &count, "file", nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(categories, categories_found);
    meanwhile = nullptr;
    trpc_tessary_global_set_dumpfile(nullptr);
}

} // namespace
