#include "printserver_impl.h"

#include <algorithm>
#include <cstdio>

#include "catalogue.h"
#include "zorpcore.h"

namespace printserver {

namespace {

// The codes by which service calls answer.
constexpr std::int32_t all_services_ready = -7246;
constexpr std::int32_t thread_dedicated = -7248;
constexpr std::int32_t not_an_ostrel = -1;

} // namespace

PrintServer::Impl::Impl(PrintServer &outside, const Options &given)
    : outside(outside), options(given), port(given.port, given.address)
{
    if (options.tls_port < 0) return;
    certificate.emplace(options.address);
    tls_port.emplace(options.tls_port, options.address);
}

std::vector<ClientPointer> PrintServer::Impl::all_clients() const
{
    const std::lock_guard lock(mutex);
    std::vector<ClientPointer> all;
    for (const auto &[number, client] : clients)
        if (!client->over()) all.push_back(client);
    return all;
}

std::vector<std::int32_t> PrintServer::Impl::interests() const
{
    std::vector<std::int32_t> all;
    for (const auto &[number, client] : clients)
        if (!client->over()) std::ranges::copy(client->interests(), std::back_inserter(all));
    return all;
}

bool PrintServer::Impl::push(const protocol::Event &event, int connection)
{
    bool pushed = false;
    for (const ClientPointer &client : all_clients())
        if (connection == 0 || connection == client->number) pushed |= client->push(event);
    return pushed;
}

void PrintServer::Impl::let_through(std::string_view name)
{
    if (const auto found = bends.find(name); found != bends.end()) found->second->released = true;
    changed.notify_all();
}

Answer PrintServer::Impl::set_interest(const Received &call)
{
    int code = 0;
    int on = 0;
    if (std::sscanf(call.arguments.at(0).text.c_str(), "%d %d", &code, &on) != 2) return Answer::only(ZORPCORE_MALFORMED);
    const std::lock_guard lock(mutex);
    if (const auto client = clients.find(call.connection); client != clients.end()) client->second->set_interest(code, on != 0);
    called.notify_all();
    return Answer::only(0);
}

Answer PrintServer::Impl::seal_events(const Received &call)
{
    const bool sealed = call.arguments.at(0).text != "0";
    const std::lock_guard lock(mutex);
    if (const auto client = clients.find(call.connection); client != clients.end()) client->second->seal_events(sealed);
    return Answer::only(0);
}

Answer PrintServer::Impl::list_fingerprints() const
{
    std::vector<Value> list;
    const std::lock_guard lock(mutex);
    for (const CatalogueEntry &entry : catalogue) {
        const auto changed_one = interfaces.find(entry.name);
        const std::string interface = changed_one == interfaces.end() ? entry.interface_fingerprint : changed_one->second;
        if (interface.empty()) continue;
        list.push_back(Value::of(entry.call_fingerprint));
        list.push_back(Value::of(std::string_view(interface)));
    }
    return {.code = 1, .values = {Value::array(std::move(list))}};
}

PrintServer::PrintServer() : PrintServer(Options()) {}

PrintServer::PrintServer(Options options) : impl_(std::make_unique<Impl>(*this, options))
{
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
            always(entry.name, Answer::version(entry.major, entry.minor));
    teach("trpc_get_fingerprints", [this](const Received &) { return impl_->list_fingerprints(); });
    teach(std::string(protocol::sealing_call), [this](const Received &call) { return impl_->seal_events(call); });
    teach(std::string(protocol::interest_call), [this](const Received &call) { return impl_->set_interest(call); });
    impl_->sessions.emplace(*this, options.first_session);
    impl_->accounts.emplace(*this, sessions());
    impl_->features.emplace(*this);

    if (options.refuse < 0) bend("hello", {.answer = Answer::only(options.refuse)});
    if (!options.fingerprints) bend("trpc_get_fingerprints", {.answer = Answer::only(0)});
    // Throws when another server has just begun to listen there, and nothing would end a worker then.
    if (options.listens) start();
    impl_->workers.run([this] { impl_->give_signs_of_life(); });
}

PrintServer::~PrintServer() { shut_down(); }

void PrintServer::shut_down()
{
    {
        const std::lock_guard lock(impl_->mutex);
        impl_->ending = true;
        impl_->changed.notify_all();
    }
    cut_connections();
    impl_->workers.join();
}

const std::string &PrintServer::address() const { return impl_->options.address; }
int PrintServer::port() const { return impl_->port.port(); }
int PrintServer::tls_port() const { return impl_->tls_port ? impl_->tls_port->port() : -1; }
std::string PrintServer::certificate_file() const { return impl_->certificate ? impl_->certificate->authority_file() : ""; }

void PrintServer::stop()
{
    impl_->port.stop();
    if (impl_->tls_port) impl_->tls_port->stop();
    cut_connections();
}

void PrintServer::start(Ports ports)
{
    if (ports != Ports::tls) impl_->port.start([this](Socket socket) { impl_->accept(std::move(socket), nullptr); });
    if (impl_->tls_port && ports != Ports::plain)
        impl_->tls_port->start([this](Socket socket) { impl_->accept(std::move(socket), impl_->certificate->context()); });
}

void PrintServer::restart()
{
    sessions().close_all();
    cut_connections();
}

void PrintServer::teach(const std::string &name, Handler handler, Pace pace)
{
    auto lesson = std::make_shared<const Lesson>(Lesson{std::move(handler), pace});
    const std::lock_guard lock(impl_->mutex);
    impl_->lessons[name] = std::move(lesson);
}

void PrintServer::bend(const std::string &name, Bend bend)
{
    const int passing = bend.after;
    const int calls = bend.times;
    const std::lock_guard lock(impl_->mutex);
    impl_->let_through(name);
    impl_->bends[name] = std::make_shared<Bent>(Bent{std::move(bend), passing, calls});
}

void PrintServer::bend_chosen(Chooser choose)
{
    const std::lock_guard lock(impl_->mutex);
    impl_->chooser = std::move(choose);
}

void PrintServer::straighten(const std::string &name)
{
    const std::lock_guard lock(impl_->mutex);
    impl_->let_through(name);
    impl_->bends.erase(name);
}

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

bool PrintServer::wait_for(const std::string &name, int calls, std::chrono::milliseconds limit) const
{
    std::unique_lock lock(impl_->mutex);
    return impl_->called.wait_for(lock, limit, [&] { return std::ranges::count(impl_->log, name, &Received::name) >= calls; });
}

bool PrintServer::push(std::int32_t code, std::int32_t sub_state, std::int32_t value, std::int32_t index, const std::string *data,
                       int connection)
{
    return impl_->push({code, sub_state, value, index, data != nullptr, data ? View(*data) : View()}, connection);
}

std::vector<std::int32_t> PrintServer::interests() const
{
    const std::lock_guard lock(impl_->mutex);
    return impl_->interests();
}

bool PrintServer::wait_for_interest(std::int32_t code, int connections, std::chrono::milliseconds limit) const
{
    std::unique_lock lock(impl_->mutex);
    return impl_->called.wait_for(lock, limit, [&] { return std::ranges::count(impl_->interests(), code) >= connections; });
}

void PrintServer::sleep(bool asleep)
{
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

Sessions &PrintServer::sessions() { return *impl_->sessions; }
FeatureList &PrintServer::features() { return *impl_->features; }
std::unique_lock<std::recursive_mutex> PrintServer::lock_services() const { return std::unique_lock(impl_->services_mutex); }

void PrintServer::add_samples()
{
    const auto held = lock_services();
    for (Service *const service : services_) service->add_samples();
}

void PrintServer::set_features(std::vector<Feature> list) { features().set(std::move(list)); }

void PrintServer::set_users(std::vector<User> users)
{
    const auto held = lock_services();
    impl_->accounts->start_over(std::move(users));
    sessions().close_all();
}

} // namespace printserver
