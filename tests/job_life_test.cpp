// The life of a job, from the connect to its entry in the log of a second server, as an application leads it through the public
// interface. The servers are looked into only afterwards, for what was left on them. Begin with the test, at the end.
#include <zorp10/acct.h>
#include <zorp10/dl.h>
#include <zorp10/ft.h>
#include <zorp10/init.h>

#include "comes_true.h"
#include "heap_watch.h"
#include "own_address.h"
#include "stored_jobs.h"
#include "ticket_watch.h"
#include "traces.h"

using printserver::WholeServer;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// Ends the walk at a call that fails, and names it.
#define MUST(call)                                                                                                               \
    if (const TessaryResult result = (call); result != TESSARY_RESULT_OK)                                                        \
    throw std::runtime_error(#call " answered " + std::to_string(result))

namespace {

constexpr char user[] = "annabel";
// The two passwords differ, so one that is sent to the wrong server is refused. Both are searched
// for in the trace at the end.
constexpr char office_password[] = "swordfish";
constexpr char shop_password[] = "open sesame";
constexpr char application_key[] = "skeleton key";

const std::string cover_data = "a cover";
const std::string book_data = sample(300000); // more than one request carries

// What the application reads of a server's jobs.
class Jobs : public OpenSession {
public:
    // Opens two sessions on the same server: the base's for jobs, by which *this can be passed to
    // the JOBM calls, and one for fetching the files that those calls name.
    explicit Jobs(TessaryServerHandle *server)
        : OpenSession(server, JOBM_openSession, JOBM_closeSession), files_(server, FT_openSession, FT_closeSession)
    {
    }

    std::string value(const std::string &job, const char *key)
    {
        char *value = nullptr;
        MUST(JOBM_getJobAttribute(*this, job.c_str(), key, &value, nullptr));
        return taken(value);
    }

    Texts all()
    {
        char **ids = nullptr;
        int32 count = 0;
        MUST(JOBM_getAllJobs(*this, &ids, &count, nullptr));
        return taken(ids, count);
    }

    // Keeps the order in which the container holds its children, which expect_the_whole_order()
    // relies on. The tags come along unasked and have to be freed with the same count.
    Texts children(const std::string &container)
    {
        char **ids = nullptr, **tags = nullptr;
        int32 count = 0;
        MUST(JOBM_getContainerContents(*this, container.c_str(), &ids, &tags, &count, nullptr));
        freeStringList(tags, count);
        return taken(ids, count);
    }

    // The library gives a path on the server, not the data, so the file is then fetched through
    // the second session.
    std::string data(const std::string &job)
    {
        char path[512] = "";
        MUST(JOBM_getSourceFilename(*this, job.c_str(), 0, path, nullptr));
        return fetch(path);
    }

    // The stand-in's image of a page is a text that tells what it shows.
    Texts previews(const std::string &job)
    {
        char *tag = nullptr, **paths = nullptr;
        int32 pages = 0;
        // Generating answers with a tag, and the tag leads to the paths of the finished images,
        // one for a page.
        MUST(JOBM_generatePagePreviews(*this, job.c_str(), 256, TESSARY_IMAGE_FORMAT_PNG, nullptr, &tag, nullptr));
        MUST(JOBM_retrievePagePreviews(*this, job.c_str(), taken(tag).c_str(), &paths, &pages, nullptr, nullptr));
        Texts images;
        for (const std::string &path : taken(paths, pages)) images.push_back(fetch(path));
        return images;
    }

private:
    std::string fetch(const std::string &path)
    {
        const printserver::ScratchFolder folder;
        MUST(FT_getFile(files_, path.c_str(), (folder / "fetched").c_str(), nullptr));
        // The contents are read into the result before the folder goes out of scope.
        return contents(folder / "fetched");
    }

    OpenSession files_;
};

// An application that prepares a book in the office, and has it printed in the shop.
class Application {
public:
    // The call returns before there is a connection, and office_ is filled in later. Sessions can
    // be opened through it after the wait, so jobs_ comes last.
    void connect(const WholeServer &office)
    {
        MUST(INIT_connect(office.address().c_str(), user, office_password, "bindery", application_key, "trpc/ssl",
                          office.tls_port(), -1, 30, 1, true, &office_, connection_));
        MUST(NB_waitForProgress(connection_, 0, 1)); // the ticket counts the times that it has connected
        jobs_.emplace(office_);
    }

    void subscribe()
    {
        MUST(JOBM_getEventsEx(*jobs_, false, events_.take, &events_, subscription_));
        // Without this wait, submit() could cause its events before the server knows of the
        // interest in them, and they would be missed.
        MUST(NB_waitForProgress(subscription_, 0, 1));
    }

    // The cover goes first, and the list of all jobs is expected in that order. Waiting for both
    // events of the book makes sure that its data has arrived before the walk goes on.
    void submit()
    {
        cover_ = submit("Cover", cover_data);
        book_ = submit("Book", book_data);
        expect_event(book_ + " is new");
        expect_event(book_ + " is done spooling");
        EXPECT_THAT(jobs_->all(), ElementsAre(cover_, book_));
    }

    // Sessions and the subscription go on as if nothing had happened.
    void wait_for_reconnection() { MUST(NB_waitForProgress(connection_, 0, 1)); }

    // The event has to come through the subscription made before the connections were cut, so this
    // also shows that it survived.
    void change_a_setting()
    {
        MUST(JOBM_setJobAttribute(*jobs_, book_.c_str(), "OvColorMode", "Gray", nullptr));
        expect_event(book_ + " is Gray");
    }

    void rip()
    {
        char ripped[64] = "";
        MUST(JOBM_ripJob(*jobs_, book_.c_str(), ripped, nullptr));
        // The ID stays the same because set_up() switches off the feature by which ripping would
        // make a new job.
        EXPECT_EQ(ripped, book_);
        EXPECT_EQ(jobs_->value(book_, "status"), "done ripping");
    }

    void preview()
    {
        // The page shows the setting made before, so the preview was made of the changed job and
        // not of the data alone.
        EXPECT_THAT(jobs_->previews(book_), ElementsAre("page 1 in Gray"));
        EXPECT_THAT(jobs_->all(), ElementsAre(cover_, book_)); // the hidden duplicate is gone
    }

    // The children are locked while the container is made and unlocked right after it. Their order
    // in the array becomes their order in the container.
    void group()
    {
        char *children[] = {cover_.data(), book_.data()}, *order = nullptr;
        MUST(JOBM_lockContainerGroup(*jobs_, children, 2, nullptr, nullptr));
        MUST(JOBM_createBatchListContainerJob(*jobs_, children, 2, "Order", user, &order, nullptr));
        MUST(JOBM_unlockContainerGroup(*jobs_, children, 2, nullptr));
        order_ = taken(order);
        expect_the_whole_order(*jobs_);
    }

    void archive_to(const std::string &folder)
    {
        char *name = nullptr;
        MUST(JOBM_archiveJob(*jobs_, order_.c_str(), true, true, true, folder.c_str(), &name, nullptr));
        EXPECT_THAT(names_in(folder), ElementsAre(taken(name)));
        // The order alone was given to be archived, so this shows that its children went with it.
        EXPECT_EQ(jobs_->value(book_, "status"), "archived");
    }

    void delete_the_jobs()
    {
        // The library takes char *, so these point straight into the strings, which must not
        // change during the call.
        char *all[] = {order_.data(), cover_.data(), book_.data()};
        MUST(JOBM_performAction(*jobs_, all, 3, TESSARY_JOBACTION_DELETE, nullptr));
        expect_event(book_ + " is deleted");
        EXPECT_THAT(jobs_->all(), IsEmpty());
    }

    void restore_from(const std::string &folder)
    {
        char **titles = nullptr, **paths = nullptr, *order = nullptr;
        uint64 *times = nullptr;
        int32 count = 0;
        // Titles, times and paths are parallel arrays of count entries, and each is released on
        // its own.
        MUST(JOBM_getLocalArchiveList(office_, folder.c_str(), &titles, &times, &paths, &count, nullptr));
        tessary_free(times);
        EXPECT_THAT(taken(titles, count), ElementsAre("Order"));
        const std::string archive = taken(paths, count).at(0);

        MUST(JOBM_unarchiveFromPath(*jobs_, true, archive.c_str(), &order, nullptr));
        order_ = taken(order);
        expect_the_whole_order(*jobs_);
        // The archive was written to the local folder, which is expected to be empty at the end.
        MUST(JOBM_deleteClientArchivePath("", archive.c_str(), nullptr));
    }

    // Without a place for new IDs it is a move. The children go along, but their originals are the application's to delete.
    void move_to(const WholeServer &shop)
    {
        char *order = order_.data(), *children[] = {cover_.data(), book_.data()};
        int32 count = 1;
        TessaryResult *results = nullptr;
        MUST(JOBM_relocateJobs(*jobs_, &order, nullptr, &results, &count, shop.address().c_str(), user, shop_password, nullptr));
        // The call can succeed as a whole while a job in it fails, so the job's own result is
        // looked at too.
        MUST(taken(results, count).at(0));
        MUST(JOBM_performAction(*jobs_, children, 2, TESSARY_JOBACTION_DELETE, nullptr));
        EXPECT_THAT(jobs_->all(), IsEmpty());
    }

    void find_it_in(const WholeServer &shop)
    {
        MUST(INIT_connectToServer(shop.address().c_str(), user, shop_password, &shop_, nullptr));
        Jobs jobs(&shop_);
        // The move was not asked for the new ID, so the order is found by its title. If it isn't
        // there, order_ keeps the ID from the office and the check below fails.
        for (const std::string &job : jobs.all())
            if (jobs.value(job, "title") == "Order") order_ = job;
        expect_the_whole_order(jobs);
        // Has to follow the check above, which sets book_ to its ID in the shop.
        EXPECT_THAT(jobs.previews(book_), ElementsAre("page 1 in Gray"));
    }

    void print()
    {
        Jobs jobs(&shop_);
        MUST(JOBM_performActionForSingleJob(jobs, TESSARY_JOBACTION_PRINT, book_.c_str(), nullptr));
        // The call returns before the job is printed, so the status is asked for until it changes.
        EXPECT_TRUE(comes_true([&] { return jobs.value(book_, "status") == "done printing"; }));
    }

    void find_in_the_log()
    {
        OpenSession log(&shop_, ACCT_openSession, ACCT_closeSession);
        AttributeList entry;
        MUST(ACCT_getLatestLogEntryWithSelectedID(log, book_.c_str(), entry.out(), nullptr));
        // Compares the whole entry, so an attribute too many fails as well as one that is missing.
        EXPECT_EQ(entry.read(), (Attributes{{"ID", book_}, {"title", "Book"}, {"username", user}, {"pages", "1"}}));
    }

    // The subscription was made through the session in jobs_, so it ends before that session is
    // closed. The connection stays up, for the check of what is left on the servers.
    void unsubscribe()
    {
        MUST(NB_cancel_block_destroy(subscription_));
        jobs_.reset();
    }

    void disconnect()
    {
        MUST(INIT_disconnectFromServer(&shop_, nullptr));
        MUST(NB_cancel_block_destroy(connection_));
        // The library itself clears the handle when the connection's ticket is cancelled.
        EXPECT_EQ(office_, nullptr);
    }

private:
    std::string submit(const char *title, const std::string &data)
    {
        TessarySessionHandle job;
        char id[64] = "";
        MUST(DL_openSession(office_, "hold", title, user, &job, nullptr));
        MUST(DL_getJobID(&job, id, nullptr));
        // The data goes over in a single call, so dividing the book among several requests is left
        // to the library.
        MUST(DL_writeBuffer(&job, data.data(), static_cast<int32>(data.size()), nullptr));
        MUST(DL_closeSession(&job, nullptr));
        return id;
    }

    // A restore and a move give new IDs, which the order tells.
    void expect_the_whole_order(Jobs &jobs)
    {
        const Texts children = jobs.children(order_);
        cover_ = children.at(0);
        book_ = children.at(1);
        EXPECT_THAT(jobs.all(), UnorderedElementsAre(order_, cover_, book_));
        for (const std::string &child : children) EXPECT_EQ(jobs.value(child, "inContainer"), order_);
        for (const std::string &job : jobs.all()) EXPECT_NE(jobs.value(job, "display hidden?"), "yes");
        EXPECT_EQ(jobs.value(book_, "OvColorMode"), "Gray");
        EXPECT_EQ(jobs.data(cover_), cover_data);
        // Compared outside the matcher, so that a failure doesn't print 300000 bytes twice.
        EXPECT_TRUE(jobs.data(book_) == book_data);
    }

    // Makes a text of an event that can be compared after the event itself is gone. For a change
    // the value of the first attribute is taken: OvColorMode set to Gray on job 7 gives "7 is
    // Gray". An event without attributes ends after "is".
    static std::string in_words(const TessaryJobEvent &event)
    {
        const std::string job_is = event.JobID + std::string(" is ");
        if (event.event_type == TESSARY_JOBEVENTTYPE_NEW_JOB) return job_is + "new";
        if (event.event_type == TESSARY_JOBEVENTTYPE_DELETED) return job_is + "deleted";
        const auto changed = attributes_of(event.attributes);
        return job_is + (changed ? changed->entries.at(0).value.value_or("") : "");
    }

    // Searches everything collected so far, so an event that came before the wait counts too. The
    // same words said twice can't be told apart.
    void expect_event(const std::string &words)
    {
        EXPECT_TRUE(events_.wait_until([&](const Texts &all) { return std::ranges::count(all, words) > 0; })) << words;
    }

    // The order of the members matters when a failed call ends the walk. They go in reverse, so
    // subscription_ goes before the events_ that its callback fills, and jobs_ before connection_.
    TessaryServerHandle *office_ = nullptr;
    Ticket connection_;
    std::optional<Jobs> jobs_; // in the office
    Collector<TessaryJobEvent, std::string> events_{in_words};
    Ticket subscription_;
    TessaryServerHandle shop_{};
    std::string cover_, book_, order_;
};

// Jobs go from server to server, or through the application's machine where the first can't send them.
enum class Move { by_the_server, by_the_client };
// The names become part of the test's name, where googletest accepts no spaces.
void PrintTo(Move move, std::ostream *to) { *to << (move == Move::by_the_server ? "ByTheServer" : "ByTheClient"); }

class JobLife : public testing::TestWithParam<Move> {
protected:
    JobLife()
    {
        set_up(office, office_password);
        set_up(shop, shop_password);
        office.relocation.introduce(shop.relocation);
        // With the call not offered, the library has to fall back on carrying the jobs through
        // this machine.
        if (GetParam() == Move::by_the_client) office.bend("JOBM_relocateJobs", {.not_offered = true});
        // OpenSSL reads its trusted authorities from this file, so it has to be set before the
        // application connects to the office by TLS.
        setenv("SSL_CERT_FILE", office.certificate_file().c_str(), 1);
        current_path(local.path()); // where the library makes its working directories
    }
    // The working directory must be left before the members are destroyed, as local would
    // otherwise remove the folder that the process is in.
    ~JobLife() override { current_path(local.path().parent_path()); }

    static void set_up(WholeServer &server, const char *password)
    {
        server.set_users({{user, password}});
        server.set_features({{"VUSK_CODEBASE", "yes", ""}, // it can be a destination
                             {"FEAT_VKT_ARCHIVE_BUG_FIXED", "yes", ""},
                             {"rip and hold generates new job", "no", ""}});
        server.previews.add_samples();
    }

    // All but the folders that the server keeps for itself, and the data and images of its jobs.
    static Texts temporary_files_on(const WholeServer &server)
    {
        Texts found;
        for (const auto &entry : std::filesystem::recursive_directory_iterator(server.files.folder())) {
            const std::string path = entry.path().lexically_relative(server.files.folder());
            if (!path.starts_with("spool") && !path.starts_with("previews") && path != "not-scsi0") found.push_back(path);
        }
        return found;
    }

    // A server forgets the interests of a connection that has ended, so this is asked before.
    void expect_no_session_or_interest()
    {
        EXPECT_EQ(left_behind_on(office), "");
        EXPECT_EQ(left_behind_on(shop), "");
    }

    // Connections and memory may be given up a moment after the library's calls return, so those
    // two are waited for. The folders and tickets are looked at once.
    void expect_nothing_else_left()
    {
        EXPECT_TRUE(comes_true([&] { return office.connections() + shop.connections() == 0; }));
        EXPECT_THAT(temporary_files_on(office), IsEmpty());
        EXPECT_THAT(temporary_files_on(shop), IsEmpty());
        EXPECT_THAT(names_in(local.path()), IsEmpty());
        EXPECT_THAT(ticket_watch::unreleased(), IsEmpty());
        EXPECT_TRUE(comes_true([] { return heap_watch::count() == 0; })) << heap_watch::count() << " blocks";
    }

    void expect_no_secret_in_the_trace()
    {
        const std::string trace = traces.text();
        // An empty trace would hold no secrets either. These words show that it was written, from
        // the connect to the last step.
        for (const char *const told : {user, "INIT CHECKPOINT", "INIT_connect", "AUTH_verifyPassword", "DL_openSession",
                                       "JOBM_relocateJobs", "ACCT_getLatestLogEntryWithSelectedID"})
            EXPECT_NE(trace.find(told), trace.npos) << told;
        for (const char *const secret : {office_password, shop_password, application_key})
            EXPECT_EQ(trace.find(secret), trace.npos) << secret;
    }

    Traces traces;
    const printserver::ScratchFolder local;
    WholeServer office;
    const std::unique_ptr<WholeServer> at_the_usual_port = server_at<WholeServer>(8021, -1); // as a destination has to be
    // Declared after the pointer that it goes through, because members are initialised in the
    // order of their declaration.
    WholeServer &shop = *at_the_usual_port;
};

// The steps build on each other, so none can be left out or moved on its own: the archive must be
// made before the jobs are deleted, and restored before the order can move. Cutting the
// connections after the submit puts all later steps on a connection that had to be made again.
TEST_P(JobLife, GoesFromTheConnectToTheLogAndLeavesNothingBehind)
{
    Application application;
    application.connect(office);
    application.subscribe();
    application.submit();
    office.cut_connections();
    application.wait_for_reconnection();
    application.change_a_setting();
    application.rip();
    application.preview();
    application.group();
    application.archive_to(local.path());
    application.delete_the_jobs();
    application.restore_from(local.path());
    application.move_to(shop);
    application.find_it_in(shop);
    application.print();
    application.find_in_the_log();

    application.unsubscribe();
    // Stands between the two calls because the interests can be seen only while the connection
    // lasts.
    expect_no_session_or_interest();
    application.disconnect();
    expect_nothing_else_left();
    expect_no_secret_in_the_trace();
}

INSTANTIATE_TEST_SUITE_P(Moved, JobLife, testing::Values(Move::by_the_server, Move::by_the_client),
                         testing::PrintToStringParamName());

} // namespace
