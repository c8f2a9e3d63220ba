// Containers from their making to their end, while all goes well.
#include "api/settings/scope_keys.h"
#include "container_stage.h"

namespace {

// The status reports that come back over a connection, as "kind ID".
class Reports {
public:
    // The object's address is the callback's state, so it must not move while it listens. The
    // callback is in place before the interest is declared, and the destructor undoes both in the
    // opposite order.
    explicit Reports(TessaryServerHandle *handle) : handle_(handle)
    {
        con_add_callback(handle->uid, take, this);
        con_set_interest(handle, handle->uid, code, 1, 0, 0);
    }
    ~Reports()
    {
        con_unset_interest(handle_, handle_->uid, code, 1, 0, 0);
        con_delete_callback(handle_->uid, take, this);
    }

    // All so far: one more report marks their end.
    Texts all(TessarySessionHandle *session)
    {
        // An empty ID brings the report "3 ", which no report on a named job equals. All such
        // marks are erased below, so a later call again gives the reports from the start.
        EXPECT_EQ(JOBM_refreshPreparse(session, "", nullptr), TESSARY_RESULT_OK);
        EXPECT_TRUE(heard_.wait_until([](const Texts &kept) { return !kept.empty() && kept.back() == "3 "; }));
        Texts kept = heard_.all();
        std::erase(kept, "3 ");
        return kept;
    }

private:
    static constexpr int32 code = 69080;

    static void take(zorpcore_event *event, void *state)
    {
        // The callback is tied to the handle's uid and not to a code, so other events are passed
        // over here.
        if (event->code != code) return;
        const std::string job = static_cast<const char *>(event->data);
        EXPECT_EQ(event->data_length, std::ssize(job) + 1);
        EXPECT_EQ(event->sub_state, 1);
        static_cast<Reports *>(state)->heard_.add(std::to_string(event->value) + " " + job);
    }

    TessaryServerHandle *handle_;
    Collector<std::string> heard_;
};

class Containers : public ContainerTest {
protected:
    using ContainerTest::ContainerTest;

    Texts settings_of(const std::string &job)
    {
        return {value(job, "collate"), value(job, "staple"), value(job, "toner saving")};
    }
    std::size_t actions() { return server.log("JOBM_performAction").size(); }
};

class EveryConnection : public testing::WithParamInterface<bool>, public Containers {
protected:
    // One parameter switches both options, so each test runs with both off and with both on.
    // GoogleTest sets the parameter before it builds the fixture, so the constructor can read it.
    EveryConnection() : Containers({.encrypted = GetParam(), .copied_inputs = GetParam()}) {}
};
INSTANTIATE_TEST_SUITE_P(PlainAndGuarded, EveryConnection, testing::Bool());

TEST_P(EveryConnection, AnOriginalContainerSharesSettingsWithItsChildren)
{
    // Each setting of a new container comes from the first child with a non-empty one: A's empty
    // collate is passed over for "by B", A's "left" wins over B's "top", and toner saving, which A
    // lacks, is B's.
    server.jobs.merge("A", {{"collate", ""}, {"staple", "left"}});
    server.jobs.merge("B", {{"collate", "by B"}, {"staple", "top"}, {"toner saving", "by B"}});
    server.jobs.merge("C", {{"collate", "by C"}, {"staple", "saddle"}, {"toner saving", ""}});
    ASSERT_EQ(new_container({"A", "B"}), TESSARY_RESULT_OK);
    EXPECT_THAT(contents(), ElementsAre("part-0=A", "part-1=B"));
    EXPECT_THAT(marked(), ElementsAre("A", "B"));
    EXPECT_EQ(value(id, "title") + value(id, "username") + source(), "Bookann<JDF/>");
    EXPECT_THAT(settings_of(id), ElementsAre("by B", "left", "by B"));
    // The staple moves to the container and goes from the children, while their collate and toner
    // saving stay as they were.
    EXPECT_THAT(settings_of("A"), ElementsAre("", "none", "none"));
    EXPECT_THAT(settings_of("B"), ElementsAre("by B", "none", "by B"));
    EXPECT_EQ(actions(), 1U);

    server.forget();
    ASSERT_EQ(update({"B", "C", "D"}, "/jobfile"), TESSARY_RESULT_OK);
    // The list is written first, then the joining children from last to first, then the leaving
    // one, and the stamp last. Only single writes show here: A's staple and the collate of C and D
    // change by other calls.
    EXPECT_THAT(writes(), ElementsAre(id + " containerJob", "D inContainer", "D toner saving", "C inContainer", "C staple",
                                      "A inContainer", id + " OvJobEditorCreated"));
    EXPECT_THAT(contents(), ElementsAre("B=B", "C=C", "D=D"));
    EXPECT_THAT(marked(), ElementsAre("B", "C", "D"));
    // A leaves with the container's staple. C and D get its collate, even in place of "by C", but
    // toner saving goes only to D, as C has one already, though an empty one.
    EXPECT_THAT(settings_of("A"), ElementsAre("", "left", "none"));
    EXPECT_THAT(settings_of("C"), ElementsAre("by B", "none", ""));
    EXPECT_THAT(settings_of("D"), ElementsAre("by B", "none", "by B"));
    EXPECT_EQ(source(), "a layout");
    EXPECT_EQ(actions(), 1U);

    char *layout = nullptr;
    EXPECT_EQ(JOBM_updateContainerLayout(session, id.c_str(), "<JDF up='2'/>", nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(JOBM_getContainerLayout(session, id.c_str(), &layout, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(taken(layout), "<JDF up='2'/>");

    ASSERT_EQ(JOBM_removeContainer(session, id.c_str(), false, nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(contents(), ElementsAre("-15"));
    EXPECT_THAT(marked(), IsEmpty());
    // Unlike A, which left by an update, B doesn't get the staple back.
    EXPECT_EQ(value("B", "staple"), "none");
}

TEST_P(EveryConnection, ABatchListKeepsItsRunListAndAnnouncesItsChildren)
{
    Reports reports(handle);
    server.jobs.set("A", "staple", "left");
    ASSERT_EQ(new_batch({"C", "A", "B"}), TESSARY_RESULT_OK);
    EXPECT_THAT(contents(), ElementsAre("0000=C", "0001=A", "0002=B"));
    EXPECT_EQ(source(), "#RUNLIST\n0000\n0001\n0002\n");

    ASSERT_EQ(update_batch({"D", "C"}), TESSARY_RESULT_OK);
    EXPECT_THAT(contents(), ElementsAre("0000=D", "0001=C"));
    EXPECT_THAT(marked(), ElementsAre("C", "D"));
    // The run list stays as long as before, 24 characters: 9 for the heading and 5 for each of
    // three lines, the last of them now filled with "#".
    EXPECT_EQ(source(), "#RUNLIST\n0000\n0001\n####\n");

    // Children that the server doesn't have are no failure.
    ASSERT_EQ(update({"1", "2"}, "a text that is longer than the old one"), TESSARY_RESULT_OK);
    EXPECT_EQ(source(), "a text that is longer than the old one");

    // A null list with the count -1 stands for no children. The text is again filled up to its
    // former length: 38 is 9 for the heading, 28 signs and a line end.
    EXPECT_EQ(JOBM_updateBatchListContainerJob(session, nullptr, -1, id.c_str(), nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(source(), "#RUNLIST\n" + std::string(28, '#') + "\n");
    // Unlike an original that was made empty, an emptied batch list can't be filled again.
    EXPECT_EQ(update_batch({"A"}), TESSARY_RESULT_ITEM_NOT_FOUND);

    EXPECT_EQ(JOBM_refreshPreparse(session, nullptr, nullptr), TESSARY_RESULT_OK);
    // Each child of a new list is announced in the list's order, so C is there twice; those that
    // leave are not announced.
    EXPECT_THAT(reports.all(session), ElementsAre("2 C", "2 A", "2 B", "2 D", "2 C"));
    EXPECT_EQ(value("A", "staple"), "left");
    EXPECT_EQ(actions(), 0U);
}

TEST_P(EveryConnection, AMergedDocumentLosesItsPreviewWithItsChildren)
{
    Reports reports(handle);
    TextArray children{"B", "A"};
    char **tags = nullptr;
    char *file = nullptr;
    int32 count = 2;
    ASSERT_EQ(JOBM_createMergedDocumentFile(session, children, &tags, &count, &file, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(server.log("JOBM_createMergedDocumentFile").at(0).arguments.end()[-2].text, handle->hostname);
    ASSERT_EQ(create([&](char **made) {
                  // The temporaries made by taken and TextArray live until the call has returned,
                  // so their pointers hold throughout it.
                  return JOBM_assembleContainerJob2(session, children, TextArray(taken(tags, count)), count, "Book", "ann",
                                                    taken(file).c_str(), TESSARY_CJTYPE_MERGE_DOC, made, nullptr);
              }),
              TESSARY_RESULT_OK);
    EXPECT_THAT(contents(), ElementsAre("0=B", "1=A"));
    EXPECT_EQ(source(), "<B><A>");
    EXPECT_EQ(actions(), 0U);

    TextArray replaced{"D", "A"};
    // This changes only the document's text. The list and the marks still name B until the update
    // below, whose writes take D in and B out.
    ASSERT_EQ(JOBM_updateMergedDocumentJob(session, id.c_str(), children, replaced, 2, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(source(), "<D><A>");

    server.forget();
    ASSERT_EQ(update({"D", "A"}), TESSARY_RESULT_OK);
    EXPECT_THAT(writes(),
                ElementsAre(id + " containerJob", "D inContainer", "B inContainer", id + " OvJobEditorCreated",
                            id + " cached preview image", id + " preview attempted?", id + " first page preview available?"));
    EXPECT_EQ(actions(), 1U);
    EXPECT_THAT(reports.all(session), ElementsAre("3 " + id));

    ASSERT_EQ(JOBM_removeContainer(session, id.c_str(), true, nullptr), TESSARY_RESULT_OK);
    EXPECT_THAT(server.jobs.ids(), ElementsAre("A", "B", "C", "D"));
    EXPECT_THAT(marked(), IsEmpty());
}

TEST_F(Containers, WithoutChildrenIsFilledLikeANewOneButNotRemoved)
{
    ASSERT_EQ(assemble(Texts()), TESSARY_RESULT_OK);
    EXPECT_THAT(contents(), IsEmpty());
    EXPECT_EQ(JOBM_removeContainer(session, id.c_str(), true, nullptr), TESSARY_RESULT_ACTION_NOT_SUPPORTED);

    server.jobs.merge("A", {{"collate", "by A"}});
    server.jobs.merge("B", {{"collate", "by B"}, {"staple", "top"}});
    ASSERT_EQ(update({"A", "B"}), TESSARY_RESULT_OK);
    EXPECT_THAT(settings_of(id), ElementsAre("by A", "top", "none"));
    // B keeps its own collate although the container has "by A": a first filling shares as a new
    // container does, while an update of a filled one would overwrite it.
    EXPECT_THAT(settings_of("B"), ElementsAre("by B", "none", "none"));
}

TEST_F(Containers, OfAnUnknownTypeAreWrittenAsOriginalButShareNothing)
{
    server.jobs.set("A", "staple", "left");
    ASSERT_EQ(assemble({"A"}, static_cast<TessaryContainerJobType>(7)), TESSARY_RESULT_OK);
    EXPECT_EQ(value(id, "containerJob"), "");
    // An original would have taken over A's "left" here.
    EXPECT_EQ(value(id, "staple"), "none");
    EXPECT_EQ(actions(), 0U);
}

TEST_F(Containers, AreStampedWithTheServersTime)
{
    // The stamp is the third value, a colon and the second value in six digits. The third is
    // written as unsigned 32 bits, so -2 becomes 4294967294.
    server.bend("SERVER_getTimeOfDay", {.answer = Answer::with({Value::of(0), Value::of(5), Value::of(-2)})});
    ASSERT_EQ(new_batch({"A"}), TESSARY_RESULT_OK);
    EXPECT_EQ(value(id, "OvJobEditorCreated"), "4294967294:000005");
    server.bend("SERVER_getTimeOfDay", answering(refused));
    // A refused clock doesn't fail the update; the stamp is then made of zeros.
    ASSERT_EQ(update_batch({"A"}), TESSARY_RESULT_OK);
    EXPECT_EQ(value(id, "OvJobEditorCreated"), "0:000000");
}

TEST_F(Containers, AreOrderedByTheirTagsOnlyWhenTheseNameEachPositionOnce)
{
    // Valid tags are the positions from 0 to one less than the number of children; a single bad
    // one leaves the list in its own order. With 2, 0 and 1 for A, B and C, the order is B, C, A.
    // 01 repeats 1 and is bad, and so is "zero", which would give CBA if it counted as 0. An entry
    // whose tag starts with a dot is left out and not counted, so A and C alone fill the positions
    // 1 and 0.
    const struct {
        const char *text;
        Texts tags; // of A, B and C
        const char *order;
        TessaryContainerJobType type = TESSARY_CJTYPE_MERGE_DOC;
    } cases[] = {{"batch", {"0002", "0000", "0001"}, "BCA", TESSARY_CJTYPE_BATCH_LIST},
                 {"", {"2", "0", "1"}, "ABC", TESSARY_CJTYPE_ORIGINAL},
                 {"Merge", {"2", "0", "1"}, "ABC", TESSARY_CJTYPE_ORIGINAL},
                 {"merge", {"0x1", "+0 and more", " 2"}, "BAC"},
                 {"merge", {"3", "2", "1"}, "ABC"},
                 {"merge", {"1", "0", "01"}, "ABC"},
                 {"merge", {"2", "1", "zero"}, "ABC"},
                 {"merge", {"2", "1", ""}, "ABC"},
                 {"merge", {"2", "0", "-1"}, "ABC"},
                 {"merge", {"2", "1", "100000000"}, "ABC"},
                 {"merge", {"1", ".note", "0"}, "CA"}};
    for (const auto &one : cases) {
        SCOPED_TRACE(testing::PrintToString(one.tags));
        // The entry without a value is no child and takes up no position.
        const Attributes list{{one.tags[0], "A"}, {"no value"}, {one.tags[1], "B"}, {one.tags[2], "C"}};
        id = server.jobs.add({{"containerJob", one.text, list}});
        char **ids = nullptr;
        char **tags = nullptr;
        int32 count = 0;
        TessaryContainerJobType type{};
        ASSERT_EQ(JOBM_getContainerContents2(session, id.c_str(), &ids, &tags, &count, &type, nullptr), TESSARY_RESULT_OK);
        std::string order;
        for (int32 i = 0; i < count; ++i) {
            order += ids[i];
            EXPECT_EQ(list.value(tags[i]), ids[i]);
        }
        EXPECT_EQ(order, one.order);
        EXPECT_EQ(type, one.type);
        freeStringList(ids, count);
        freeStringList(tags, count);
    }
}

TEST_F(Containers, ContentsAreWrittenOnlyAfterTheJobWasRead)
{
    // Real pointers instead of null, so that a call that clears them before it fails would be
    // noticed.
    TextArray old{"untouched"};
    char **ids = old;
    char **tags = old;
    int32 count = 9;
    auto type = TESSARY_CJTYPE_BATCH_LIST;
    EXPECT_EQ(JOBM_getContainerContents2(session, "A", &ids, &tags, nullptr, &type, nullptr), TESSARY_RESULT_BAD_PARAM);
    EXPECT_EQ(JOBM_getContainerContents2(session, "gone", &ids, &tags, &count, &type, nullptr), TESSARY_RESULT_JOB_NOT_FOUND);
    EXPECT_TRUE(ids && tags && count == 9 && type == TESSARY_CJTYPE_BATCH_LIST);

    server.jobs.set("A", "containerJob", "merge"); // without a list
    EXPECT_EQ(JOBM_getContainerContents2(session, "A", &ids, &tags, &count, &type, nullptr), TESSARY_RESULT_ITEM_NOT_FOUND);
    // Once the job is read, the outputs are reset even though the call fails: the type is original
    // although the text says "merge".
    EXPECT_TRUE(!ids && !tags && count == 0 && type == TESSARY_CJTYPE_ORIGINAL);
}

TEST_F(Containers, AreMadeWholeDespiteACancel)
{
    server.bend("DL_openSession", {.hold = true});
    TextArray children{"A", "B"};
    const TessaryResult result = create([&](char **made) {
        Ticket ticket;
        JOBM_createBatchListContainerJob(session, children, 2, "Book", "ann", made, ticket);
        // The cancel must come while the server holds the request, so that the creation is under
        // way but can't be over; only then is the request let go.
        EXPECT_TRUE(server.wait_for("DL_openSession"));
        NB_cancel(ticket);
        server.release("DL_openSession");
        return ticket.result();
    });
    EXPECT_EQ(result, TESSARY_RESULT_CANCELED);
    // marked looks for id, so this also shows that the new ID was handed out in spite of the
    // cancel.
    EXPECT_THAT(marked(), ElementsAre("A", "B"));
}

TEST_F(Containers, AScopesKeysComeWithOneDefaultEach)
{
    server.settings.add_text(0, "fold", "half", {"containeronly"});
    const auto read = [this](const char *scope) {
        char **keys = nullptr;
        char **defaults = nullptr;
        int32 count = 9;
        EXPECT_EQ(get_interesting_keys2(handle, &keys, &defaults, &count, scope), TESSARY_RESULT_OK);
        return std::pair(taken(keys, count), taken(defaults, count));
    };
    EXPECT_EQ(read("containeronly"), std::pair(Texts{"staple", "fold"}, Texts{"none", "half"}));
    EXPECT_EQ(read("no such scope"), std::pair(Texts(), Texts()));
    // One default for two keys: the missing one comes as a null pointer, so both lists keep the
    // same length.
    server.bend("ATTR_getMultipleDefaults",
                {.answer = Answer::with({Value::of(0), Value::of(1), printserver::column(Texts{"left"})})});
    EXPECT_EQ(read("containeronly").second, (Texts{"left", "NULL"}));
}

} // namespace
