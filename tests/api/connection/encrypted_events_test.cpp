// What somebody who listens on the wire learns of a connection's events.
#include <list>
#include <semaphore>

#include <gtest/gtest.h>
#include <netinet/in.h>

#include "connecting.h"
#include "layers.h"
#include "sockets.h"

using namespace printserver;
using namespace std::chrono_literals;

namespace {

// Stands between clients and a server, and remembers all that passes.
class Tap {
public:
    explicit Tap(int server_port)
    {
        listener_.start([this, server_port](Socket client) { links_.emplace_back(*this, std::move(client), server_port); });
    }

    int port() const { return listener_.port(); }
    bool heard(std::string_view text)
    {
        const std::lock_guard lock(mutex_);
        return up_.find(text) != up_.npos || down_.find(text) != down_.npos;
    }

private:
    struct Link {
        Link(Tap &tap, Socket accepted, int port)
            : client(std::move(accepted), nullptr), server(dial(port), nullptr), up([&] { tap.relay(client, server, tap.up_); }),
              down([&] { tap.relay(server, client, tap.down_); })
        {
        }
        ~Link() { client.cut(); }
        Stream client, server;
        std::jthread up, down;
    };

    static Socket dial(int port)
    {
        Socket socket(::socket(AF_INET, SOCK_STREAM, 0));
        const sockaddr_in to{AF_INET, htons(static_cast<std::uint16_t>(port)), {htonl(INADDR_LOOPBACK)}, {}};
        EXPECT_EQ(connect(socket.number(), reinterpret_cast<const sockaddr *>(&to), sizeof to), 0);
        return socket;
    }

    void relay(Stream &from, Stream &to, std::string &record)
    {
        char bytes[64 << 10];
        while (const std::size_t size = from.receive(bytes)) {
            {
                const std::lock_guard lock(mutex_);
                record.append(bytes, size);
            }
            if (!to.send({bytes, size})) break;
        }
        to.cut();
    }

    std::mutex mutex_;
    std::string up_, down_;
    std::list<Link> links_;
    Listener listener_{0};
};

class TappedEvents : public testing::Test {
protected:
    static constexpr int32 news = 4711;

    ~TappedEvents() override
    {
        INIT_disconnect(handle, nullptr);
        NB_destroy(&connecting);
    }

    void connect_and_listen()
    {
        ASSERT_EQ(settings(&handle, settings.auto_reconnect ? &connecting : nullptr), TESSARY_RESULT_OK);
        ASSERT_TRUE(!settings.auto_reconnect || connects());
        ASSERT_EQ(con_add_callback(handle->uid, take, this), 0);
        ASSERT_EQ(con_set_interest(handle, handle->uid, news, 1, 0, handle->encrypted), 0);
    }
    bool connects() { return nb_wait_for_progress(&connecting, 1, 0, 0) == 0; }

    // The next event's data, read up to the NUL that has to stand behind them.
    std::string next()
    {
        if (!came_.try_acquire_for(20s)) return "nothing came";
        const std::lock_guard lock(mutex_);
        std::string text = std::move(texts_.front());
        texts_.pop_front();
        return text;
    }
    bool is_overheard(const std::string &text)
    {
        EXPECT_TRUE(server.push(news, 0, 0, 0, &text));
        EXPECT_EQ(next(), text);
        return tap.heard(text);
    }

    PrintServer server;
    Tap tap{server.port()};
    Connect settings{.port = tap.port(), .timeout = 20, .tries = 0};
    TessaryServerHandle *handle = nullptr;
    TessaryNBTicket connecting{-1, nullptr};
    std::mutex callback_gate; // whoever holds it keeps the events waiting

private:
    static void take(zorpcore_event *event, void *state)
    {
        auto &self = *static_cast<TappedEvents *>(state);
        const std::scoped_lock lock(self.callback_gate, self.mutex_);
        self.texts_.emplace_back(static_cast<const char *>(event->data));
        self.came_.release();
    }
    std::mutex mutex_;
    std::list<std::string> texts_;
    std::counting_semaphore<> came_{0};
};

TEST_F(TappedEvents, AreSealedWhileTheConnectionIsEncrypted)
{
    connect_and_listen();
    EXPECT_TRUE(is_overheard("the weather"));

    server.bend("trpc_seal_events", {.not_offered = true, .times = 1});
    EXPECT_EQ(INIT_encrypt(handle, nullptr), TESSARY_RESULT_FUNCTION_NOT_AVAILABLE);
    EXPECT_EQ(handle->encrypted, 0);

    ASSERT_EQ(INIT_encrypt(handle, nullptr), TESSARY_RESULT_OK);
    EXPECT_FALSE(is_overheard("the payroll"));

    std::string text = "the takeover";
    zorpcore_report report{};
    report.code = news;
    report.data = text.data();
    report.data_length = static_cast<int32>(text.size());
    ASSERT_EQ(trpc_blocking_CON_report_event(handle, tessary_lookup_con_handle(handle), &report, 0), 0);
    EXPECT_EQ(next(), text);
    EXPECT_FALSE(tap.heard(text));

    ASSERT_EQ(INIT_unencrypt(handle, nullptr), TESSARY_RESULT_OK);
    EXPECT_TRUE(is_overheard("the menu"));
}

TEST_F(TappedEvents, AreSealedAlsoWhenTheyWaitedAtTheServer)
{
    connect_and_listen();
    const std::string filler(zorpcore::protocol::event_window, 'x'), secret = "the payroll";
    {
        const std::lock_guard shut(callback_gate);
        for (const std::string *text : {&filler, &secret, &filler, &filler, &secret}) server.push(news, 0, 0, 0, text);
        ASSERT_EQ(INIT_encrypt(handle, nullptr), TESSARY_RESULT_OK);
    }
    for (const std::string *text : {&filler, &secret, &filler, &filler, &secret}) EXPECT_TRUE(next() == *text);
    EXPECT_FALSE(tap.heard(secret));
}

TEST_F(TappedEvents, AreSealedFromTheStartOfTheNextConnection)
{
    settings.auto_reconnect = 1;
    connect_and_listen();
    ASSERT_EQ(INIT_encrypt(handle, nullptr), TESSARY_RESULT_OK);

    // The first event of a connection is pushed the moment its interest is known.
    server.forget();
    server.bend("trpc_seal_events", {.not_offered = true, .times = 1});
    server.cut_connections();
    ASSERT_TRUE(server.wait_for_interest(news));
    EXPECT_FALSE(is_overheard("the payroll"));
    EXPECT_EQ(server.log("trpc_seal_events").size(), 2u);
    EXPECT_EQ(server.log("trpc_set_interest").size(), 1u); // the connection that refused was told of none

    ASSERT_TRUE(connects());
    EXPECT_FALSE(is_overheard("the takeover"));
}

// Records that the application keeps hold copies of the handle, and there is one connection behind them all.
TEST_F(TappedEvents, AreSealedTogetherWithTheCallsOfEveryCopy)
{
    connect_and_listen();
    TessaryServerHandle *copy = nullptr;
    ASSERT_EQ(tessary_duplicateTessaryServerHandle(&copy, handle), TESSARY_RESULT_OK);
    const auto is_overheard_on = [this](TessaryServerHandle *asking, const char *key) {
        char *value = nullptr;
        FEAT_getFeatureValue(asking, key, &value, nullptr);
        tessary_free(value);
        return tap.heard(key);
    };

    EXPECT_EQ(INIT_encrypt(handle, nullptr), TESSARY_RESULT_OK);
    EXPECT_FALSE(is_overheard_on(copy, "the payroll"));
    EXPECT_EQ(INIT_unencrypt(copy, nullptr), TESSARY_RESULT_OK);
    EXPECT_TRUE(is_overheard("the menu"));
    EXPECT_EQ(handle->encrypted, 0); // it doesn't claim what has ended
    tessary_freeTessaryServerHandle(copy);
}

TEST_F(TappedEvents, AreSealedWithAVersionThatBeginsEncrypted)
{
    settings.version = 11;
    connect_and_listen();
    EXPECT_FALSE(is_overheard("the payroll"));
}

TEST_F(TappedEvents, EndAnEncryptedConnectionWhenTheyComeInClear)
{
    connect_and_listen();
    server.bend("trpc_seal_events", {.answer = Answer::only(0)}); // says yes and does nothing
    ASSERT_EQ(INIT_encrypt(handle, nullptr), TESSARY_RESULT_OK);
    const std::string forged = "print it twice";
    ASSERT_TRUE(server.push(news, 0, 0, 0, &forged));
    EXPECT_EQ(INIT_serverIsReady(handle, nullptr), TESSARY_RESULT_CONNECTION_FAILED);
}

} // namespace
