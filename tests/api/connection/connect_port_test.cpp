// The environment sets the port of every connection of a process, so this needs a process of its own.
#include <cstdlib>

#include <gtest/gtest.h>

#include "connecting.h"
#include "traces.h"

using namespace printserver;

TEST(Environment, SetsThePortOfEveryConnection)
{
    PrintServer server({.tls_port = -1});
    // TRPCPORT must win over TRPC_PORT, whose port 1 isn't the server's. Both are set before the
    // first connection is made.
    setenv("TRPCPORT", std::to_string(server.port()).c_str(), 1);
    setenv("TRPC_PORT", "1", 1);
    char host[] = "127.0.0.1", name[] = "press", key[] = "key";

    TessaryServerHandle own{};
    ASSERT_EQ(INIT_connectToServer(host, nullptr, nullptr, &own, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(own.timeout_seconds, -1);
    EXPECT_EQ(INIT_disconnectFromServer(&own, nullptr), TESSARY_RESULT_OK);
    // Clears the log, so that the count below covers the connection with a key alone.
    server.forget();
    ASSERT_EQ(INIT_connectWithKey(host, nullptr, nullptr, name, key, &own, nullptr), TESSARY_RESULT_OK);
    EXPECT_EQ(server.log("trpc_set_application_key").size(), 1u);
    EXPECT_EQ(INIT_disconnectFromServer(&own, nullptr), TESSARY_RESULT_OK);

    Traces traces;
    TessaryServerHandle *handle = nullptr;
    // The variable beats even a port that the caller names: 9 is given, the server's port is used,
    // and the trace tells both.
    ASSERT_EQ(Connect{.port = 9}(&handle), TESSARY_RESULT_OK);
    EXPECT_NE(traces.text().find("env var override: using trpc port " + std::to_string(server.port()) + " (instead of 9)\n"),
              std::string::npos);
    INIT_disconnect(handle, nullptr);
}
