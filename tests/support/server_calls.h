// The calls that a print server gets from an operation: answering one in its place, listing them, holding up the first.
#pragma once

#include <gtest/gtest.h>

#include "printserver.h"
#include "reply.h"
#include "ticket.h"

// The outputs as they are declared, counts included. With none given, all are absent.
template <class... Outputs>
printserver::Bend answering(int32 result, Outputs &&...outputs)
{
    using printserver::Answer;
    return {.answer =
                sizeof...(outputs) == 0 ? Answer::result(result) : Answer::with(printserver::record(outputs..., result).items)};
}

// The names of those that have arrived since the last time.
inline std::vector<std::string> new_calls(printserver::PrintServer &server, std::string_view but = "")
{
    std::vector<std::string> names;
    for (const printserver::Received &call : server.log())
        if (call.name != but) names.push_back(call.name);
    server.forget();
    return names;
}

// How many of a call's requests the client has waited for. A silent server is only told of the others.
inline auto awaited_calls(const printserver::PrintServer &server, const std::string &name)
{
    return std::ranges::count(server.log(name), false, &printserver::Received::one_way);
}

// Every percentage that an operation reports from its first request on. It has to succeed.
inline std::vector<float32> reported_progress(printserver::PrintServer &server, const char *first_request,
                                              const std::function<TessaryResult(TessaryNBTicket *)> &start)
{
    WatchedTicket ticket;
    server.bend(first_request, {.hold = true});
    EXPECT_EQ(start(ticket), TESSARY_RESULT_OK);
    ticket.watch();
    server.release(first_request);
    EXPECT_EQ(ticket.result(), TESSARY_RESULT_OK);
    ticket.end();
    return ticket.percents;
}
