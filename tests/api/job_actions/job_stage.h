// A server with jobs, and a job session on it.
#pragma once

#include <zorp10/init.h>
#include <zorp10/jobm.h>

#include "feature_list.h"
#include "server_test.h"

using printserver::Answer;
using printserver::Bend;
using printserver::Value;
using testing::ElementsAre;
using testing::IsEmpty;
using Texts = std::vector<std::string>;

inline Bend answering(std::int32_t result) { return {.answer = Answer::result(result)}; }

// Releases the list.
inline Texts texts_of(char **list, int32 count)
{
    const Texts texts(list, list + (list ? count : 0));
    freeStringList(list, count);
    return texts;
}

inline std::string text_of(char *text)
{
    const std::string kept = text ? text : "NULL";
    tessary_free(text);
    return kept;
}

// IDs as the operations take them.
class JobList {
public:
    JobList(Texts ids) : ids_(std::move(ids))
    {
        for (std::string &id : ids_) list_.push_back(id.data());
    }
    operator char **() { return list_.data(); }

private:
    Texts ids_;
    std::vector<char *> list_;
};

// The library learns what a RIP does when it connects, so the connection of the stage itself is too early for that.
struct JobStage : Stage {
    struct Options {
        bool rip_makes_job = true;
        ConnectionOptions connection{};
    };
    JobStage() : JobStage(Options{}) {}
    explicit JobStage(const Options &options) : client(told(options.rip_makes_job), options.connection) { server.forget(); }

    std::string add(Attributes attributes = {})
    {
        if (!attributes.find("status")) attributes["status"].value = "done spooling";
        return server.jobs.add(std::move(attributes));
    }
    std::string status(const std::string &id) { return server.jobs.value(id, "status").value_or("none"); }

    Connection client;
    OpenSession session{client, JOBM_openSession, JOBM_closeSession};

private:
    printserver::PrintServer &told(bool rip_makes_job)
    {
        server.set_features({{"rip and hold generates new job", rip_makes_job ? "yes" : "no", ""}});
        return server;
    }
};
