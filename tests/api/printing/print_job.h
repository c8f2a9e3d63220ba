// An open job, and what tests of print data have in common.
#pragma once

#include "layers.h"
#include "server_test.h"

constexpr std::size_t piece = 256 * 1024;

inline int32 length_of(std::string_view bytes) { return static_cast<int32>(bytes.size()); }

inline void report_version(printserver::PrintServer &server, std::int32_t major, std::int32_t minor)
{
    server.bend("DL_query_api_version", {.answer = Answer::version(major, minor)});
}

enum class Way { pushed, acknowledged };

// On "hold". The server's log begins after the open.
struct PrintJob {
    PrintJob(Stage &stage, Way way) : server(stage.server)
    {
        report_version(server, 1, way == Way::pushed ? 5 : 4);
        EXPECT_EQ(DL_openSession(stage.handle, "hold", "Menu", "ann", &session, nullptr), TESSARY_RESULT_OK);
        EXPECT_EQ(DL_getJobID(&session, id, nullptr), TESSARY_RESULT_OK);
        server.forget();
    }
    operator TessarySessionHandle *() { return &session; }

    bool exists() const { return server.jobs.has(id); }
    std::string data() const { return server.printing.data(id); }

    printserver::WholeServer &server;
    TessarySessionHandle session{};
    char id[64] = "";
};

// The family's requests, each with the size of its piece if it has one.
inline std::vector<std::string> requests_to(const printserver::PrintServer &server)
{
    std::vector<std::string> all;
    for (const Received &call : server.log()) {
        if (!call.name.starts_with("DL_")) continue;
        const bool has_piece = call.name == "DL_writeBuffer" || call.name == "DL_pushBuffer";
        all.push_back(call.name.substr(3) + (has_piece ? " " + std::to_string(call.arguments.at(0).number) : ""));
    }
    return all;
}
