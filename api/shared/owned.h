// What lives on the library heap while a body holds it: the outputs of its inner calls, and what it builds for its caller.
// Result 0 doesn't promise that an output was set, a failure may still bring one, and a count may have no array behind it.
// So an owner starts empty, and releases whatever it holds in the end; that needs no connection.
//
// What allocates here throws std::bad_alloc when the heap has no room, which ends a body with TESSARY_RESULT_SYSTEM_ERROR.
#pragma once

#include <algorithm>
#include <functional>
#include <limits>
#include <new>
#include <span>
#include <string_view>
#include <type_traits>
#include <utility>

#include "layers.h"

namespace zorp10 {

// Releases a text, a block or a record with all that it owns. The call trace shows it when Public names the operation for it.
template <auto Public = nullptr, class T>
void dispose(T *thing)
{
    if (!thing) return;
    if constexpr (std::is_invocable_v<decltype(Public), T *>)
        Public(thing);
    else if constexpr (!std::is_null_pointer_v<decltype(Public)>)
        Public(nullptr, thing, nullptr);
    else if constexpr (std::is_class_v<T>)
        release_record(type_of(thing), thing);
    else
        tessary_core_free(thing);
}

// One text or record.
template <class T, auto Public = nullptr>
class Owned {
public:
    Owned() = default;
    Owned(std::nullptr_t) {}
    explicit Owned(T *thing) : thing_(thing) {}
    Owned(Owned &&other) noexcept : thing_(other.release()) {}
    // Owners differ only in what the trace shows of the release, so each can take over from any other.
    template <auto Other>
    Owned(Owned<T, Other> &&other) noexcept : thing_(other.release())
    {
    }
    Owned &operator=(Owned other) noexcept
    {
        std::swap(thing_, other.thing_);
        return *this;
    }
    ~Owned() { reset(); }

    // The place for a call's output. What it held before goes.
    T **out()
    {
        reset();
        return &thing_;
    }
    T *get() const { return thing_; }
    T &operator*() const { return *thing_; }
    T *operator->() const { return thing_; }
    explicit operator bool() const { return thing_ != nullptr; }

    void reset() { dispose<Public>(release()); }
    [[nodiscard]] T *release() { return std::exchange(thing_, nullptr); }
    // To a caller's place, if there is one.
    void hand_to(T **place)
    {
        if (place) *place = release();
    }

private:
    T *thing_ = nullptr;
};

// Zeros. Also for a count of 0 there is a block.
template <class T>
T *allocate(std::size_t count = 1)
{
    const bool fits = count <= std::numeric_limits<int32>::max() / sizeof(T);
    void *const block = fits ? tessary_core_calloc(static_cast<int32>(count), sizeof(T)) : nullptr;
    return block ? static_cast<T *>(block) : throw std::bad_alloc();
}

// The elements of an array from outside: none when it isn't there or its count is negative.
template <class T>
std::span<T> elements(T *array, int32 count)
{
    return {array, array ? static_cast<std::size_t>(std::max(count, 0)) : 0};
}

// An array of numbers, texts or records, or of pointers to records, with its count. Public releases one element, or takes the
// whole array and the count.
template <class T, auto Public = nullptr>
class OwnedArray {
public:
    OwnedArray() = default;
    // For one of several arrays that a call counts together. The count has to outlive this.
    explicit OwnedArray(int32 *shared_count) : shared_count_(shared_count) {}
    OwnedArray(OwnedArray &&other) noexcept
        : array_(std::exchange(other.array_, nullptr)), count_(other.count_), shared_count_(other.shared_count_)
    {
    }
    ~OwnedArray() { reset(); }

    // For the body to fill.
    static OwnedArray of_zeros(std::size_t count)
    {
        OwnedArray zeros;
        zeros.array_ = allocate<T>(count);
        zeros.count_ = static_cast<int32>(count);
        return zeros;
    }

    // An element for each item, as make() gives it: a number, or an owner, which is emptied.
    template <class Items, class Make = std::identity>
    static OwnedArray of(Items &&items, Make make = {})
    {
        OwnedArray made = of_zeros(std::size(items));
        for (T *element = made.array_; auto &item : items) {
            if constexpr (std::is_pointer_v<T>)
                *element++ = std::invoke(make, item).release();
            else
                *element++ = std::invoke(make, item);
        }
        return made;
    }

    // The places for a call's outputs. What the array held before goes.
    T **out()
    {
        reset();
        return &array_;
    }
    int32 *count_out() { return shared_count_ ? shared_count_ : &count_; }

    T *get() const { return array_; }
    int32 count() const { return shared_count_ ? *shared_count_ : count_; } // as it came: size() is what may be read
    std::size_t size() const { return items().size(); }
    bool is_whole() const { return std::cmp_equal(size(), count()); } // it has come as it was counted
    T &operator[](std::size_t index) const { return array_[index]; }
    auto begin() const { return items().begin(); }
    auto end() const { return items().end(); }

    void reset()
    {
        if constexpr (std::is_invocable_v<decltype(Public), T *, int32>) {
            if (array_) Public(release(), count());
        } else {
            for (T &element : items()) {
                if constexpr (std::is_pointer_v<T>)
                    dispose<Public>(element);
                else if constexpr (std::is_class_v<T>)
                    release_contents(type_of(&element), &element);
            }
            tessary_core_free(release());
        }
    }
    [[nodiscard]] T *release() { return std::exchange(array_, nullptr); }
    // To those of a caller's places that are there.
    void hand_to(T **place, int32 *count_place = nullptr)
    {
        if (count_place) *count_place = count();
        if (place) *place = release();
    }

private:
    std::span<T> items() const { return elements(array_, count()); }

    T *array_ = nullptr;
    int32 count_ = 0;
    int32 *shared_count_ = nullptr;
};

using Text = Owned<char>;

// With a NUL behind it, whatever bytes it holds.
inline Text new_text(std::string_view text)
{
    Text copy(allocate<char>(text.size() + 1));
    text.copy(copy.get(), text.size());
    return copy;
}

template <class Record>
Owned<Record> new_record()
{
    return Owned<Record>(allocate<Record>());
}

// NULL stays NULL.
inline Text copy_of(const char *text) { return text ? new_text(text) : Text(); }

template <class Record>
requires std::is_class_v<Record> Owned<Record> copy_of(const Record *record)
{
    Owned<Record> copy(static_cast<Record *>(copy_record(type_of(record), record)));
    return copy || !record ? std::move(copy) : throw std::bad_alloc();
}

// To a caller's place, if there is one.
template <class T>
void put(T *place, std::type_identity_t<T> value)
{
    if (place) *place = value;
}

// Sets those of a caller's outputs that are there to NULL or 0.
template <class... T>
void clear(T *...places)
{
    (put(places, {}), ...);
}

} // namespace zorp10
