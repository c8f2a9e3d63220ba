// Four jobs "A" to "D", a job session, and the container operations in a form that tests can read.
#pragma once

#include <zorp10/jobm.h>

#include "server_test.h"
#include "taken.h"

using printserver::Answer;
using printserver::Bend;
using printserver::Received;
using printserver::Value;
using testing::ElementsAre;
using testing::IsEmpty;

inline constexpr TessaryResult refused = TESSARY_RESULT_DISK_FULL;

// For so many calls, once so many have passed.
inline Bend answering(std::int32_t result, int times = -1, int after = 0)
{
    return {.answer = Answer::result(result), .after = after, .times = times};
}

// An array as the operations take it.
class Array {
public:
    Array(Texts texts) : texts_(std::move(texts))
    {
        for (std::string &text : texts_) array_.push_back(text.data());
    }
    Array(std::initializer_list<std::string> texts) : Array(Texts(texts)) {}
    operator char **() { return array_.data(); }
    int32 count() const { return static_cast<int32>(array_.size()); }

private:
    Texts texts_;
    std::vector<char *> array_;
};

struct Workbench {
    explicit Workbench(Stage &stage) : store(stage.server), session(stage.handle, JOBM_openSession, JOBM_closeSession)
    {
        store.containers.add_samples();
        for (const std::string job : {"A", "B", "C", "D"})
            store.files.write(store.printing.source(store.jobs.add({}, job)), "<" + job + ">");
        store.files.write("/jobfile", "a layout");
        store.forget();
    }

    // A container "X" that is simply there, its children tagged by their positions.
    void given(const std::string &type, const Texts &children, Attributes attributes = {})
    {
        Attributes list;
        for (const std::string &child : children) {
            list.entries.push_back({std::to_string(list.entries.size()), child});
            store.jobs.set(child, "inContainer", "X");
        }
        attributes.entries.push_back({"containerJob", type, list});
        id = store.jobs.add(attributes, "X");
    }

    // The children are their own tags.
    TessaryResult assemble(Array children, TessaryContainerJobType type = TESSARY_CJTYPE_ORIGINAL, const char *file = "/jobfile")
    {
        return create([&](char **made) {
            return JOBM_assembleContainerJob2(session, children, children, children.count(), "Book", "ann", file, type, made,
                                              nullptr);
        });
    }
    TessaryResult new_container(Array children)
    {
        return create([&](char **made) {
            return JOBM_newContainerJob(session, children, children.count(), "<JDF/>", "Book", "ann", made, nullptr);
        });
    }
    TessaryResult new_batch(Array children)
    {
        return create([&](char **made) {
            return JOBM_createBatchListContainerJob(session, children, children.count(), "Book", "ann", made, nullptr);
        });
    }
    TessaryResult create(const std::function<TessaryResult(char **)> &operation)
    {
        char *made = nullptr;
        const TessaryResult result = operation(&made);
        id = taken(made);
        return result;
    }
    TessaryResult update(Array children, const char *file = nullptr)
    {
        return JOBM_updateContainerJob(session, children, children, children.count(), file, id.c_str(), nullptr);
    }
    TessaryResult update_batch(Array children)
    {
        return JOBM_updateBatchListContainerJob(session, children, children.count(), id.c_str(), nullptr);
    }

    // "tag=ID" of each, or the failure.
    Texts contents()
    {
        char **ids = nullptr;
        char **tags = nullptr;
        int32 count = 0;
        const TessaryResult result = JOBM_getContainerContents(session, id.c_str(), &ids, &tags, &count, nullptr);
        Texts pairs = taken(tags, count);
        for (std::size_t i = 0; const std::string &child : taken(ids, count)) pairs[i++] += "=" + child;
        return result == TESSARY_RESULT_OK ? pairs : Texts{std::to_string(result)};
    }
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

class ContainerTest : public ServerTest, public Workbench {
protected:
    explicit ContainerTest(const ConnectionOptions &options = {}) : ServerTest(options), Workbench(static_cast<Stage &>(*this)) {}

    void TearDown() override
    {
        session.close();
        EXPECT_EQ(left_behind(), "");
    }
};
