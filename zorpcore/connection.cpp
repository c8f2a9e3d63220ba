#include "connection.h"

#include <algorithm>
#include <array>
#include <bit>
#include <limits>
#include <thread>

#include <poll.h>
#include <sched.h>

#include "addresses.h"
#include "caretaker.h"
#include "delivery.h"
#include "events.h"
#include "handles.h"
#include "doorbell.h"

namespace zorpcore {

using protocol::Header;
using protocol::Kind;

namespace {

constexpr Refusal general_failure{0};
constexpr Refusal version_not_agreed{ZORPCORE_VERSION_NOT_AGREED};
constexpr Refusal no_connection{ZORPCORE_NO_CONNECTION};

constexpr std::size_t small_message = 16 << 10; // worth a copy to spare a system call
constexpr std::size_t much_left = 256 << 10;    // small messages wait, too, when so much is left to the writing thread
constexpr std::size_t many_callers = 8;
constexpr int rounds = 16; // of others' messages that a caller writes before it looks after its own

// Before a connection counts as broken:
constexpr std::chrono::seconds longest_absence{60}; // of the server's host
constexpr std::chrono::seconds longest_leave{12};   // of this host, to another network; no sound connection is quiet for so long

// Never destroyed: threads may still call while the process exits.
struct Register {
    std::mutex lock;
    std::unordered_map<std::int32_t, std::shared_ptr<Connection>> connections;
    std::int32_t last_number = 0;
};
Register &all()
{
    static Register *const all = new Register;
    return *all;
}

std::size_t total(std::span<const View> parts)
{
    std::size_t size = 0;
    for (const View part : parts) size += part.size();
    return size;
}

// False: there is no memory for so much more.
bool make_room(Bytes &bytes, std::size_t size)
try {
    bytes.reserve(std::bit_ceil(bytes.size() + size));
    return true;
} catch (const std::bad_alloc &) {
    return false;
}

void drop_front(std::span<View> parts, std::size_t size)
{
    for (View &part : parts) {
        const std::size_t gone = std::min(size, part.size());
        part = part.subspan(gone);
        size -= gone;
    }
}

void wait(std::condition_variable &condition, std::unique_lock<std::mutex> &lock, Clock::time_point until)
{
    if (until == never)
        condition.wait(lock);
    else
        condition.wait_until(lock, until);
}

// A body begins with the length of the rest, on which its readers rely. In place of one where it is wrong they get one
// without anything in it, which fits no format.
HeapBlock sound_body(Frame &reply)
{
    const std::size_t length_size = sizeof(std::uint32_t);
    if (!reply.body) return nullptr;
    if (reply.size >= length_size && load<std::uint32_t>(reply.body.get()) == reply.size - length_size)
        return std::move(reply.body);
    HeapBlock nothing(static_cast<char *>(tessary_core_calloc(1, length_size)));
    if (!nothing) throw std::bad_alloc();
    return nothing;
}

std::shared_ptr<Connection::Peer> describe_peer(int socket, const CipherPair &ciphers)
{
    const auto peer = std::make_shared<Connection::Peer>();
    peer->out.cipher = ciphers.out;
    peer->in.cipher = ciphers.in;
    sockaddr_storage own{};
    socklen_t own_size = sizeof own;
    peer->address_size = sizeof peer->address;
    if (getpeername(socket, reinterpret_cast<sockaddr *>(&peer->address), &peer->address_size) != 0 ||
        getsockname(socket, reinterpret_cast<sockaddr *>(&own), &own_size) != 0)
        throw no_connection;
    peer->on_this_host = same_host(peer->address, own);
    return peer;
}

} // namespace

std::int32_t Patience::look(Clock::time_point heard)
{
    if (watch && watch->cancelled()) return ZORPCORE_CANCELLED;
    const auto now = Clock::now();
    const std::chrono::seconds longest(idle_seconds);
    since = std::max(since, heard);
    // The last look is due just when the silence has become the longest allowed.
    if (until <= now || (idle_seconds > 0 && silence(now) >= longest)) return ZORPCORE_NO_REPLY;
    if (idle_seconds < 1) return 0;
    since = std::min(now, now - silence(now));
    next_look = std::min({until, since + longest, now + between_looks()});
    return 0;
}

// A call that waits for its reply.
struct Connection::Caller {
    enum News : std::uint32_t { answered = 1, to_read = 2, cancelled = 4, progressed = 8 };

    std::uint32_t number = 0;
    bool notice = false; // see Limits
    Doorbell bell;
    bool waits = false; // and may be asked to read
    bool reads = false;
    std::atomic<float> percent = 0;
    std::int32_t code = 0;
    HeapBlock reply;
};

// A frame on its way out. The body stays where it is.
struct Connection::Message {
    template <class Content>
    Message(Kind kind, const Content &content, View body = {}) : kind(kind), head(Header::size), body(body)
    {
        head.reserve(256);
        Writer to(head);
        content.write(to);
        set_call(0);
    }

    std::size_t size() const { return head.size() + body.size(); }
    bool too_long() const { return size() - Header::size > protocol::max_payload; }
    void set_call(std::uint32_t number)
    {
        Header{static_cast<std::uint32_t>(size() - Header::size), kind, number}.write(head.data());
    }

    const Kind kind;
    Bytes head;
    const View body;
    bool notice = false; // see Limits
    bool begun = false;  // some of it has gone out, or it was left to the writing thread
};

// --- Set-up and end

std::shared_ptr<Connection> Connection::open(const std::string &host, std::int32_t port, bool tls, std::int32_t &version,
                                             Clock::time_point until)
{
    auto connection = std::make_shared<Connection>(host, port, tls, version, until);
    {
        const std::lock_guard lock(all().lock);
        if (all().last_number == std::numeric_limits<std::int32_t>::max()) throw general_failure;
        connection->number_ = ++all().last_number;
        all().connections.emplace(connection->number_, connection);
    }
    try {
        connection->receive(); // what came with the welcome
        Caretaker::get().adopt(connection->number_, connection->stream_.socket());
    } catch (...) {
        close(connection->number_);
        throw;
    }
    return connection;
}

Connection::Connection(const std::string &host, std::int32_t port, bool tls, std::int32_t &version, Clock::time_point until)
    : stream_(host, port, tls, until)
{
    const KeyExchange exchange;
    const Frame frame = shake_hands({.version = version, .key = exchange.public_key()}, until);
    const auto welcome = protocol::Welcome::read(frame.view());
    if (frame.kind != Kind::welcome || !welcome) throw no_connection;
    // A client that leaves the choice to the server can't fail to agree with it.
    if (welcome->code == version_not_agreed.code && version < 1) throw no_connection;
    if (welcome->code != 0) throw Refusal{std::min(welcome->code, 0)};
    if (version > 0 ? welcome->version != version : welcome->version < 1 || welcome->version > protocol::newest_version)
        throw version_not_agreed;

    const auto ciphers = exchange.agree(welcome->key, KeyExchange::Side::client);
    if (!ciphers) throw general_failure;
    version = welcome->version;
    event_channel_ = welcome->con_handle;
    peer_ = describe_peer(stream_.socket(), *ciphers);
    peer_->tls = tls;
}

Frame Connection::shake_hands(const protocol::Hello &hello, Clock::time_point until)
{
    Lock lock(lock_);
    Message message(Kind::hello, hello);
    Patience patience{.until = until};
    if (send(lock, message, patience, false) != 0) throw no_connection;
    try {
        for (;;) {
            if (auto frame = frames_.next()) return std::move(*frame);
            if (!stream_.holds_more() && !stream_.wait(POLLIN, until)) throw no_connection;
            const auto size = stream_.read(frames_.room());
            if (!size) throw no_connection;
            frames_.arrived(*size);
        }
    } catch (const BadFrame &) {
        throw no_connection;
    }
}

std::shared_ptr<Connection> Connection::find(std::int32_t number)
{
    // A thread mostly works with the same one.
    thread_local std::weak_ptr<Connection> latest;
    auto connection = latest.lock();
    if (!connection || connection->number_ != number) {
        const std::lock_guard lock(all().lock);
        const auto found = all().connections.find(number);
        if (found == all().connections.end()) return nullptr;
        latest = connection = found->second;
    }
    return connection->closed_ ? nullptr : connection;
}

void Connection::close(std::int32_t number)
{
    std::shared_ptr<Connection> connection;
    {
        const std::lock_guard lock(all().lock);
        auto node = all().connections.extract(number);
        if (!node) return;
        connection = std::move(node.mapped());
    }
    connection->closed_ = true;
    connection->lose("it was closed");
}

// Any thread that holds the lock gives it back at once. To sleep for it would cost more than the call.
Connection::Lock Connection::enter() const
{
    Lock lock(lock_, std::defer_lock);
    for (int attempt = 0; attempt < 20; ++attempt) {
        if (lock.try_lock()) return lock;
        sched_yield();
    }
    lock.lock();
    return lock;
}

bool Connection::lost() const
{
    const std::lock_guard lock(lock_);
    return lost_;
}

void Connection::lose(const char *reason)
{
    {
        const std::lock_guard lock(lock_);
        if (std::exchange(lost_, true)) return;
        for (const auto &[number, caller] : callers_) {
            if (!caller) continue;
            caller->code = take_back(number) ? ZORPCORE_NO_CONNECTION : ZORPCORE_CONNECTION_LOST;
            caller->bell.ring(Caller::answered);
        }
        callers_.clear();
        turn_to_write_.notify_all();
        status_came_.notify_all();
    }
    stream_.cut();
    if (number_ == 0) return; // still being set up
    if (trpc_tessary_global_get_debug_bitmask() & 1)
        tessary_trace1(__FILE__, __LINE__, "connection %d ends: %s\n", number_, reason);
    if (!closed_) signal_break(number_);
}

// --- Calls

std::int32_t Connection::call(const protocol::Call &call, const Limits &limits, HeapBlock &reply)
{
    Caller caller;
    caller.notice = limits.notice;
    const TicketWatch watch(limits.ticket, [&] { cancel(&caller); });
    Patience patience{.until = in_seconds(limits.total_seconds), .idle_seconds = limits.idle_seconds, .watch = &watch};
    Message message(Kind::call, call, call.request);
    if (message.too_long()) return ZORPCORE_MALFORMED;
    message.notice = limits.notice;

    Lock lock = enter();
    if (lost_) return ZORPCORE_NO_CONNECTION;
    do {
        caller.number = ++last_call_;
    } while (caller.number == 0 || !callers_.try_emplace(caller.number, &caller).second);
    message.set_call(caller.number);

    std::int32_t code = send(lock, message, patience, true);
    code = code == 0 ? wait_for_reply(std::move(lock), caller, patience) : give_up(caller, message.begun, code);
    reply = std::move(caller.reply);
    return code;
}

std::int32_t Connection::push(const protocol::Call &call, const Limits &limits)
{
    const TicketWatch watch(limits.ticket, [&] { cancel(nullptr); });
    Patience patience{.until = in_seconds(limits.total_seconds), .idle_seconds = limits.idle_seconds, .watch = &watch};
    Message message(Kind::call, call, call.request);
    if (message.too_long()) return ZORPCORE_MALFORMED;
    message.notice = limits.notice;
    Lock lock(lock_);
    return send(lock, message, patience, limits.notice);
}

std::int32_t Connection::wait_for_reply(Lock lock, Caller &caller, Patience &patience)
{
    caller.reads = !std::exchange(reading_, true);
    caller.waits = true;
    lock.unlock();

    std::int32_t code = 0;
    bool soon = true;                        // the reply is likely to come
    std::uint32_t news = caller.bell.take(); // and may have been faster
    for (;;) {
        if (news & Caller::to_read) caller.reads = true;
        if (news & Caller::answered) break;
        if (patience.due() && look(patience)) {
            news = stand_aside(caller, [&] { code = look_twice(patience); });
            if (code) break;
            continue;
        }
        if (news & Caller::progressed) {
            news = stand_aside(caller, [&] { patience.watch->report(caller.percent); });
            continue;
        }
        if (caller.reads && (soon || stream_.wait(POLLIN, patience.next_look, &reader_alarm_))) soon = receive(soon);
        news = caller.reads ? caller.bell.take() : caller.bell.wait(patience.next_look);
    }
    if (code == 0 && !caller.reads) return caller.code;

    lock = enter();
    news |= caller.bell.take(); // nothing more can come from now on
    code = news & Caller::answered ? caller.code : give_up(caller, true, code);
    if (caller.reads || news & Caller::to_read) pass_on_reading();
    return code;
}

// A request that hasn't gone out by now never will. The reply to any other is dropped when it comes.
std::int32_t Connection::give_up(const Caller &caller, bool begun, std::int32_t code)
{
    if (begun && (caller.notice || !take_back(caller.number))) {
        callers_[caller.number] = nullptr;
        return code;
    }
    callers_.erase(caller.number);
    return code == ZORPCORE_NO_REPLY && !caller.notice ? ZORPCORE_NOT_SENT : code;
}

// Others read meanwhile: the work may take long, or call over this connection. Gives the caller's next news.
template <class Work>
std::uint32_t Connection::stand_aside(Caller &caller, Work work)
{
    Lock lock = enter();
    caller.waits = false;
    const std::uint32_t news = caller.bell.take();
    if (caller.reads || news & Caller::to_read) pass_on_reading();
    lock.unlock();

    work();

    lock = enter();
    caller.reads = !std::exchange(reading_, true);
    caller.waits = true;
    return (news & Caller::answered) | caller.bell.take();
}

// From any thread: its call is cancelled.
void Connection::cancel(Caller *caller)
{
    const std::lock_guard lock(lock_);
    if (caller) caller->bell.ring(Caller::cancelled);
    turn_to_write_.notify_all();
    reader_alarm_.ring();
    writer_alarm_.ring();
}

// --- Giving up

// Over a slow line it takes long until the server has all that was sent. While that gets on, the silence isn't the server's.
void Connection::follow_delivery(Patience &patience)
{
    if (patience.idle_seconds < 1 || patience.asked) return;
    const Lock lock = enter();
    const Delivery delivery = delivery_of(stream_.socket());
    if (delivery.arrived > delivered_) {
        delivered_ = delivery.arrived;
        got_on_ = Clock::now() - delivery.quiet;
    }
    patience.since = std::max(patience.since, got_on_);
    patience.asked = delivery.complete && !writing_ && out_.empty() && !backed_up();
}

std::int32_t Connection::look(Patience &patience)
{
    follow_delivery(patience);
    return patience.look(heard_);
}

// For a call about to give up. The clock alone doesn't tell: while this process stood still, the server may have answered.
std::int32_t Connection::look_twice(Patience &patience)
{
    const auto late = Clock::now() - patience.next_look;
    std::int32_t code = look(patience);
    if (code != ZORPCORE_NO_REPLY) return code;
    catch_up();
    code = look(patience);
    const auto now = Clock::now();
    // Of what was sent meanwhile, only as much has arrived as there was room for.
    if (code == ZORPCORE_NO_REPLY && patience.until <= now && !std::exchange(patience.extended, true)) {
        patience.until = patience.next_look = now + std::min<Clock::duration>(late, std::chrono::seconds(2));
        return 0;
    }
    if (code == ZORPCORE_NO_REPLY && patience.silence(now) >= std::chrono::seconds(telling_silence)) given_up_ = now;
    return code;
}

// Takes what has arrived by now, or has it taken by the thread that reads.
void Connection::catch_up()
{
    const std::uint64_t arrived = delivery_of(stream_.socket()).received;
    const auto latest = Clock::now() + std::chrono::seconds(1); // urgent data are counted, and never read
    Lock lock = enter();
    do { // at least once, since an answer may be arriving just now
        const bool reads = !std::exchange(reading_, true);
        lock.unlock();
        if (reads) {
            receive();
        } else {
            reader_alarm_.ring();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        lock = enter();
        if (reads) pass_on_reading();
    } while (!lost_ && taken_up_to_ < arrived && Clock::now() < latest);
}

// --- Writing

// Sends the message, or leaves it to the next thread that writes.
std::int32_t Connection::send(Lock &lock, Message &message, Patience &patience, bool may_leave)
{
    if (may_leave && !lost_ && (writing_ || message.notice) && leave(message)) {
        if (!writing_) write_what_was_left(lock);
        return 0;
    }
    while (writing_ && !lost_) {
        if (!patience.due()) {
            wait(turn_to_write_, lock, patience.next_look);
            continue;
        }
        lock.unlock();
        const std::int32_t code = look_twice(patience);
        lock = enter();
        if (code) return code;
    }
    if (lost_) return ZORPCORE_NO_CONNECTION;

    writing_ = true;
    patience.asked = false; // what has reached the server by now was others'
    std::int32_t code = backed_up() ? flush(lock, nullptr, patience) : 0;
    if (code == 0) code = flush(lock, &message, patience);
    Patience none{.until = Clock::now()}; // its own reply may be there
    for (int round = 0; round < rounds && code == 0 && !out_.empty() && !backed_up(); ++round) flush(lock, nullptr, none);
    stop_writing();
    return code == ZORPCORE_CONNECTION_LOST && !message.begun ? ZORPCORE_NO_CONNECTION : code;
}

// Writes what is left from earlier and then the message. What is begun and not done when patience ends is left in its turn.
std::int32_t Connection::flush(Lock &lock, Message *message, Patience &patience)
{
    if (callers_.size() > many_callers) { // some of them are about to send, too
        lock.unlock();
        sched_yield();
        lock = enter();
    }
    along_.clear();
    if (message || !backed_up()) along_.swap(out_); // else it stays where it can be taken back
    lock.unlock();

    std::array<View, 4> parts{unsent_, along_};
    if (message) parts = {unsent_, along_, message->head, message->body};
    std::int32_t code = 0;
    try {
        code = write(parts, patience);
        if (message) {
            message->begun = total(std::span(parts).subspan(2)) < message->size();
            if (!message->begun) parts[2] = parts[3] = {};
        }
        Bytes rest;
        for (const View part : parts) rest.insert(rest.end(), part.begin(), part.end());
        unsent_ = std::move(rest);
    } catch (const std::bad_alloc &) {
        lose("there is no memory for the rest of a request");
        code = ZORPCORE_CONNECTION_LOST;
    }
    lock = enter();
    return code;
}

// As far as the server takes it at once. The caretaker sees to the rest.
void Connection::write_what_was_left(Lock &lock)
{
    writing_ = true;
    Patience none{.until = Clock::now()};
    flush(lock, nullptr, none);
    stop_writing();
}

std::int32_t Connection::write(std::span<View> parts, Patience &patience)
{
    const bool may_wait = patience.look(heard_) == 0;
    for (;;) {
        const auto size = stream_.write(parts, may_wait);
        if (!size) {
            lose("it takes no more");
            return ZORPCORE_CONNECTION_LOST;
        }
        drop_front(parts, *size);
        if (total(parts) == 0 && !stream_.unsent()) return 0;
        if (*size > 0) heard_ = Clock::now(); // a server that takes what we send is alive
        if (patience.due())
            if (const std::int32_t code = may_wait ? look_twice(patience) : patience.look(heard_)) return code;
        if (*size == 0) stream_.wait(POLLOUT, patience.next_look, &writer_alarm_);
    }
}

// For the next thread that writes. False: there is no room.
bool Connection::leave(Message &message)
{
    if (message.size() > small_message || out_.size() >= much_left || !make_room(out_, message.size())) return false;
    Writer to(out_);
    to.raw(message.head);
    to.raw(message.body);
    return message.begun = true;
}

void Connection::stop_writing()
{
    writing_ = false;
    turn_to_write_.notify_one();
    if (behind()) watch();
}

// The last writer didn't get rid of all that it had begun.
bool Connection::backed_up() const { return !unsent_.empty() || stream_.unsent(); }

// Something has to go out, and no thread is sending it.
bool Connection::behind() const { return !writing_ && !lost_ && (!out_.empty() || backed_up()); }

// False: the call's request isn't among those that were left, or no longer.
bool Connection::take_back(std::uint32_t call)
{
    for (auto frame = out_.begin(); frame != out_.end();) {
        const Header header = Header::read(&*frame);
        const auto next = frame + Header::size + header.length;
        if (header.call == call) {
            out_.erase(frame, next);
            return true;
        }
        frame = next;
    }
    return false;
}

// --- Reading

void Connection::pass_on_reading()
{
    const auto next = std::ranges::find_if(callers_, [](const auto &entry) { return entry.second && entry.second->waits; });
    reading_ = next != callers_.end();
    if (reading_)
        next->second->bell.ring(Caller::to_read);
    else if (std::exchange(caretaker_waits_, false))
        watch();
}

// False when nothing came.
bool Connection::receive(bool wait_a_moment)
{
    bool came = true;
    try {
        do {
            const auto size = stream_.read(frames_.room(), wait_a_moment);
            if (!size) {
                lose("the server ended it");
                return false;
            }
            came = *size > 0;
            if (came) heard_ = Clock::now();
            frames_.arrived(*size);
            take_frames();
        } while (came && stream_.holds_more());
        taken_up_to_ = stream_.received();
    } catch (const std::exception &fault) {
        lose(fault.what());
    }
    return came;
}

void Connection::take_frames()
{
    const Lock lock = enter();
    while (auto frame = frames_.next()) {
        switch (frame->kind) {
        case Kind::reply: take_reply(*frame); break;
        case Kind::alive: take_sign_of_life(*frame); break;
        case Kind::event:
        case Kind::sealed_event: take_event(*frame); break;
        case Kind::status:
            if (frame->size != sizeof(std::int32_t)) throw BadFrame("a status of the wrong size");
            status_ = load<std::int32_t>(frame->body.get());
            status_came_.notify_all();
            break;
        default: throw BadFrame("a frame that no server sends");
        }
    }
}

void Connection::take_reply(Frame &frame)
{
    const auto found = callers_.find(frame.call);
    if (found == callers_.end()) throw BadFrame("a reply to no call");
    Caller *const caller = found->second;
    callers_.erase(found);
    if (!caller) return;
    caller->code = frame.code;
    if (frame.code >= 0) caller->reply = sound_body(frame);
    caller->bell.ring(Caller::answered);
}

// Only its end takes a ticket to 100.
void Connection::take_sign_of_life(const Frame &frame)
{
    const auto found = callers_.find(frame.call);
    if (frame.size != sizeof(float) || found == callers_.end() || !found->second) return;
    const auto percent = std::bit_cast<float>(load<std::uint32_t>(frame.body.get()));
    if (!(percent >= 0 && percent < 100)) return;
    found->second->percent = percent;
    found->second->bell.ring(Caller::progressed);
}

// --- Events and status

void Connection::take_event(Frame &frame)
{
    if (untaken_ >= protocol::event_window) throw BadFrame("an event beyond the window");
    const auto event = protocol::Event::read(open_event(frame));
    if (!event) throw BadFrame("a malformed event");
    untaken_ += frame.size;
    EventChannel::deliver({number_, *event, std::move(frame.body), frame.size});
}

View Connection::open_event(Frame &frame) const
{
    if (frame.kind == Kind::event) {
        if (events_sealed_) throw BadFrame("an event in clear on an encrypted connection");
        return frame.view();
    }
    const auto plain = peer_->in.cipher->open_in_place({frame.body.get(), frame.size});
    if (!plain) throw BadFrame("an event that the server didn't seal");
    plain->data()[plain->size()] = '\0'; // callbacks find one behind the data
    return *plain;
}

void Connection::events_taken(std::size_t bytes)
{
    struct Window {
        std::uint32_t bytes;
        void write(Writer &to) const { to.number(bytes); }
    };
    Lock lock(lock_);
    taken_ += bytes;
    if (taken_ < protocol::event_window / 4) return;
    untaken_ -= taken_;
    Message message(Kind::window, Window{static_cast<std::uint32_t>(std::exchange(taken_, 0))});
    Patience patience;
    send(lock, message, patience, true);
}

// Reports are few and small, so they are sealed on every connection.
std::int32_t Connection::report(std::int32_t channel, const protocol::Event &event, Clock::time_point until)
{
    struct NoHead {
        void write(Writer &) const {}
    };
    Bytes report(sizeof channel);
    store(report.data(), channel);
    Writer to(report);
    event.write(to);
    const Bytes sealed = peer_->out.cipher->seal(report);
    Message message(Kind::report, NoHead{}, sealed);
    if (sealed.empty() || message.too_long()) return ZORPCORE_MALFORMED;
    Patience patience{.until = until};
    Lock lock(lock_);
    return send(lock, message, patience, true);
}

std::optional<std::int32_t> Connection::wait_for_status(Clock::time_point until)
{
    Lock lock(lock_);
    while (!status_ && !lost_ && Clock::now() < until) wait(status_came_, lock, until);
    return status_;
}

std::int32_t Connection::status() const
{
    const std::lock_guard lock(lock_);
    return status_.value_or(0);
}

// --- For the caretaker

void Connection::watch()
{
    if (reading_) caretaker_waits_ = true;
    Caretaker::get().watch(number_, stream_.socket(), !reading_, behind());
}

bool Connection::tend()
{
    Lock lock = enter();
    if (lost_) return true;
    if (behind()) write_what_was_left(lock);
    if (std::exchange(reading_, true)) return false;
    lock.unlock();
    receive();

    lock = enter();
    pass_on_reading();
    if (reading_) return false;
    if (!lost_) watch();
    return true;
}

void Connection::watch_again()
{
    const std::lock_guard lock(lock_);
    if (lost_) return;
    if (reading_)
        caretaker_waits_ = true;
    else
        watch();
}

// The server's host has vanished, or this one is in another network. An absence begins when that host owes an answer, not with
// its last sign of life: an idle connection has none.
bool Connection::is_cut_off()
{
    if (lost()) return false;
    const Delivery delivery = delivery_of(stream_.socket());
    const auto now = Clock::now();
    const auto lasts = [&](Clock::time_point &since, bool still, std::chrono::seconds longest) {
        since = still ? std::max(std::min(since, now), now - delivery.quiet) : never;
        return since <= now - longest;
    };
    const bool absent = lasts(absent_since_, delivery.unanswered, longest_absence);
    const bool left = lasts(left_since_, this_host_has_left(), longest_leave);
    return absent || left;
}

// The connection's own address is gone, and the server can be reached from another. An address that was never seen here may
// belong to another network namespace, and a server on this host has gone with its address.
bool Connection::this_host_has_left()
{
    sockaddr_storage own{};
    socklen_t size = sizeof own;
    if (getsockname(stream_.socket(), reinterpret_cast<sockaddr *>(&own), &size) != 0) return false;
    const bool gone = !is_own_address(own, size);
    if (!gone) own_address_seen_ = true;
    return gone && own_address_seen_ && !peer_->on_this_host && has_way_to(peer_->address, peer_->address_size);
}

// While data is on its way the system asks for no other sign of the host, and goes on sending for a quarter of an hour.
void Connection::end_those_cut_off()
{
    const auto is_cut_off = [](const auto &entry) { return entry.second->is_cut_off(); };
    const auto next = [&]() -> std::shared_ptr<Connection> {
        const std::lock_guard lock(all().lock);
        const auto found = std::ranges::find_if(all().connections, is_cut_off);
        return found == all().connections.end() ? nullptr : found->second;
    };
    while (const auto connection = next()) connection->lose("its host can't be reached any more");
}

} // namespace zorpcore
