/*
 * Turns the protocol's messages into payload bytes and back. Each write puts its fields down in
 * the order in which the matching read takes them, with no tags between, so the two must change
 * together. The reads fill in a message first and judge its length last, through whole().
 */
#include "protocol.h"

#include <algorithm>

namespace zorpcore::protocol {

namespace {

PublicKey read_key(Reader &from)
{
    PublicKey key{};
    std::ranges::copy(from.raw(key.size()), key.begin());
    return key;
}

// What was read, if it was all there and nothing followed.
template <class Message>
std::optional<Message> whole(const Reader &from, const Message &message)
{
    if (!from.at_end()) return std::nullopt;
    return message;
}

} // namespace

void Hello::write(Writer &to) const
{
    to.raw(magic);
    to.number(version);
    to.number(newest);
    to.raw(key);
}

std::optional<Hello> Hello::read(View bytes)
{
    Reader from(bytes);
    if (!std::ranges::equal(from.raw(magic.size()), magic)) return std::nullopt;
    Hello hello;
    hello.version = from.number<std::int32_t>();
    hello.newest = from.number<std::int32_t>();
    hello.key = read_key(from);
    return whole(from, hello);
}

void Welcome::write(Writer &to) const
{
    to.number(code);
    to.number(version);
    to.number(con_handle);
    to.raw(key);
}

std::optional<Welcome> Welcome::read(View bytes)
{
    Reader from(bytes);
    Welcome welcome;
    welcome.code = from.number<std::int32_t>();
    welcome.version = from.number<std::int32_t>();
    welcome.con_handle = from.number<std::int32_t>();
    welcome.key = read_key(from);
    // A refusal has to carry version, handle and key too, since a shorter message is turned away
    // here.
    return whole(from, welcome);
}

void Call::write(Writer &to) const
{
    to.block(name);
    to.block(fingerprint);
    to.number(version);
    to.number(major);
    to.number(minor);
    to.number(static_cast<std::uint8_t>(one_way));
}

// The texts and the request are views that own nothing, so the payload has to outlive the Call.
std::optional<Call> Call::read(View bytes)
{
    Reader from(bytes);
    Call call;
    call.name = from.text();
    call.fingerprint = from.text();
    call.version = from.number<std::int32_t>();
    call.major = from.number<std::int32_t>();
    call.minor = from.number<std::int32_t>();
    call.one_way = from.number<std::uint8_t>() != 0;
    // Takes whatever is left, so the request needs no length, but no field can follow it.
    call.request = from.rest();
    return whole(from, call);
}

void Event::write(Writer &to) const
{
    to.number(code);
    to.number(sub_state);
    to.number(value);
    to.number(index);
    to.number(static_cast<std::uint8_t>(has_data));
    // Has no length in front, so it stays last. The flag before it tells empty data from none.
    to.raw(data);
}

std::optional<Event> Event::read(View bytes)
{
    Reader from(bytes);
    Event event;
    event.code = from.number<std::int32_t>();
    event.sub_state = from.number<std::int32_t>();
    event.value = from.number<std::int32_t>();
    event.index = from.number<std::int32_t>();
    event.has_data = from.number<std::uint8_t>() != 0;
    event.data = from.rest();
    return whole(from, event);
}

} // namespace zorpcore::protocol
