/*
 * Cuts the received bytes into frames for one reading thread and gathers outgoing frames from many
 * threads in a buffer that flush() sends. What is said is appended under mutex_; the sending
 * itself happens under sending_ alone, so a slow peer doesn't stop others from queueing. Events
 * take a further step: they wait in a queue until the peer has taken enough of the earlier ones. A
 * failed send or too many waiting events cuts the connection, and next() then gives nothing.
 */
#include "client.h"

#include <bit>
#include <algorithm>

namespace printserver {

using protocol::Header;
using protocol::Kind;
using zorpcore::Writer;

namespace {

// Replies are sent together, but not kept for longer than this.
constexpr std::size_t flush_size = 256 << 10;

} // namespace

std::optional<Client::Frame> Client::next()
{
    while (!over_) {
        // At first only a header is asked for. Once that is there, size grows to the whole frame,
        // and the loop receives until it is complete.
        std::size_t size = Header::size;
        if (unread().size() >= size) {
            const Header header = Header::read(unread().data());
            const bool known = protocol::is_known(header.kind); // TLS isn't, on the plain port
            // Checked before the payload is waited for, so an oversized announcement ends the
            // connection at once.
            if (!known || header.length > protocol::max_payload) return std::nullopt;
            size += header.length;
            if (unread().size() >= size) {
                const View payload = unread().subspan(Header::size, header.length);
                // The bytes stay where they are and the payload points into in_. Only make_room()
                // moves them, in a later call of next().
                begin_ += size;
                return Frame{header.kind, header.call, payload};
            }
        }
        // The peer may be waiting for these replies before it sends anything more, so they go out
        // before receive() can block.
        flush();
        make_room(size);
        const std::size_t got = stream_.receive(std::span(in_).subspan(end_));
        if (got == 0) return std::nullopt;
        end_ += got;
    }
    return std::nullopt;
}

// Memory grows with what has arrived, not with what a frame announces.
void Client::make_room(std::size_t frame)
{
    if (begin_ == end_) begin_ = end_ = 0;
    if (in_.size() - begin_ < frame && begin_ > 0) {
        std::memmove(in_.data(), in_.data() + begin_, end_ - begin_);
        end_ -= begin_;
        begin_ = 0;
    }
    // Full here means that the frame is larger than the buffer, so this grows it and receive()
    // gets room. A frame of 3 MiB takes the buffer from 512 KiB to 1, 2 and then 3 MiB, each step
    // only when the last is full.
    if (end_ == in_.size()) in_.resize(std::min(2 * in_.size(), frame));
}

// The caller holds mutex_. The header's length covers both parts, which the peer sees as one
// payload.
void Client::say(Kind kind, std::uint32_t call, View first, View second)
{
    char header[Header::size];
    Header{static_cast<std::uint32_t>(first.size() + second.size()), kind, call}.write(header);
    Writer to(out_);
    to.raw(header);
    to.raw(first);
    to.raw(second);
}

void Client::flush()
{
    // sending_ is held from taking the bytes until they are sent; otherwise a second thread could
    // take later bytes and send them first. It is locked before mutex_, and callers must have
    // released mutex_, since it can't be locked twice.
    const std::lock_guard sending(sending_);
    {
        const std::lock_guard lock(mutex_);
        on_its_way_.clear();
        on_its_way_.swap(out_);
    }
    if (!on_its_way_.empty() && !stream_.send(on_its_way_)) cut();
}

void Client::cut()
{
    over_ = true;
    stream_.cut();
}

void Client::welcome(const protocol::Welcome &welcome)
{
    Bytes payload;
    Writer to(payload);
    welcome.write(to);
    const std::lock_guard lock(mutex_);
    say(Kind::welcome, 0, payload);
}

void Client::bring_up_event_channel(bool asleep)
{
    // Flag and first status share one lock, so no change of sleep can be told before that status.
    const std::lock_guard lock(mutex_);
    event_channel_up_ = true;
    say_status(asleep);
}

void Client::tell_of_sleep(bool asleep)
{
    const std::lock_guard lock(mutex_);
    if (event_channel_up_) say_status(asleep);
}

void Client::say_status(bool asleep)
{
    char payload[sizeof(std::int32_t)];
    zorpcore::store(payload, std::int32_t{asleep});
    say(Kind::status, 0, payload);
}

void Client::reply(std::uint32_t call, std::int32_t code, View body)
{
    char first[sizeof code];
    zorpcore::store(first, code);
    std::unique_lock lock(mutex_);
    // Erased under the same lock that queues the reply, so no sign of life can follow the reply.
    work_.erase(call);
    say(Kind::reply, call, first, body);
    const bool much = out_.size() >= flush_size;
    lock.unlock();
    if (much) flush();
}

void Client::begin_work(std::uint32_t call, std::optional<float> percent)
{
    const std::lock_guard lock(mutex_);
    // The entry is made even without a percentage; its sign of life then has an empty payload.
    // With one, the payload is the float's four bytes, and the first sign is queued at once.
    Bytes &sign = work_[call];
    if (!percent) return;
    zorpcore::Writer(sign).number(std::bit_cast<std::uint32_t>(*percent));
    say(Kind::alive, call, sign);
}

void Client::give_signs_of_life()
{
    {
        const std::lock_guard lock(mutex_);
        for (const auto &[call, sign] : work_) say(Kind::alive, call, sign);
    }
    flush();
}

void Client::seal_events(bool sealed)
{
    const std::lock_guard lock(mutex_);
    events_sealed_ = sealed;
}

void Client::set_interest(std::int32_t code, bool on)
{
    const std::lock_guard lock(mutex_);
    if (on)
        interests_.insert(code);
    else
        interests_.erase(code);
}

bool Client::push(const protocol::Event &event)
{
    {
        const std::lock_guard lock(mutex_);
        // The event joins the queue even if the window is open, so it can't overtake those that
        // wait.
        if (!interests_.contains(event.code)) return false;
        Writer to(events_.emplace_back());
        event.write(to);
        waiting_ += events_.back().size();
        say_waiting_events();
        // Whoever leaves so much untaken has stopped listening.
        if (waiting_ > protocol::max_payload) over_ = true;
    }
    // Done after the lock is released, because flush() takes mutex_ itself.
    if (over_) cut();
    flush();
    return true;
}

void Client::events_taken(std::uint32_t bytes)
{
    const std::lock_guard lock(mutex_);
    // The peer's number may be too large. With 200 bytes untaken and 300 reported, the count
    // becomes 0 instead of wrapping around.
    untaken_ -= std::min<std::size_t>(bytes, untaken_);
    say_waiting_events();
}

void Client::say_waiting_events()
{
    // The window is compared before an event's size is added, so the last event may go beyond it.
    // That lets an event larger than the whole window through as well.
    while (!events_.empty() && untaken_ < protocol::event_window) {
        Bytes &event = events_.front();
        // push() counted the plain size, so it is subtracted before sealing. untaken_ below counts
        // the size as sent, sealed or not.
        waiting_ -= event.size();
        if (events_sealed_) event = cipher.out->seal(event);
        say(events_sealed_ ? Kind::sealed_event : Kind::event, 0, event);
        untaken_ += event.size();
        events_.pop_front();
    }
}

} // namespace printserver
