// A server with jobs, and a job session on it.
#pragma once

#include <zorp10/init.h>
#include <zorp10/jobm.h>

#include "server_test.h"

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
