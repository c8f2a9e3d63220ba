// The record behind a connected handle, and the link by which the core finds it.
#include "api/connection/connection_record.h"

#include <gtest/gtest.h>

#include <string>

using zorp10::create_or_set_new_tshx;

class ConnectionRecord : public testing::Test {
protected:
    ~ConnectionRecord() override { tessary_core_free(handle_.hostname); }

    struct Free {
        void operator()(tshx *record) const { zorp10::release_tshx(record); }
    };
    using Record = std::unique_ptr<tshx, Free>;

    TessaryServerHandle handle_{};
};

TEST_F(ConnectionRecord, StartsWithItsDefaults)
{
    trpc_tessary_global_set_dumpfile("stderr");
    const Record record(create_or_set_new_tshx(&handle_, "printer", "plq4", nullptr, 8021));
    trpc_tessary_global_set_dumpfile(nullptr);
    EXPECT_STREQ(handle_.hostname, "printer");
    EXPECT_STREQ(record->protocol, "plq4");
    EXPECT_STREQ(record->dump_file, "stderr");
    EXPECT_EQ(record->fubar, 2222);
    EXPECT_EQ(record->idle_timeout_secs, 8);
    EXPECT_EQ(record->port, 8021);
    EXPECT_EQ(record->copy_nb_inputs, 0);
}

// Wherever the host text ends, the core finds the link behind it.
TEST_F(ConnectionRecord, IsFoundBehindHostTextsOfAnyLength)
{
    const Record record(create_or_set_new_tshx(nullptr, nullptr, nullptr, nullptr, 0));
    for (std::size_t length = 0; length < 40; ++length) {
        TessaryServerHandle handle{};
        const std::string host(length, 'h');
        EXPECT_EQ(create_or_set_new_tshx(&handle, host.c_str(), "trpc", record.get(), 0), record.get());
        EXPECT_EQ(handle.hostname, host);
        EXPECT_EQ(tessary_get_tshx(&handle), record.get()) << length;
        zorp10::unlink_tshx(&handle);
        EXPECT_EQ(tessary_get_tshx(&handle), nullptr) << length;
        tessary_core_free(handle.hostname);
    }
}

TEST_F(ConnectionRecord, StaysLinkedUntilAnotherComes)
{
    std::string trace;
    tessary_trpc_trace_set_hook([](char *line, void *to) { *static_cast<std::string *>(to) += line; }, &trace);

    const Record first(create_or_set_new_tshx(&handle_, "printer", "trpc", nullptr, 1));
    const char *const host = handle_.hostname;
    EXPECT_EQ(create_or_set_new_tshx(&handle_, "other", "plq4", first.get(), 2), first.get());
    EXPECT_EQ(handle_.hostname, host);
    EXPECT_EQ(first->port, 1);
    EXPECT_EQ(trace, "");

    const Record second(create_or_set_new_tshx(nullptr, "printer", "trpc", nullptr, 2));
    EXPECT_EQ(create_or_set_new_tshx(&handle_, handle_.hostname, "trpc", second.get(), 3), second.get());
    EXPECT_EQ(tessary_get_tshx(&handle_), second.get());
    EXPECT_STREQ(handle_.hostname, "printer");
    EXPECT_NE(trace.find("WARNING! old_tshx ("), trace.npos);

    tessary_trpc_trace_set_hook(nullptr, nullptr);
}
