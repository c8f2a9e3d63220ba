// The server's configuration to a local file and back.
#include <cstdlib>
#include <cstring>

#include <zorp10/server.h>

#include "comes_true.h"
#include "server_test.h"

// No test can make a folder "/scsi0", so all below "/link" pretends to lead to the root.
[[gnu::visibility("default")]] char *realpath(const char *path, char *resolved) noexcept
{
    const std::string_view link = "/link";
    char *const real = std::string_view(path).starts_with(link) ? strdup(path + link.size()) : canonicalize_file_name(path);
    if (!real || !resolved) return real;
    std::strcpy(resolved, real);
    std::free(real);
    return resolved;
}

// Nor can it have a server on another host.
static bool on_this_host = true;
int32 init_he_is_me(TessaryServerHandle *) { return on_this_host; }

namespace {

using printserver::Answer;
using printserver::Value;
using Categories = printserver::Configuration::Categories;

const Categories first{{"colour", std::string(1'500'000, 'c')}, {"network", "dhcp=on"}};
const Categories changed{{"colour", "none"}, {"network", "dhcp=off"}};
const std::string in_place = "/not-scsi0/saved";

// Sessions and temporary directories.
std::string leftovers(Stage &stage)
{
    std::string left = stage.left_behind();
    for (const auto &entry : std::filesystem::directory_iterator(stage.server.files.folder()))
        if (entry.path().filename() != "not-scsi0") left += entry.path().filename();
    return left;
}

// Leaves a server with the changed configuration, and a small earlier one in both places. Gives the local file.
std::string prepare(Stage &stage)
{
    stage.server.configuration.set({{"network", "earlier"}});
    stage.server.configuration.save_to(in_place);
    fill(stage.local / "saved", stage.server.files.read(in_place));
    stage.server.configuration.set(changed);
    return stage.local / "saved";
}
bool is_restored(Stage &stage) { return stage.server.configuration.categories() != changed; }

class ConfigurationFile : public ServerTest {
protected:
    ConfigurationFile() : ServerTest({.encrypted = true, .copied_inputs = true}) {}
    ~ConfigurationFile() override { on_this_host = true; }

    using Operation = TessaryResult(TessaryServerHandle *, const char *, TessaryNBTicket *);
    std::vector<float32> progress_of(Operation *operation, const std::string &name)
    {
        const auto percents = reported_progress(server, "FT_openSession", std::bind_front(operation, handle, name.c_str()));
        EXPECT_TRUE(std::ranges::is_sorted(percents));
        return percents;
    }
    std::string name_given_to(const char *call) { return server.log(call).back().arguments.at(0).text; }

    const std::string file = prepare(*this);
};

TEST_F(ConfigurationFile, ComesBackByTransfer)
{
    server.configuration.set(first);
    EXPECT_THAT(progress_of(SERVER_saveConfiguration, file), testing::Each(testing::Ge(50)));
    EXPECT_THAT(name_given_to("SERVER_saveConfiguration"),
                testing::EndsWith("/configfile." + std::string(handle->hostname) + "." + std::to_string(handle->uid) + ".txt"));
    EXPECT_EQ(server.log("FT_delete").size(), 1u);

    server.configuration.set(changed);
    EXPECT_THAT(progress_of(SERVER_restoreConfiguration, file), testing::Contains(testing::Le(50)));
    EXPECT_TRUE(server.configuration.categories() == first);
    EXPECT_EQ(leftovers(*this), "");
}

TEST_F(ConfigurationFile, ComesBackInPlace)
{
    const std::string name = "/not-scsi0/" + std::string(200, 'a') + "/" + std::string(200, 'b');
    server.files.write(name, "");
    server.configuration.set(first);
    EXPECT_EQ(SERVER_saveConfiguration(handle, name.c_str(), nullptr), 0);
    server.configuration.set(changed);
    EXPECT_THAT(progress_of(SERVER_restoreConfiguration, name), testing::Each(testing::Ge(50)));
    EXPECT_TRUE(server.configuration.categories() == first);
    EXPECT_EQ(server.log("FT_mktmpdir").size(), 1u);
    EXPECT_TRUE(server.log("FT_delete").empty());
    EXPECT_EQ(leftovers(*this), "");
}

TEST_F(ConfigurationFile, IsUsedInPlaceOnlyInTheTreeOfAServerOnThisHost)
{
    const struct {
        const char *name;
        bool here;
        std::string for_server; // empty: it is uploaded
        std::string line;
    } cases[] = {{"/link/scsi0/a", true, "/not-scsi0/a", "remote file /not-scsi0/a\n"},
                 {"/link/scsi01/a", true, "/not-scsi01/a", "remote file /not-scsi01/a\n"},
                 {"/link/scsi0/a", false, "", "remote file /not-scsi0/a\n"},
                 {"/link/scsi0", true, "", ""},
                 {"/scsi0/not there", true, "", ""},
                 {"/not-scsi0/a", true, "/not-scsi0/a", ""},
                 {"/not-scsi0/a", false, "", ""},
                 {nullptr, true, "", ""}};
    for (const auto &[name, here, for_server, line] : cases) {
        SCOPED_TRACE(name ? name : "NULL");
        on_this_host = here;
        server.forget();
        testing::internal::CaptureStderr();
        EXPECT_EQ(SERVER_restoreConfiguration(handle, name, nullptr), TESSARY_RESULT_FILE_NOT_FOUND);
        const std::string written = testing::internal::GetCapturedStderr(); // the debug trace may follow
        EXPECT_EQ(written.starts_with("remote file") ? written.substr(0, written.find('\n') + 1) : "", line);
        EXPECT_EQ(server.log("FT_mktmpdir").empty() ? name_given_to("SERVER_restoreConfiguration") : "", for_server);
    }
    EXPECT_EQ(SERVER_saveConfiguration(handle, nullptr, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(leftovers(*this), "");
}

TEST_F(ConfigurationFile, GoesNoFurtherWithoutATemporaryDirectory)
{
    const struct {
        Answer answer;
        int result;
        std::size_t requests;
    } cases[] = {{Answer::result(0), -10, 3},
                 {Answer::with({Value::of(0), Value::of("")}), -10, 3},
                 {Answer::with({Value::of(-2), Value::of("/made/")}), -2, 4}}; // it is removed
    for (const auto &[answer, result, requests] : cases) {
        server.bend("FT_mktmpdir", {.answer = answer});
        for (Operation *operation : {SERVER_saveConfiguration, SERVER_restoreConfiguration}) {
            server.forget();
            EXPECT_EQ(operation(handle, file.c_str(), nullptr), result);
            EXPECT_EQ(server.log().size(), requests);
        }
    }
    EXPECT_EQ(leftovers(*this), "");
}

TEST_F(ConfigurationFile, IsNotSavedWhenItEndsEarlyButWithoutALengthItIs)
{
    server.bend("FT_getFileLength64", {.answer = Answer::with(printserver::to_values(0, int64{400'000}))}); // more than will come
    EXPECT_EQ(SERVER_saveConfiguration(handle, file.c_str(), nullptr), TESSARY_RESULT_PROTOCOL_ERROR);
    server.bend("FT_getFileLength64", {.answer = Answer::result(0)});
    EXPECT_EQ(SERVER_saveConfiguration(handle, file.c_str(), nullptr), TESSARY_RESULT_OK);
}

TEST_F(ConfigurationFile, StaysWhereTheServerMayStillReadIt)
{
    server.bend("SERVER_restoreConfiguration", {.hold = true});
    Ticket ticket;
    ASSERT_EQ(SERVER_restoreConfiguration(handle, file.c_str(), ticket), 0);
    ASSERT_TRUE(server.wait_for("SERVER_restoreConfiguration"));
    EXPECT_EQ(ticket.cancel(), TESSARY_RESULT_CANCELED);
    server.release("SERVER_restoreConfiguration");
    EXPECT_TRUE(comes_true([&] { return is_restored(*this); }));
}

TEST_F(ConfigurationFile, ChangesNothingAfterACancel)
{
    const std::string earlier = contents(file);
    const struct {
        Operation *operation;
        std::string name;
        const char *during;
    } cases[] = {{SERVER_saveConfiguration, file, "SERVER_saveConfiguration"},
                 {SERVER_saveConfiguration, in_place, "SERVER_saveConfiguration"},
                 {SERVER_restoreConfiguration, file, "FT_mktmpdir"},
                 {SERVER_restoreConfiguration, file, "FT_checkError"},
                 {SERVER_restoreConfiguration, in_place, "FT_openSession"}};
    for (const auto &[operation, name, during] : cases) {
        SCOPED_TRACE(name + " " + during);
        server.forget();
        server.bend(during, {.hold = true});
        Ticket ticket;
        ASSERT_EQ(operation(handle, name.c_str(), ticket), 0);
        ASSERT_TRUE(server.wait_for(during));
        NB_cancel(ticket);
        server.release(during);
        EXPECT_EQ(ticket.result(), TESSARY_RESULT_CANCELED);
        EXPECT_EQ(contents(file), earlier);
        EXPECT_EQ(server.files.read(in_place), earlier);
        EXPECT_FALSE(is_restored(*this));
        EXPECT_EQ(leftovers(*this), "");
    }
}

bool is_cleanup(const std::string &call) { return call == "FT_rmrfdir" || call == "FT_closeSession"; }

TEST(Save, IsWholeOrReportsTheRefusalAndIsRepeatedAfterACut)
{
    for (const bool transferred : {true, false})
        sweep(all_faults, {.automatic = true}, [&](Round &round) {
            const std::string file = prepare(round), name = transferred ? file : in_place;
            const TessaryResult result = round.run(std::bind_front(SERVER_saveConfiguration, round.handle, name.c_str()));
            const std::string saved = transferred ? contents(file) : round.server.files.read(name);
            round.expect_whole_work(result, saved);
            EXPECT_TRUE(result != 0 || saved.find("dhcp=off") != saved.npos);
            if (round.fault == Fault::refusal && !is_cleanup(round.failed)) {
                EXPECT_EQ(result, round.refusal);
                EXPECT_EQ(leftovers(round), "");
            } else if (round.is_among(cuts + refusals)) {
                EXPECT_EQ(result, 0);
            }
        });
}

TEST(Restore, IsAskedForOnceAtMost)
{
    for (const bool transferred : {true, false})
        sweep(all_faults, {.automatic = true}, [&](Round &round) {
            const std::string file = prepare(round), name = transferred ? file : in_place;
            const TessaryResult result = round.run(std::bind_front(SERVER_restoreConfiguration, round.handle, name.c_str()));
            round.expect_whole_work(result, round.server.configuration.categories());
            EXPECT_LE(round.server.log("SERVER_restoreConfiguration").size(), 1u);
            if (round.fault == Fault::refusal) {
                EXPECT_EQ(result, is_restored(round) ? 0 : round.refusal);
                if (!is_cleanup(round.failed)) {
                    EXPECT_EQ(leftovers(round), "");
                }
            } else if (round.is_among(cuts)) {
                EXPECT_EQ(result, round.failed == "SERVER_restoreConfiguration" ? TESSARY_RESULT_CONNECTION_FAILED : 0);
            }
            EXPECT_TRUE(result != 0 || is_restored(round));
        });
}

} // namespace
