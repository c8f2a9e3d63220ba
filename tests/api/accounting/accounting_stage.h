// An accounting session on a whole server, the entries that it reads, and replies to put in place of the log's.
#pragma once

#include <zorp10/acct.h>

#include "server_test.h"

using Log = std::vector<Attributes>;

// The places for an array of entries, which is released with them.
struct EntriesRead {
    TessaryAttributes **array = nullptr;
    int32 count = 0;

    ~EntriesRead() { take(); }
    // Leaves the places ready for the next read.
    Log take()
    {
        Log entries;
        for (int32 i = 0; array && i < count; ++i) {
            entries.push_back(attributes_of(array[i]).value());
            freeTessaryAttributes(array[i]);
        }
        tessary_free(std::exchange(array, nullptr));
        count = 0;
        return entries;
    }
};

// A read's reply as no sound server would make it.
inline Answer reply_of(TessaryResult result, int32 count, std::vector<Value> entries)
{
    return Answer::with(printserver::to_values(result, count, Value::array(std::move(entries))));
}

struct AccountingSession : OpenSession {
    explicit AccountingSession(TessaryServerHandle *handle) : OpenSession(handle, ACCT_openSession, ACCT_closeSession) {}
};

class AccountingTest : public ServerTest {
protected:
    using ServerTest::ServerTest;

    printserver::JobLog &log = server.job_log;
    AccountingSession session{handle};
    EntriesRead read;
};
