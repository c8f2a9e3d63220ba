// Jobs and containers from one server to another, sent by the server or carried by the client.
#include "comes_true.h"
#include "foreign_share.h"
#include "layers.h"
#include "relocator.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>

// How often another process finds the working directory empty and removes it, each time when this one has just made it or seen
// that it is there. The library's calls come here, since a program's own definition stands in front of the system's.
static std::atomic<int> removals = 0;

[[gnu::visibility("default")]] int mkdir(const char *path, mode_t mode) noexcept
{
    const int result = static_cast<int>(syscall(SYS_mkdirat, AT_FDCWD, path, mode));
    const int error = errno;
    if (removals > 0 && std::string_view(path).ends_with(working_directory)) {
        --removals;
        rmdir(path);
    }
    errno = error;
    return result;
}

// No test can have a server on another machine, so this one pretends to be there.
static TessaryServerHandle *elsewhere = nullptr;

TessaryResult INIT_getConnectedAddress(TessaryServerHandle *handle, char **address)
{
    if (handle != elsewhere) return trpc_blocking_INIT_getConnectedAddress(handle, address);
    *address = tessary_strdup("10.0.0.9");
    return TESSARY_RESULT_OK;
}

namespace {

namespace fs = std::filesystem;

class Relocation : public ServerTest, public Relocator {
protected:
    explicit Relocation(Road road = Road::server) : Relocator(*this, road) {}
    ~Relocation() override
    {
        elsewhere = nullptr;
        jobs.close();
        EXPECT_TRUE(comes_true([&] { return there.connections() == 0; }));
        EXPECT_FALSE(fs::exists(working_directory));
    }
};

class BothRoads : public testing::WithParamInterface<Road>, public Relocation {
protected:
    BothRoads() : Relocation(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(, BothRoads, testing::Values(Road::server, Road::client));

TEST_P(BothRoads, JobsAreCopiedOrMoved)
{
    const Texts two{add_job(server, "a"), add_job(server, "b")};
    EXPECT_THAT(relocate({"a", "missing", "b"}, both),
                FieldsAre(0, ElementsAre("a", "NULL", "b"), ElementsAre(0, TESSARY_RESULT_JOB_NOT_FOUND, 0)));
    EXPECT_EQ(describe(server), two);
    EXPECT_EQ(relocate(two, neither).result, TESSARY_RESULT_OK);
    EXPECT_THAT(describe(server), IsEmpty());
    EXPECT_THAT(describe(there), ElementsAre("a", "a", "b", "b"));
    EXPECT_EQ(server.log("JOBM_prepareArchiveEx").empty(), GetParam() == Road::server);
    EXPECT_THAT(there.sessions().open_ones(), IsEmpty());
}

TEST_P(BothRoads, AContainerTakesItsChildrenAlong)
{
    add_container(server, "box", {"a", "b"});
    EXPECT_THAT(relocate({"a"}, ids).copies, ElementsAre("a"));
    EXPECT_THAT(relocate({"box"}, both), FieldsAre(0, ElementsAre("box[a b]"), ElementsAre(0)));
    for (const std::string &id : there.jobs.ids()) there.jobs.remove(id);
    EXPECT_THAT(relocate({"a", "box"}, results), FieldsAre(0, IsEmpty(), ElementsAre(0, 0)));
    EXPECT_THAT(describe(there), ElementsAre("a", "a(hidden)(stray)", "b", "box[a b]"));
    EXPECT_THAT(server.jobs.ids(), ElementsAre("b"));
}

TEST_P(BothRoads, AMoveWithoutOutputsTellsOfAJobThatHasNotArrived)
{
    EXPECT_EQ(relocate({"missing", add_job(server, "a")}, neither).result, TESSARY_RESULT_JOB_NOT_FOUND);
    EXPECT_THAT(describe(server), IsEmpty());
    EXPECT_THAT(describe(there), ElementsAre("a"));
}

TEST_P(BothRoads, AChildMayStandTwiceAndATagMayLackItsValue)
{
    auto list = enlist(server, add_job(server, "box"), {add_job(server, "a"), "a"}, "batch");
    list.nested->entries.push_back({"2"});
    server.jobs.merge("box", {list});
    EXPECT_THAT(relocate({"box"}, both), FieldsAre(0, ElementsAre("box[a a]"), ElementsAre(0)));
}

TEST_P(BothRoads, AContainerThatLacksAChildIsRolledBackWithAllThatDependsOnIt)
{
    add_container(server, "other", {"shared"});
    add_container(server, "box", {"gone", "shared", "a"});
    server.jobs.remove("gone");
    const Texts before = describe(server);
    const auto failures = testing::Each(TESSARY_RESULT_JOB_NOT_FOUND);
    EXPECT_THAT(relocate({"a", "other", "box"}, both), FieldsAre(0, ElementsAre("NULL", "NULL", "NULL"), failures));
    EXPECT_EQ(relocate({"a", "other", "box"}, neither).result, TESSARY_RESULT_JOB_NOT_FOUND);
    EXPECT_EQ(describe(server), before);
    EXPECT_THAT(describe(there), IsEmpty());
}

TEST_F(Relocation, AContainerThatStaysKeepsItsChildren)
{
    add_container(server, "inner", {"a"});
    add_container(server, "box", {"inner"});
    const Texts before = describe(server);
    server.bend("JOBM_relocateJobs",
                {.answer = Answer::with(to_values(0, 1, std::array{-6}, Texts{""})), .after = 2, .times = 1});
    EXPECT_THAT(relocate({"a", "inner", "box"}, results).results, ElementsAre(0, 0, TESSARY_RESULT_BUSY));
    EXPECT_EQ(describe(server), before);
}

TEST_F(Relocation, ACopyThatMayNotBeFreeOfItsContainerIsHandedOutButReplacesNothing)
{
    add_container(server, "box", {"a"});
    there.bend("JOBM_setJobAttribute", answering(TESSARY_RESULT_TIMEOUT));
    EXPECT_THAT(relocate({"a"}, both), FieldsAre(TESSARY_RESULT_TIMEOUT, ElementsAre("a(stray)"), ElementsAre(-102)));
    EXPECT_EQ(relocate({"a"}, neither).result, TESSARY_RESULT_TIMEOUT);
    EXPECT_THAT(describe(server), ElementsAre("a", "box[a]"));
    there.bend("JOBM_setJobAttribute", answering(TESSARY_RESULT_BUSY));
    EXPECT_THAT(relocate({"a"}, both), FieldsAre(0, ElementsAre("a(stray)"), ElementsAre(0)));
}

TEST_P(BothRoads, ACancelEndsTheListBetweenJobs)
{
    const Texts listed{add_job(server, "single"), add_container(server, "box", {"a"})};
    there.bend("JOBM_setJobAttribute", {.hold = true}); // the container's copy is hidden
    const Relocated relocated = relocate(listed, results, [&](Ticket &ticket) {
        EXPECT_TRUE(there.wait_for("JOBM_setJobAttribute", 1, std::chrono::seconds(30)));
        NB_cancel(ticket);
        there.release("JOBM_setJobAttribute");
    });
    EXPECT_THAT(relocated, FieldsAre(TESSARY_RESULT_CANCELED, IsEmpty(), IsEmpty()));
    EXPECT_THAT(describe(server), ElementsAre("a", "box[a]"));
    EXPECT_THAT(describe(there), ElementsAre("single"));
}

TEST_F(Relocation, TheClientStepsInForAServerThatHasNotDoneIt)
{
    const Texts two{add_job(server, "a"), add_job(server, "b")};
    const auto none = std::nullopt;
    for (const auto &reply : {to_values(-11, 0, none, none), to_values(-11, 2, none, none),
                              to_values(-11, 3, std::array{1, 2, 3}, Texts(3, "x")), to_values(0, 0, none, none)}) {
        server.bend("JOBM_relocateJobs", {.answer = Answer::with(reply)});
        EXPECT_THAT(relocate(two, both), FieldsAre(0, two, ElementsAre(0, 0)));
    }
    EXPECT_EQ(describe(server), two);
}

TEST_F(Relocation, AServerWhoseAnswerIsLostOrMakesNoSenseMayHaveDoneIt)
{
    const Texts two{add_job(server, "a"), add_job(server, "b")};
    const auto none = std::nullopt;
    const std::pair<Answer, TessaryResult> answers[] = {
        {Answer::result(TESSARY_RESULT_TIMEOUT), TESSARY_RESULT_TIMEOUT},
        {Answer::result(TESSARY_RESULT_CONNECTION_FAILED), TESSARY_RESULT_CONNECTION_FAILED},
        {Answer::with(to_values(0, "two")), TESSARY_RESULT_PROTOCOL_ERROR},
        {Answer::with(to_values(0, 2, none, none)), TESSARY_RESULT_PROTOCOL_ERROR},
        {Answer::with(to_values(0, 2, std::array{0, 0}, Texts{"a"})), TESSARY_RESULT_PROTOCOL_ERROR},
    };
    for (const auto &[answer, result] : answers) {
        server.bend("JOBM_relocateJobs", {.answer = answer});
        for (const Wanted wanted : {neither, both})
            EXPECT_THAT(relocate(two, wanted), FieldsAre(result, IsEmpty(), IsEmpty())) << &result - &answers[0].second;
    }
    EXPECT_THAT(server.log("JOBM_prepareArchiveEx"), IsEmpty());
}

TEST_F(Relocation, AServerThatTellsNoResultsMayHaveDoneItAllTheSame)
{
    add_job(server, "a");
    for (const Answer &answer : {Answer::result(0), Answer::only(0)}) {
        server.bend("JOBM_relocateJobs", {.answer = answer});
        EXPECT_THAT(relocate({"a"}, results), FieldsAre(TESSARY_RESULT_PROTOCOL_ERROR, IsEmpty(), IsEmpty()));
        EXPECT_EQ(relocate({"a"}, neither).result, TESSARY_RESULT_OK);
    }
    EXPECT_THAT(describe(there), IsEmpty());

    // Its count is all that tells of a job that it has left out.
    server.bend("JOBM_relocateJobs", {.answer = Answer::with(to_values(0, 1, std::array{0}, std::nullopt))});
    TextArray two{"a", "b"};
    int32 count = 2;
    EXPECT_EQ(JOBM_relocateJobs(jobs, two, nullptr, nullptr, &count, there.address().c_str(), "guest", "", nullptr), 0);
    EXPECT_EQ(count, 1);
}

TEST_F(Relocation, TheServersProgressShowsAndACancelStartsNothingElse)
{
    server.bend("JOBM_relocateJobs", {.hold = true, .percent = 99.9F});
    const Relocated relocated = relocate({add_job(server, "a")}, both, [](Ticket &ticket) {
        float32 percent = 0;
        EXPECT_TRUE(comes_true([&] { return NB_checkTicket(ticket, &percent, nullptr, nullptr), percent == 99.5F; }));
        NB_cancel(ticket);
    });
    EXPECT_THAT(relocated, FieldsAre(TESSARY_RESULT_CANCELED, IsEmpty(), IsEmpty()));
    server.shut_down(); // the held call mustn't reach a destination that is gone
}

TEST_F(Relocation, OnTheClientsRoadOnlyWhatHasArrivedIsDeleted)
{
    const Texts two{add_job(server, "a"), add_job(server, "b")};
    server.bend("JOBM_relocateJobs", {.not_offered = true});

    server.bend("JOBM_openSession", answering(TESSARY_RESULT_BUSY));
    EXPECT_THAT(relocate(two, results), FieldsAre(TESSARY_RESULT_BUSY, IsEmpty(), ElementsAre(-6, -6)));
    server.straighten("JOBM_openSession");
    server.bend("JOBM_setJobAttribute", answering(TESSARY_RESULT_BUSY)); // when the directory is whole
    EXPECT_THAT(relocate(two, results), FieldsAre(TESSARY_RESULT_BUSY, IsEmpty(), ElementsAre(-50, -50)));
    server.straighten("JOBM_setJobAttribute");
    server.bend("FT_getFileLength64", {.answer = Answer::with(to_values(0, int64{1'000'000}))}); // more than will come
    EXPECT_THAT(relocate(two, results), FieldsAre(TESSARY_RESULT_PROTOCOL_ERROR, IsEmpty(), ElementsAre(-50, -50)));
    server.straighten("FT_getFileLength64");

    there.bend("FT_write64", {.hold = true});
    const Relocated cancelled = relocate(two, results, [&](Ticket &ticket) {
        EXPECT_TRUE(there.wait_for("FT_write64", 1, std::chrono::seconds(30)));
        NB_cancel(ticket);
        there.bend("JOBM_unarchiveFromPath", answering(TESSARY_RESULT_CANCELED)); // should the uploads outrun the cancel
        there.release("FT_write64");
    });
    EXPECT_THAT(cancelled.results, ElementsAre(TESSARY_RESULT_CANCELED, TESSARY_RESULT_CANCELED));
    EXPECT_EQ(describe(server), two);

    there.bend("JOBM_unarchiveFromPath", {.answer = Answer::only(0), .times = 1});
    EXPECT_EQ(relocate(two, neither).result, TESSARY_RESULT_PROTOCOL_ERROR);
    EXPECT_THAT(describe(server), ElementsAre("a"));
    EXPECT_THAT(describe(there), ElementsAre("b"));
}

TEST_F(Relocation, TheClientFetchesNothingMoreForADestinationThatHasGone)
{
    const Texts two{add_job(server, "a"), add_job(server, "b")};
    server.bend("JOBM_relocateJobs", {.not_offered = true});
    const std::tuple<Bend, TessaryResult, std::size_t> ends[] = {
        {{.cut = Bend::Cut::before_reply, .times = 1}, TESSARY_RESULT_CONNECTION_FAILED, 1},
        // It is still there.
        {answering(TESSARY_RESULT_CONNECTION_FAILED), TESSARY_RESULT_CONNECTION_FAILED, 2},
        {answering(TESSARY_RESULT_TIMEOUT), TESSARY_RESULT_TIMEOUT, 2}};
    for (const auto &[end, result, fetched] : ends) {
        server.forget();
        there.bend("JOBM_unarchiveFromPath", end);
        EXPECT_THAT(relocate(two, results), FieldsAre(result, IsEmpty(), ElementsAre(result, result)));
        EXPECT_EQ(server.log("JOBM_prepareArchiveEx").size(), fetched);
    }
    EXPECT_EQ(describe(server), two);
}

TEST_F(Relocation, TheClientClosesItsSessionAtTheDestinationFirst)
{
    add_job(server, "a");
    server.bend("JOBM_relocateJobs", {.not_offered = true});
    server.bend("JOBM_closeSession", {.hold = true});
    relocate({"a"}, both, [&](Ticket &) {
        EXPECT_TRUE(server.wait_for("JOBM_closeSession"));
        EXPECT_EQ(there.log("JOBM_closeSession").size() + 1, there.log("JOBM_openSession").size()); // one is for the whole call
        server.release("JOBM_closeSession");
    });
}

TEST_F(Relocation, TheClientsRoadFollowsNoLink)
{
    add_job(server, "a");
    server.bend("JOBM_relocateJobs", {.not_offered = true});
    fill(local / "private", "text");

    fs::create_directory_symlink(local.path(), working_directory);
    EXPECT_THAT(relocate({"a"}, results), FieldsAre(TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH, IsEmpty(), ElementsAre(-50)));
    EXPECT_THAT(server.log("JOBM_prepareArchiveEx"), IsEmpty());
    EXPECT_TRUE(fs::remove(working_directory));

    fs::create_directory(working_directory);
    const fs::path foreign = fs::path(working_directory) / "of another call";
    fill(foreign, "text");
    const auto with_link_for_archive = [&](WholeServer &at, const char *call) {
        at.forget();
        at.bend(call, {.hold = true, .times = 1});
        return relocate({"a"}, ids, [&](Ticket &) {
            EXPECT_TRUE(at.wait_for(call, 1, std::chrono::seconds(30)));
            const fs::path archive = fs::path(working_directory) / names_in(working_directory).front();
            fs::remove_all(archive);
            fs::create_directory_symlink(local.path(), archive);
            at.release(call);
        });
    };
    EXPECT_EQ(with_link_for_archive(server, "JOBM_setJobAttribute").result, TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH);
    EXPECT_THAT(there.log("FT_write64"), IsEmpty());
    EXPECT_THAT(with_link_for_archive(there, "JOBM_unarchiveFromPath").copies, ElementsAre("a")); // only the clean-up is left
    EXPECT_THAT(names_in(local.path()), ElementsAre("private"));
    EXPECT_THAT(names_in(working_directory), ElementsAre(foreign.filename()));
    fs::remove_all(working_directory);
}

TEST_F(Relocation, TheClientsRoadKnowsTheDirectoryThatItHasMade)
{
    const Texts three{add_job(server, "a"), add_job(server, "b"), add_job(server, "c")};
    server.bend("JOBM_relocateJobs", {.not_offered = true});
    on_foreign_share = true;
    fs::create_directory(working_directory);
    EXPECT_THAT(relocate({"a"}, results), FieldsAre(TESSARY_RESULT_CANNOT_ACCESS_LOCAL_PATH, IsEmpty(), ElementsAre(-50)));
    EXPECT_TRUE(fs::remove(working_directory));
    there.bend("JOBM_unarchiveFromPath", {.hold = true, .times = 1});
    const fs::path foreign = fs::path(working_directory) / "of somebody else";
    const Relocated relocated = relocate(three, results, [&](Ticket &) {
        EXPECT_TRUE(there.wait_for("JOBM_unarchiveFromPath"));
        fill(foreign, "text");
        there.release("JOBM_unarchiveFromPath");
    });
    EXPECT_THAT(relocated, FieldsAre(0, IsEmpty(), ElementsAre(0, 0, 0)));
    EXPECT_THAT(names_in(working_directory), ElementsAre(foreign.filename()));
    add_job(server, "a");
    EXPECT_THAT(relocate({"a"}, results), FieldsAre(0, IsEmpty(), ElementsAre(0)));
    fs::remove_all(working_directory);
    on_foreign_share = false;
}

TEST_F(Relocation, TheClientsRoadNeedsNoDirectoryBeforeTheServerIsReady)
{
    add_job(server, "a");
    server.bend("JOBM_relocateJobs", {.not_offered = true});
    server.bend("JOBM_prepareArchiveEx", {.hold = true, .times = 1});
    const Relocated relocated = relocate({"a"}, results, [&](Ticket &) {
        EXPECT_TRUE(server.wait_for("JOBM_prepareArchiveEx"));
        fs::remove(working_directory);
        server.release("JOBM_prepareArchiveEx");
    });
    EXPECT_THAT(relocated, FieldsAre(0, IsEmpty(), ElementsAre(0)));
}

TEST_F(Relocation, AnotherProcessMayRemoveTheClientsEmptyDirectoryAtAnyMoment)
{
    server.bend("JOBM_relocateJobs", {.not_offered = true});
    for (const bool is_there : {true, false}) {
        if (is_there) fs::create_directory(working_directory);
        removals = is_there ? 1 : 2; // the second is that of the last moment
        EXPECT_THAT(relocate({add_job(server, is_there ? "a" : "b")}, results), FieldsAre(0, IsEmpty(), ElementsAre(0)));
        EXPECT_EQ(removals, 0);
    }
}

TEST_F(Relocation, ADestinationOnThisMachineIsAskedForItsAddress)
{
    add_job(server, "a");
    const auto address_sent = [&](const Attributes &defaults) {
        there.settings.set_defaults(0, defaults);
        relocate({"a"}, ids);
        return server.log("JOBM_relocateJobs").back().arguments.at(2).text;
    };
    const std::string first = address_sent({{"eth0_ip_address", "10.0.0.1"}});
    if (first == there.address()) GTEST_SKIP() << "this machine's name can't be looked up";
    EXPECT_EQ(first, "10.0.0.1");
    EXPECT_EQ(address_sent({{"eth0_enabled", "no"}, {"tr0_enabled", "yes"}, {"tr0_ip_address", "10.0.0.2"}}), "10.0.0.2");
    EXPECT_THAT(address_sent({{"tr0_ip_address", " "}}), testing::MatchesRegex("[0-9.]{7,}"));
    name = std::to_string(ntohl(inet_addr(there.address().c_str()))); // as good a name as "localhost"
    EXPECT_EQ(address_sent({{"tr0_ip_address", "10.0.0.3"}}), "10.0.0.3");
    elsewhere = handle;
    EXPECT_EQ(address_sent({{"tr0_ip_address", "10.0.0.4"}}), "10.0.0.4");

    // A guess might lead to another server.
    server.forget();
    for (const char *const call : {"ATTR_openSession", "ATTR_getDefault"}) {
        there.bend(call, {.answer = Answer::result(TESSARY_RESULT_TIMEOUT), .times = 1});
        EXPECT_EQ(relocate({"a"}, neither).result, TESSARY_RESULT_TIMEOUT) << call;
    }
    EXPECT_THAT(server.log("JOBM_relocateJobs"), IsEmpty());
}

TEST_F(Relocation, ASourceElsewhereIsToldNoAddressThatItWouldTakeForItsOwn)
{
    add_job(server, "a");
    elsewhere = handle;
    for (const std::string &address : {there.address(), std::string("0.0.0.0"), std::string()}) {
        there.settings.set_defaults(0, {{"eth0_ip_address", address}});
        EXPECT_THAT(relocate({"a"}, both), FieldsAre(0, ElementsAre("a"), ElementsAre(0))) << address;
    }
    EXPECT_THAT(server.log("JOBM_relocateJobs"), IsEmpty());
}

TEST_F(Relocation, AListThatCannotBeLookedAtStaysWhereItIs)
{
    add_container(server, "box", {"a"});
    for (const char *const read : {"JOBM_getJobAttributes", "JOBM_getJobAttribute"}) {
        server.bend(read, {.truncate = 1, .times = 1});
        EXPECT_EQ(relocate({"box"}, neither).result, TESSARY_RESULT_PROTOCOL_ERROR);
    }
    server.bend("JOBM_getJobAttributes", {.answer = Answer::only(0)});
    EXPECT_EQ(relocate({"box"}, neither).result, TESSARY_RESULT_PROTOCOL_ERROR);
    server.bend("JOBM_getJobAttributes", {.answer = Answer::result(TESSARY_RESULT_BUSY)});
    EXPECT_EQ(relocate({"box"}, neither).result, TESSARY_RESULT_BUSY);
    add_container(server, "layout", {"a"}, "");
    EXPECT_EQ(relocate({"layout"}, neither).result, TESSARY_RESULT_BUSY);
    server.straighten("JOBM_getJobAttributes");
    server.set_users({{"guest", ""}}); // ends the session, as a restart does; the client's road would open a new one
    EXPECT_EQ(relocate({"box"}, neither).result, TESSARY_RESULT_INVALID_HANDLE);
    int32 count = 1;
    EXPECT_EQ(JOBM_relocateJobs(jobs, nullptr, nullptr, nullptr, &count, "", "", "", nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_THAT(describe(there), IsEmpty());
}

TEST_F(Relocation, TheServerAloneMovesToAPort)
{
    std::string job = add_job(server, "a");
    char *list = job.data();
    int32 count = 1;
    EXPECT_EQ(JOBM_relocateJobs2(jobs, &list, nullptr, nullptr, &count, there.address().c_str(), "guest", "", 8021, nullptr), 0);
    EXPECT_THAT(describe(server), IsEmpty());
    EXPECT_THAT(describe(there), ElementsAre("a"));
}

} // namespace
