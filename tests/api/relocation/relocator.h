// A second print server, and a job session from which jobs go to it.
#pragma once

#include <unistd.h>

#include "own_address.h"
#include "stored_jobs.h"

using printserver::to_values;
using printserver::WholeServer;
using testing::FieldsAre;

inline constexpr char working_directory[] = "JOBM_relocateJobs";

// It lies in the current one.
inline const printserver::ScratchFolder current;
inline const int changed = chdir(current.path().c_str());

enum class Road { server, client };
enum Wanted { neither = 0, ids = 1, results = 2, both = 3 };

struct Relocated {
    TessaryResult result;
    Texts copies; // described
    std::vector<TessaryResult> results;
};

struct Relocator {
    Relocator(Stage &stage, Road road) : source(stage.server), jobs(stage.handle, JOBM_openSession, JOBM_closeSession)
    {
        there.set_features({{"VUSK_CODEBASE", "yes", ""}});
        source.relocation.introduce(there.relocation);
        if (road == Road::client) source.bend("JOBM_relocateJobs", {.not_offered = true});
    }

    // What happens meanwhile gets the call's ticket.
    Relocated relocate(const Texts &listed, Wanted wanted, const std::function<void(Ticket &)> &meanwhile = {})
    {
        return relocate_by(listed, wanted, [&](const auto &start) {
            Ticket ticket;
            EXPECT_EQ(start(ticket), TESSARY_RESULT_OK);
            if (meanwhile) meanwhile(ticket);
            return ticket.result();
        });
    }

    // run() is given what starts the call on a ticket, and gives the call's result.
    template <class Run>
    Relocated relocate_by(const Texts &listed, Wanted wanted, Run run)
    {
        TextArray list(listed);
        char **new_ids = nullptr;
        TessaryResult *each = nullptr;
        int32 count = list.count();
        const auto start = [&](TessaryNBTicket *ticket) {
            return JOBM_relocateJobs(jobs, list, wanted & ids ? &new_ids : nullptr, wanted & results ? &each : nullptr, &count,
                                     name.c_str(), "guest", "", ticket);
        };
        Relocated relocated{run(start), {}, {}};
        EXPECT_EQ(count, list.count());
        for (const std::string &id : taken(new_ids, new_ids ? count : 0))
            relocated.copies.push_back(id == "NULL" ? id : describe(there, id));
        relocated.results = taken(each, each ? count : 0);
        return relocated;
    }

    WholeServer &source;
    const std::unique_ptr<WholeServer> destination = server_at<WholeServer>(8021, -1); // the usual port
    WholeServer &there = *destination;
    std::string name = there.address(); // by which the client calls it
    OpenSession jobs;
};
