// An open session on the files of a print server, and what tests of transfers have in common.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "connected.h"
#include "files.h"
#include "layers.h"
#include "local_files.h"
#include "ticket.h"

class FileSession : public testing::Test {
protected:
    FileSession()
    {
        EXPECT_EQ(FT_openSession(connection, &session, nullptr), TESSARY_RESULT_OK);
        server.forget();
    }

    // Starts a call on the ticket and lets it go on once the ticket is watched.
    template <class Call>
    void start(const std::string &first_request, WatchedTicket &ticket, Call call)
    {
        server.bend(first_request, {.hold = true});
        ASSERT_EQ(call(ticket), TESSARY_RESULT_OK);
        ASSERT_TRUE(server.wait_for(first_request));
        ticket.watch();
    }
    std::filesystem::path on_server(const std::string &path) const { return files.place(path); }

    // Every request as "name length@offset", or its name alone when it moves nothing.
    std::vector<std::string> requests() const
    {
        static const std::vector<std::string> moving{"FT_write",        "FT_write64", "FT_pushBuffer",
                                                     "FT_pushBuffer64", "FT_read",    "FT_read64"};
        std::vector<std::string> all;
        for (const printserver::Received &call : server.log()) {
            std::string &request = all.emplace_back(call.name);
            if (std::ranges::count(moving, call.name))
                request += " " + std::to_string(call.arguments.at(0).number) + "@" + std::to_string(call.arguments.at(1).number);
        }
        return all;
    }

    printserver::ScratchFolder local_folder;
    printserver::PrintServer server;
    printserver::Files files{server};
    Connected connection{server};
    TessaryServerHandle *const handle = connection;
    TessarySessionHandle session{};
    std::string local = local_folder / "local file";
    std::string remote = "/remote file";
};
