// Four jobs "A" to "D", a job session, and the container operations in a form that tests can read.
#pragma once

#include <zorp10/jobm.h>

#include "stored_jobs.h"

// A code that tests make the server answer with; where a call returns it too, the refusal was
// handed on unchanged.
inline constexpr TessaryResult refused = TESSARY_RESULT_DISK_FULL;

struct Workbench {
    explicit Workbench(Stage &stage) : store(stage.server), session(stage.handle, JOBM_openSession, JOBM_closeSession)
    {
        store.containers.add_samples();
        // The data is the ID in angle brackets, so a text joined from several jobs tells which
        // they are and in what order, as "<B><A>" does.
        for (const std::string job : {"A", "B", "C", "D"}) store.printing.add_job({}, "<" + job + ">", job);
        store.files.write("/jobfile", "a layout");
        // Drops the calls made by the set-up, so that logs and counts hold only what a test
        // causes.
        store.forget();
    }

    // A container "X" that is simply there, its children tagged by their positions.
    void given(const std::string &type, const Texts &children, Attributes attributes = {})
    {
        attributes.entries.push_back(enlist(store, "X", children, type));
        // contents, update and the like work on id, so it must name this container although no
        // library call made it.
        id = store.jobs.add(attributes, "X");
    }

    // The children are their own tags.
    TessaryResult assemble(TextArray children, TessaryContainerJobType type = TESSARY_CJTYPE_ORIGINAL,
                           const char *file = "/jobfile")
    {
        // No ticket is passed, so the operation is over when the call returns and made can be read
        // at once.
        return create([&](char **made) {
            return JOBM_assembleContainerJob2(session, children, children, children.count(), "Book", "ann", file, type, made,
                                              nullptr);
        });
    }
    TessaryResult new_container(TextArray children)
    {
        return create([&](char **made) {
            return JOBM_newContainerJob(session, children, children.count(), "<JDF/>", "Book", "ann", made, nullptr);
        });
    }
    TessaryResult new_batch(TextArray children)
    {
        return create([&](char **made) {
            return JOBM_createBatchListContainerJob(session, children, children.count(), "Book", "ann", made, nullptr);
        });
    }
    // An operation that uses a ticket must wait for its result before it returns, since made is
    // read straight after. The ID is replaced on failure too, so later calls don't reach an
    // earlier container by mistake.
    TessaryResult create(const std::function<TessaryResult(char **)> &operation)
    {
        char *made = nullptr;
        const TessaryResult result = operation(&made);
        id = taken(made);
        return result;
    }
    TessaryResult update(TextArray children, const char *file = nullptr)
    {
        return JOBM_updateContainerJob(session, children, children, children.count(), file, id.c_str(), nullptr);
    }
    TessaryResult update_batch(TextArray children)
    {
        return JOBM_updateBatchListContainerJob(session, children, children.count(), id.c_str(), nullptr);
    }

    // All that the container operations may change, but for the time stamp.
    Texts state() const
    {
        Texts all;
        for (const std::string &job : store.jobs.ids()) {
            std::string &text = all.emplace_back(job + " " + store.printing.data(job) + " " + listed(job));
            // An absent key shows as "none", which keeps it apart from one that is set to an empty
            // text.
            for (const char *const key :
                 {"containerJob", "inContainer", "collate", "staple", "toner saving", "status", "cached preview image"})
                text += ", " + value(job, key);
        }
        return all;
    }
    // The children's IDs as the server has them, run together.
    std::string listed(const std::string &container) const
    {
        const Attributes all = store.jobs.attributes(container);
        const auto *const list = all.find("containerJob");
        if (!list || !list->nested) return "no list";
        std::string children;
        for (const auto &child : list->nested->entries) children += *child.value;
        return children;
    }

    // "tag=ID" of each, or the failure.
    Texts contents()
    {
        char **ids = nullptr;
        char **tags = nullptr;
        int32 count = 0;
        // Both lists share one count, so each ID finds its tag at the same place. On failure the
        // only text is the result's number, such as "-15".
        const TessaryResult result = JOBM_getContainerContents(session, id.c_str(), &ids, &tags, &count, nullptr);
        Texts pairs = taken(tags, count);
        for (std::size_t i = 0; const std::string &child : taken(ids, count)) pairs[i++] += "=" + child;
        return result == TESSARY_RESULT_OK ? pairs : Texts{std::to_string(result)};
    }
    // The other side of what listed shows: the marks on the children, in the server's order of
    // jobs and not the container's.
    Texts marked() const { return store.jobs.ids({{"inContainer", id}}); }
    std::string value(const std::string &job, const char *key) const { return store.jobs.value(job, key).value_or("none"); }
    std::string source() const { return store.printing.data(id); }

    // "job key" of each single write, in order.
    Texts writes() const
    {
        Texts all;
        for (const Received &call : store.log("JOBM_setJobAttribute"))
            all.push_back(call.arguments[2].text + " " + call.arguments[1].text);
        return all;
    }

    printserver::WholeServer &store;
    OpenSession session;
    std::string id; // of the container; "NULL" when none was handed out
};

// ServerTest comes first among the bases, so the server and the handle exist before Workbench
// opens its session on them.
class ContainerTest : public ServerTest, public Workbench {
protected:
    // Without the cast, *this would fit Workbench's own copy constructor as well as the one that
    // takes a Stage.
    explicit ContainerTest(const ConnectionOptions &options = {}) : ServerTest(options), Workbench(static_cast<Stage &>(*this)) {}

    void TearDown() override
    {
        // Closed here and not left to its destructor, which would run only after the check.
        session.close();
        EXPECT_EQ(left_behind(), "");
    }
};
