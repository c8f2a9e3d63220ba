// What happens on a connection: the greeting, and each call's way to its answer, bent or straight.
#include "printserver_impl.h"

#include <algorithm>
#include <cstring>

#include "catalogue.h"
#include "zorpcore.h"

namespace printserver {

using protocol::Kind;

namespace {

// A call on its way to an answer.
struct Call {
    PrintServer &server;
    ClientPointer client;
    std::uint32_t number;
    Received received;
    std::shared_ptr<const Lesson> lesson; // NULL: not taught
    std::shared_ptr<const Bent> bent;     // NULL: as it is

    const Bend &bend() const
    {
        static const Bend straight;
        return bent ? bent->bend : straight;
    }
    bool waits() const { return bend().hold || bend().delay.count() > 0; }
    bool answered() const { return !received.one_way && !bend().silent; }
};

std::optional<Received> read(const protocol::Call &call, const Client &client)
{
    Received received{.name = std::string(call.name),
                      .fingerprint = std::string(call.fingerprint),
                      .version = call.version,
                      .major = call.major,
                      .minor = call.minor,
                      .one_way = call.one_way,
                      .sealed = false,
                      .arguments = {},
                      .connection = client.number};
    if (!call.fingerprint.empty()) {
        auto arguments = zorpcore::read_body(call.request, client.cipher.in.get(), &received.sealed);
        if (!arguments) return std::nullopt;
        received.arguments = std::move(*arguments);
    } else if (!call.request.empty()) {
        const auto text = client.cipher.in->open(call.request);
        if (!text) return std::nullopt;
        received.arguments.push_back(Value::of(std::string_view(text->data(), ::strnlen(text->data(), text->size()))));
        received.sealed = true;
    }
    return received;
}

// Every output has its place in a reply, also one that isn't delivered.
void add_absent_outputs(std::vector<Value> &values, std::string_view call)
{
    const CatalogueEntry *const entry = catalogue_entry(call);
    if (!entry) return;
    const auto tokens = static_cast<std::size_t>(std::ranges::count(std::string_view(entry->reply), '%'));
    if (values.size() < tokens) values.resize(tokens);
}

Bytes write_reply(const Call &call, Answer answer)
{
    Bytes reply;
    if (answer.complete) add_absent_outputs(answer.values, call.received.name);
    if (answer.has_reply) reply = zorpcore::write_body(answer.values, call.client->cipher.out.get(), call.received.sealed);
    if (call.bend().raw_reply) reply = *call.bend().raw_reply;
    reply.resize(reply.size() - std::min(reply.size(), call.bend().truncate));
    return reply;
}

Answer work(const Call &call)
{
    if (call.bend().answer) return *call.bend().answer;
    if (!call.lesson || call.bend().not_offered) return Answer::only(ZORPCORE_UNKNOWN_CALL);
    try {
        return call.lesson->handler(call.received);
    } catch (const std::exception &) {
        return Answer::only(ZORPCORE_MALFORMED);
    }
}

void carry_out(const Call &call)
{
    Answer answer = work(call);
    if (call.bend().after_work) answer = *call.bend().after_work;
    if (call.bend().wordless && !answer.values.empty() && answer.values[0].number == TESSARY_RESULT_OK) answer = Answer::only(0);
    const std::int32_t code = answer.code;
    if (call.bend().restarts) return call.server.restart();
    if (call.bend().cut == Bend::Cut::before_reply) return call.client->cut();
    if (call.answered()) call.client->reply(call.number, code, write_reply(call, std::move(answer)));
    if (call.bend().cut == Bend::Cut::none) return;
    call.client->flush();
    call.client->cut();
}

} // namespace

void PrintServer::Impl::accept(Socket socket, SSL_CTX *tls)
{
    const std::lock_guard lock(mutex);
    if (ending) return;
    const auto client = std::make_shared<Client>(++last_client, std::move(socket), tls);
    clients.emplace(client->number, client);
    workers.run([this, client] { serve(client); });
}

void PrintServer::Impl::serve(const ClientPointer &client)
{
    if (client->open() && greet(client)) {
        auto frame = client->next();
        while (frame && take(client, *frame)) frame = client->next();
    }
    client->flush();
    client->cut();
    const std::lock_guard lock(mutex);
    clients.erase(client->number);
    changed.notify_all();
}

bool PrintServer::Impl::greet(const ClientPointer &client)
{
    const auto frame = client->next();
    const auto hello = frame && frame->kind == Kind::hello ? protocol::Hello::read(frame->payload) : std::nullopt;
    if (!hello) return false;

    const auto bent = find_bent("hello");
    if (bent) {
        wait_as_bent(*bent, *client);
        while (bent->bend.silent && client->next()) continue;
        if (bent->bend.silent || bent->bend.cut == Bend::Cut::before_reply) return false;
    }

    protocol::Welcome welcome{.code = 0, .version = hello->version, .con_handle = client->number, .key = {}};
    if (hello->version <= 0) welcome.version = std::min(hello->newest, options.newest_version);
    if (hello->version > options.newest_version) welcome.code = ZORPCORE_VERSION_NOT_AGREED;
    if (bent && bent->bend.answer) welcome.code = bent->bend.answer->code;
    const zorpcore::KeyExchange exchange;
    const auto cipher = exchange.agree(hello->key, zorpcore::KeyExchange::Side::server);
    if (!cipher) return false;
    client->cipher = *cipher;
    welcome.key = exchange.public_key();
    client->welcome(welcome);
    if (welcome.code < 0 || (bent && bent->bend.cut == Bend::Cut::after_reply)) return false;

    bring_up_event_channel(client);
    return true;
}

void PrintServer::Impl::bring_up_event_channel(const ClientPointer &client)
{
    const auto bring_up = [this, client] {
        const std::lock_guard lock(mutex);
        client->bring_up_event_channel(asleep);
    };
    const auto bent = find_bent("status");
    if (!bent) return bring_up();
    if (bent->bend.silent) return;
    workers.run([this, client, bent, bring_up] {
        wait_as_bent(*bent, *client);
        bring_up();
        client->flush();
    });
}

bool PrintServer::Impl::take(const ClientPointer &client, const Client::Frame &frame)
{
    switch (frame.kind) {
    case Kind::call: return take_call(client, frame);
    case Kind::report: return take_report(*client, frame.payload);
    case Kind::window:
        if (frame.payload.size() != sizeof(std::uint32_t)) return false;
        client->events_taken(zorpcore::load<std::uint32_t>(frame.payload.data()));
        return true;
    default: return false; // nothing that a client has to say
    }
}

bool PrintServer::Impl::take_call(const ClientPointer &client, const Client::Frame &frame)
{
    const auto request = protocol::Call::read(frame.payload);
    if (!request) return false;
    auto received = read(*request, *client);
    if (!received) {
        if (!request->one_way) client->reply(frame.call, ZORPCORE_MALFORMED, {});
        return true;
    }

    const auto bent = find_bent(*received);
    Call call{outside, client, frame.call, std::move(*received), nullptr, bent};
    {
        const std::lock_guard lock(mutex);
        if (const auto found = lessons.find(call.received.name); found != lessons.end()) call.lesson = found->second;
        if (options.log) log.push_back(call.received);
    }
    if (options.log) called.notify_all();

    if (!call.waits() && (!call.lesson || call.lesson->pace == Pace::quick)) {
        carry_out(call);
        return true;
    }
    if (call.answered()) client->begin_work(call.number, call.bend().percent);
    workers.run([this, call = std::move(call)] {
        if (call.bent) wait_as_bent(*call.bent, *call.client);
        if (call.client->over()) return;
        carry_out(call);
        call.client->flush();
    });
    return true;
}

bool PrintServer::Impl::take_report(const Client &client, View payload)
{
    const auto report = client.cipher.in->open(payload);
    if (!report) return false;
    zorpcore::Reader from(*report);
    const auto channel = from.number<std::int32_t>();
    const auto event = protocol::Event::read(from.rest());
    if (!event) return false;
    push(*event, std::max(channel, 0));
    return true;
}

std::shared_ptr<const Bent> PrintServer::Impl::find_bent(std::string_view name)
{
    const std::lock_guard lock(mutex);
    const auto found = bends.find(name);
    if (found == bends.end() || found->second->left == 0) return nullptr;
    if (found->second->passing > 0 && found->second->passing--) return nullptr;
    if (found->second->left > 0) --found->second->left;
    return found->second;
}

std::shared_ptr<const Bent> PrintServer::Impl::find_bent(const Received &call)
{
    if (const std::lock_guard lock(mutex); chooser)
        if (auto chosen = chooser(call)) return std::make_shared<Bent>(Bent{std::move(*chosen), 0, 0});
    return find_bent(call.name);
}

void PrintServer::Impl::wait_as_bent(const Bent &bent, const Client &client)
{
    std::unique_lock lock(mutex);
    const auto in_vain = [&] { return ending || client.over(); };
    changed.wait_for(lock, bent.bend.delay, in_vain);
    changed.wait(lock, [&] { return !bent.bend.hold || bent.released || in_vain(); });
}

void PrintServer::Impl::give_signs_of_life()
{
    std::unique_lock lock(mutex);
    while (!changed.wait_for(lock, options.sign_of_life, [this] { return ending; })) {
        lock.unlock();
        for (const ClientPointer &client : all_clients()) client->give_signs_of_life();
        lock.lock();
    }
}

} // namespace printserver
