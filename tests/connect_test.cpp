/*
 * Connects to a print server inside the test, first directly and then in the background, where the
 * connection has to come back after being cut.
 */
#include <gtest/gtest.h>
#include "layers.h"
#include "printserver.h"
using namespace printserver;
TEST(Connect, Smoke)
{
    PrintServer server;
    server.set_users({{"ann","secret"}});
    trpc_tessary_global_set_debug_bitmask(1);
    char host[]="127.0.0.1", user[]="ann", pw[]="secret", app[]="app", key[]="key", proto[]="trpc";
    TessaryServerHandle *handle=nullptr;
    ASSERT_EQ(INIT_connect(host,user,pw,app,key,proto,server.port(),-1,5,1,0,&handle,nullptr),0);
    EXPECT_EQ(INIT_disconnect(handle,nullptr),0);
    // The key's text stands in for the password, so the connection is refused and the handle stays
    // null.
    EXPECT_EQ(INIT_connect(host,user,key,app,key,proto,server.port(),-1,5,1,0,&handle,nullptr),-2);
    EXPECT_EQ(handle,nullptr);
    TessaryNBTicket t{};
    ASSERT_EQ(INIT_connect(host,user,pw,app,key,proto,server.port(),-1,5,1,1,&handle,&t),0);
    EXPECT_EQ(nb_wait_for_progress(&t,1,0,0),0);
    server.cut_connections();
    // Succeeds only through progress made after the cut, as the connection is restored.
    EXPECT_EQ(nb_wait_for_progress(&t,1,0,0),0);
    EXPECT_EQ(INIT_disconnect(handle,nullptr),0);
    EXPECT_EQ(handle,nullptr);
}
