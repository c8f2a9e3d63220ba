/*
 * Plays a print server for tests, which can be taught its answers and made to misbehave. A
 * listener hands over a socket, and a worker greets the client and then takes its frames one after
 * another. A call is decoded, joined by its name with the taught handler and with any bend of its
 * behaviour, and carried out on the spot or by another worker. One mutex guards what the
 * connections share, and two condition variables tell of logged calls and of changes that end a
 * wait. On destruction the connections are cut first, then the waiting workers are woken.
 */
#include "printserver.h"

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <cstring>
#include <map>

#include "catalogue.h"
#include "certificate.h"
#include "client.h"
#include "workers.h"
#include "zorpcore.h"

namespace printserver {

using protocol::Kind;

namespace {

// The codes by which service calls and the set-up answer.
constexpr std::int32_t all_services_ready = -7246;
constexpr std::int32_t thread_dedicated = -7248;
constexpr std::int32_t not_an_ostrel = -1;
// Below 0, so greet() still sends it in its welcome and then ends the connection.
constexpr std::int32_t version_not_agreed = -28;

// Shared and constant, so a call under way keeps the handler it began with when teach() puts in
// another.
struct Lesson {
    PrintServer::Handler handler;
    PrintServer::Pace pace;
};

// A bend with its state. Calls hold it by a shared pointer, so one that waits still sees released
// being set after the bend has been replaced or removed.
struct Bent {
    Bend bend;
    int passing; // calls before it begins
    int left;    // calls, below 0 for all
    bool released = false;
};

using ClientPointer = std::shared_ptr<Client>;

// A call on its way to an answer.
struct Call {
    // Keeps the client alive for a worker that finishes after the connection is gone from the map.
    ClientPointer client;
    std::uint32_t number;
    Received received;
    std::shared_ptr<const Lesson> lesson; // NULL: not taught
    std::shared_ptr<const Bent> bent;     // NULL: as it is

    // Gives a bend that changes nothing where there is none, so the code below needn't test for
    // null.
    const Bend &bend() const
    {
        static const Bend straight;
        return bent ? bent->bend : straight;
    }
    bool waits() const { return bend().hold || bend().delay.count() > 0; }
    bool answered() const { return !received.one_way && !bend().silent; }
};

// Reads both forms of a call. One with a fingerprint has a body of typed arguments, sealed or not.
// One without is a service call, whose request is a single sealed text. Nothing is returned if the
// body can't be read or opened.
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
        // The opened text needn't end in a zero, so the search for one stops at its size. What
        // follows a zero is dropped.
        received.arguments.push_back(Value::of(std::string_view(text->data(), ::strnlen(text->data(), text->size()))));
        received.sealed = true;
    }
    return received;
}

// Every output has its place in a reply, also one that isn't delivered.
void add_absent_outputs(std::vector<Value> &values, std::string_view call)
{
    const auto entry = std::ranges::find(catalogue, call, &CatalogueEntry::name);
    if (entry == catalogue.end()) return;
    // The reply's format has one % for an output. If it has three and the handler gave one value,
    // two empty ones are added. Values in excess are kept.
    const auto tokens = static_cast<std::size_t>(std::ranges::count(std::string_view(entry->reply), '%'));
    if (values.size() < tokens) values.resize(tokens);
}

// Truncation comes last, so it shortens a raw reply as well. A reply is sealed if its request was.
Bytes write_reply(const Call &call, Answer answer)
{
    Bytes reply;
    if (answer.complete) add_absent_outputs(answer.values, call.received.name);
    if (answer.has_reply) reply = zorpcore::write_body(answer.values, call.client->cipher.out.get(), call.received.sealed);
    if (call.bend().raw_reply) reply = *call.bend().raw_reply;
    // The size is unsigned, so the cut is limited to it: 4 off 10 bytes leaves 6, and 20 off 10
    // leaves none instead of wrapping round.
    reply.resize(reply.size() - std::min(reply.size(), call.bend().truncate));
    return reply;
}

// A bend's own answer comes first, so it works for calls that nobody taught. An exception, such as
// that of at() for a missing argument, becomes a malformed answer and doesn't end the worker.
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
    // The handler runs even if the connection is cut before the reply, so the server has done the
    // work that the client hears nothing of.
    Answer answer = work(call);
    // Taken before the answer is moved into the reply, since the order in which arguments are
    // evaluated isn't fixed.
    const std::int32_t code = answer.code;
    if (call.bend().cut == Bend::Cut::before_reply) return call.client->cut();
    if (call.answered()) call.client->reply(call.number, code, write_reply(call, std::move(answer)));
    if (call.bend().cut == Bend::Cut::none) return;
    // Without this the cut could lose the reply that should still arrive.
    call.client->flush();
    call.client->cut();
}

} // namespace

struct PrintServer::Impl {
    explicit Impl(const Options &given) : options(given), port(given.port)
    {
        // Without a port for TLS there is neither a certificate nor a second listener, and the
        // accessors answer -1 and an empty path.
        if (options.tls_port < 0) return;
        certificate.emplace();
        tls_port.emplace(options.tls_port);
    }

    void accept(Socket socket, SSL_CTX *tls);
    void serve(const ClientPointer &client);
    bool greet(const ClientPointer &client);
    void bring_up_event_channel(const ClientPointer &client);
    bool take(const ClientPointer &client, const Client::Frame &frame);
    bool take_call(const ClientPointer &client, const Client::Frame &frame);
    bool take_report(View payload);

    std::vector<ClientPointer> all_clients() const;
    bool push(const protocol::Event &event, int connection);
    void give_signs_of_life();

    // Counts as well as finds: asking uses up one of the calls that the bend lets pass or changes,
    // so ask once for a call.
    std::shared_ptr<const Bent> find_bent(std::string_view name);
    void let_through(std::string_view name); // with the lock held
    void wait_as_bent(const Bent &bent, const Client &client);

    Answer set_interest(const Received &call);
    Answer list_fingerprints() const;

    const Options options;
    std::optional<Certificate> certificate;
    Listener port;
    std::optional<Listener> tls_port;

    mutable std::mutex mutex; // for everything below but the workers
    mutable std::condition_variable called;
    std::condition_variable changed; // a bend was lifted, a connection is over, or the server ends
    std::map<std::string, std::shared_ptr<const Lesson>, std::less<>> lessons;
    std::map<std::string, std::shared_ptr<Bent>, std::less<>> bends;
    std::map<std::string, std::string, std::less<>> interfaces; // that the list of fingerprints gives wrong
    std::vector<Received> log;
    std::map<int, ClientPointer> clients;
    // Counted up before use, so the first client is 1 and 0 is left to mean all of them in push().
    int last_client = 0;
    bool asleep = false;
    bool ending = false;

    Workers workers; // they use all of the above, so they go first
};

void PrintServer::Impl::accept(Socket socket, SSL_CTX *tls)
{
    const std::lock_guard lock(mutex);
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
    // Also reached when a frame was refused, so replies to the calls before it are still sent.
    client->flush();
    client->cut();
    const std::lock_guard lock(mutex);
    clients.erase(client->number);
    // Wakes the calls that wait for this client in vain.
    changed.notify_all();
}

// The first frame has to be a hello. False ends the connection, in some cases without a word and
// in others after a welcome that carries the refusal.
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
    // A version of 0 or less leaves the choice to the server, which takes the newest that both
    // know: a client up to 9 and a server up to 5 get 5.
    if (hello->version <= 0) welcome.version = std::min(hello->newest, options.newest_version);
    if (hello->version > options.newest_version) welcome.code = version_not_agreed;
    if (bent && bent->bend.answer) welcome.code = bent->bend.answer->code;
    const zorpcore::KeyExchange exchange;
    const auto cipher = exchange.agree(hello->key, zorpcore::KeyExchange::Side::server);
    if (!cipher) return false;
    // Has to be in place before the calls are read, as their arguments may be sealed with it. The
    // client can agree on the same keys once the welcome brings the public key.
    client->cipher = *cipher;
    welcome.key = exchange.public_key();
    client->welcome(welcome);
    if (welcome.code < 0 || (bent && bent->bend.cut == Bend::Cut::after_reply)) return false;

    bring_up_event_channel(client);
    return true;
}

void PrintServer::Impl::bring_up_event_channel(const ClientPointer &client)
{
    // Holds the lock because sleep() changes the state under it too: a client learns of the state
    // either here or from there. All is captured by value, as a worker may run this after the
    // function has returned.
    const auto bring_up = [this, client] {
        const std::lock_guard lock(mutex);
        client->bring_up_event_channel(asleep);
    };
    const auto bent = find_bent("status");
    if (!bent) return bring_up();
    if (bent->bend.silent) return;
    // The wait is left to a worker, so calls are answered while the channel is still missing.
    workers.run([this, client, bent, bring_up] {
        wait_as_bent(*bent, *client);
        bring_up();
        client->flush();
    });
}

// False ends the connection, as for a frame of a kind that a client has no reason to send.
bool PrintServer::Impl::take(const ClientPointer &client, const Client::Frame &frame)
{
    switch (frame.kind) {
    case Kind::call: return take_call(client, frame);
    case Kind::report: return take_report(frame.payload);
    case Kind::window:
        if (frame.payload.size() != sizeof(std::uint32_t)) return false;
        client->events_taken(zorpcore::load<std::uint32_t>(frame.payload.data()));
        return true;
    default: return false; // nothing that a client has to say
    }
}

// A frame that isn't a call at all ends the connection. Arguments that can't be read are answered
// as malformed, and the connection goes on.
bool PrintServer::Impl::take_call(const ClientPointer &client, const Client::Frame &frame)
{
    const auto request = protocol::Call::read(frame.payload);
    if (!request) return false;
    auto received = read(*request, *client);
    if (!received) {
        if (!request->one_way) client->reply(frame.call, ZORPCORE_MALFORMED, {});
        return true;
    }

    Call call{client, frame.call, std::move(*received), nullptr, nullptr};
    {
        const std::lock_guard lock(mutex);
        if (const auto found = lessons.find(call.received.name); found != lessons.end()) call.lesson = found->second;
        // Logged before it is carried out, so wait_for() can return while the call is still being
        // worked on.
        if (options.log) log.push_back(call.received);
    }
    if (options.log) called.notify_all();
    // Stands outside the block above because find_bent() takes the same mutex, which can't be
    // locked twice by one thread.
    call.bent = find_bent(call.received.name);

    // Quick calls are carried out on the connection's own thread, so they are answered in order. A
    // slow or waiting one goes to a worker and doesn't hold up those behind it.
    if (!call.waits() && (!call.lesson || call.lesson->pace == Pace::quick)) {
        carry_out(call);
        return true;
    }
    // Said before the worker starts, since that could otherwise reply to a call that isn't yet
    // noted as begun.
    if (call.answered()) client->begin_work(call.number);
    workers.run([this, call = std::move(call)] {
        if (call.bent) wait_as_bent(*call.bent, *call.client);
        carry_out(call);
        call.client->flush();
    });
    return true;
}

bool PrintServer::Impl::take_report(View payload)
{
    zorpcore::Reader from(payload);
    const auto channel = from.number<std::int32_t>();
    const auto event = protocol::Event::read(from.rest());
    if (!event) return false;
    // A channel below 0 becomes 0, which sends the event to all clients.
    push(*event, std::max(channel, 0));
    return true;
}

// Copies the pointers under the lock, so that callers can write to the clients or cut them without
// holding it.
std::vector<ClientPointer> PrintServer::Impl::all_clients() const
{
    const std::lock_guard lock(mutex);
    std::vector<ClientPointer> all;
    for (const auto &[number, client] : clients)
        if (!client->over()) all.push_back(client);
    return all;
}

bool PrintServer::Impl::push(const protocol::Event &event, int connection)
{
    bool pushed = false;
    for (const ClientPointer &client : all_clients())
        if (connection == 0 || connection == client->number) pushed |= client->push(event);
    return pushed;
}

void PrintServer::Impl::give_signs_of_life()
{
    std::unique_lock lock(mutex);
    // Answers false when the time is up and true once the server ends. Being woken for another
    // reason doesn't shorten the interval.
    while (!changed.wait_for(lock, options.sign_of_life, [this] { return ending; })) {
        // all_clients() locks the same mutex.
        lock.unlock();
        for (const ClientPointer &client : all_clients()) client->give_signs_of_life();
        lock.lock();
    }
}

// With after 1 and times 2, the first call passes, the second and third are bent while left falls
// from 2 to 0, and the fourth is straight again. A left below 0 isn't counted down, so that bend
// lasts.
std::shared_ptr<const Bent> PrintServer::Impl::find_bent(std::string_view name)
{
    const std::lock_guard lock(mutex);
    const auto found = bends.find(name);
    if (found == bends.end() || found->second->left == 0) return nullptr;
    if (found->second->passing > 0 && found->second->passing--) return nullptr;
    if (found->second->left > 0) --found->second->left;
    return found->second;
}

void PrintServer::Impl::let_through(std::string_view name)
{
    if (const auto found = bends.find(name); found != bends.end()) found->second->released = true;
    changed.notify_all();
}

// First the delay, which a release doesn't shorten, then the hold until it is released. Both end
// early when the server ends or the client is over, and the caller goes on as usual.
void PrintServer::Impl::wait_as_bent(const Bent &bent, const Client &client)
{
    std::unique_lock lock(mutex);
    const auto in_vain = [&] { return ending || client.over(); };
    changed.wait_for(lock, bent.bend.delay, in_vain);
    changed.wait(lock, [&] { return !bent.bend.hold || bent.released || in_vain(); });
}

// The text holds two numbers: "5 1" switches on the interest in code 5, and "5 0" switches it off.
// A connection that is already gone is passed over, with the same answer.
Answer PrintServer::Impl::set_interest(const Received &call)
{
    int code = 0;
    int on = 0;
    if (std::sscanf(call.arguments.at(0).text.c_str(), "%d %d", &code, &on) != 2) return Answer::only(ZORPCORE_MALFORMED);
    const std::lock_guard lock(mutex);
    if (const auto client = clients.find(call.connection); client != clients.end()) client->second->set_interest(code, on != 0);
    return Answer::only(0);
}

// Makes one flat array in which a call's fingerprint is followed by that of its interface. An
// entry without an interface is left out, so list_interface() can also hide one.
Answer PrintServer::Impl::list_fingerprints() const
{
    std::vector<Value> list;
    const std::lock_guard lock(mutex);
    for (const CatalogueEntry &entry : catalogue) {
        const auto changed_one = interfaces.find(entry.name);
        const std::string_view interface = changed_one == interfaces.end() ? entry.interface_fingerprint : changed_one->second;
        if (interface.empty()) continue;
        list.push_back(Value::of(entry.call_fingerprint));
        list.push_back(Value::of(interface));
    }
    return {.code = 1, .values = {Value::array(std::move(list))}};
}

PrintServer::PrintServer() : PrintServer(Options()) {}

PrintServer::PrintServer(Options options) : impl_(std::make_unique<Impl>(options))
{
    // The handler keeps its own copy of the answer, which outlives the constructor.
    const auto always = [this](const char *name, const Answer &answer) {
        teach(name, [answer](const Received &) { return answer; });
    };
    always("are_all_services_ready", Answer::only(all_services_ready));
    always("trpc_dedicated_thread", Answer::only(thread_dedicated));
    always("query_ostrel_codebase", Answer::only(not_an_ostrel));
    for (const char *accepted : {"trpc_ping", "trpc_encrypt", "trpc_unencrypt", "trpc_set_application_name",
                                 "trpc_set_application_key", "trpc_set_utf8_connection_version"})
        always(accepted, Answer::only(0));
    for (const CatalogueEntry &entry : catalogue)
        if (std::string_view(entry.name).ends_with("_query_api_version"))
            always(entry.name, Answer::with({Value::of(entry.minor), Value::of(entry.major)}));
    teach("trpc_get_fingerprints", [this](const Received &) { return impl_->list_fingerprints(); });
    teach(std::string(protocol::interest_call), [this](const Received &call) { return impl_->set_interest(call); });
    set_features({});

    // These go through the same bends that tests use, so a test can lift or replace them by name.
    if (options.refuse < 0) bend("hello", {.answer = Answer::only(options.refuse)});
    if (!options.status_event) bend("status", {.silent = true});
    if (!options.fingerprints) bend("trpc_get_fingerprints", {.answer = Answer::only(0)});
    impl_->workers.run([this] { impl_->give_signs_of_life(); });
    // Comes last, so that no client connects before the standard calls are taught.
    start();
}

// With the listeners stopped, no new client can come while the rest is taken down. ending is set
// under the lock, so a worker about to wait can't miss it. The lock is released before the members
// go, and the workers need it to finish.
PrintServer::~PrintServer()
{
    stop();
    const std::lock_guard lock(impl_->mutex);
    impl_->ending = true;
    impl_->changed.notify_all();
}

int PrintServer::port() const { return impl_->port.port(); }
int PrintServer::tls_port() const { return impl_->tls_port ? impl_->tls_port->port() : -1; }
std::string PrintServer::certificate_file() const { return impl_->certificate ? impl_->certificate->authority_file() : ""; }

// The listeners stop first, or a client let in after the cut would stay connected. What was taught
// and bent is kept for a later start().
void PrintServer::stop()
{
    impl_->port.stop();
    if (impl_->tls_port) impl_->tls_port->stop();
    cut_connections();
}

void PrintServer::start()
{
    impl_->port.start([this](Socket socket) { impl_->accept(std::move(socket), nullptr); });
    if (impl_->tls_port)
        impl_->tls_port->start([this](Socket socket) { impl_->accept(std::move(socket), impl_->certificate->context()); });
}

void PrintServer::teach(const std::string &name, Handler handler, Pace pace)
{
    auto lesson = std::make_shared<const Lesson>(Lesson{std::move(handler), pace});
    const std::lock_guard lock(impl_->mutex);
    impl_->lessons[name] = std::move(lesson);
}

void PrintServer::bend(const std::string &name, Bend bend)
{
    // Both counts are read before the bend is moved away.
    const int passing = bend.after;
    const int calls = bend.times;
    const std::lock_guard lock(impl_->mutex);
    // Calls held by the bend being replaced would otherwise wait on, as a later release() reaches
    // only the new one.
    impl_->let_through(name);
    impl_->bends[name] = std::make_shared<Bent>(Bent{std::move(bend), passing, calls});
}

void PrintServer::straighten(const std::string &name)
{
    const std::lock_guard lock(impl_->mutex);
    impl_->let_through(name);
    impl_->bends.erase(name);
}

// The bend stays in force except for its hold: later calls still get its delay and its answer.
void PrintServer::release(const std::string &name)
{
    const std::lock_guard lock(impl_->mutex);
    impl_->let_through(name);
}

void PrintServer::list_interface(const std::string &name, const std::string &fingerprint)
{
    const std::lock_guard lock(impl_->mutex);
    impl_->interfaces[name] = fingerprint;
}

std::vector<Received> PrintServer::log() const
{
    const std::lock_guard lock(impl_->mutex);
    return impl_->log;
}

std::vector<Received> PrintServer::log(const std::string &name) const
{
    std::vector<Received> calls = log();
    std::erase_if(calls, [&](const Received &call) { return call.name != name; });
    return calls;
}

void PrintServer::forget()
{
    const std::lock_guard lock(impl_->mutex);
    impl_->log.clear();
}

// Counts from the last forget(), so calls made before the wait count as well. Without the option
// to log, nothing is counted and a wait for one or more calls runs to its limit.
bool PrintServer::wait_for(const std::string &name, int calls, std::chrono::milliseconds limit) const
{
    std::unique_lock lock(impl_->mutex);
    return impl_->called.wait_for(lock, limit, [&] { return std::ranges::count(impl_->log, name, &Received::name) >= calls; });
}

bool PrintServer::push(std::int32_t code, std::int32_t sub_state, std::int32_t value, std::int32_t index, const std::string *data,
                       int connection)
{
    // The flag tells an event without data from one whose data is empty.
    return impl_->push({code, sub_state, value, index, data != nullptr, data ? View(*data) : View()}, connection);
}

void PrintServer::sleep(bool asleep)
{
    // The state and the clients change under one lock, so a client whose channel comes up
    // meanwhile isn't left with the old state. It is released before all_clients(), which locks it
    // again.
    std::unique_lock lock(impl_->mutex);
    impl_->asleep = asleep;
    for (const auto &[number, client] : impl_->clients) client->tell_of_sleep(asleep);
    lock.unlock();
    for (const ClientPointer &client : impl_->all_clients()) client->flush();
}

void PrintServer::cut_connections()
{
    for (const ClientPointer &client : impl_->all_clients()) client->cut();
}

int PrintServer::connections() const { return static_cast<int>(impl_->all_clients().size()); }

} // namespace printserver
