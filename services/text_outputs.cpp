#include "services/text_outputs.h"

#include "services/records.h"

namespace zorp10 {
namespace {

bool is_buffer_array(const Item &item) { return item.shape == Shape::array && item.kind == Kind::text && item.way == Way::out; }
bool takes_text(const Item &item) { return item.shape == Shape::buffer || is_buffer_array(item); }

void copy_text(char *to, const char *text, int32 size)
{
    if (!to || size <= 0) return;
    const std::size_t length = text ? std::min(std::strlen(text), static_cast<std::size_t>(size) - 1) : 0;
    if (length) std::memcpy(to, text, length);
    to[length] = '\0';
}

} // namespace

TextOutputs::TextOutputs(const Operation &operation, const Slot *arguments)
    : operation_(operation), given_(arguments), used_(arguments)
{
    if (std::ranges::none_of(operation.parameters, takes_text)) return;
    texts_.fill(nullptr);
    std::copy_n(arguments, operation.parameters.size(), redirected_.begin());
    used_ = redirected_.data();
    for (std::size_t i = 0; i < operation.parameters.size(); ++i) {
        const Item &item = operation.parameters[i];
        if (!takes_text(item)) continue;
        redirected_[i] = Slot(&texts_[i]);
        if (item.shape == Shape::array) count_with(item.count);
    }
}

TextOutputs::~TextOutputs()
{
    for (std::size_t i = 0; used_ != given_ && i < operation_.parameters.size(); ++i) {
        if (is_buffer_array(operation_.parameters[i]))
            for (int32 n = 0; texts_[i] && n < count_; ++n) tessary_core_free(static_cast<char **>(texts_[i])[n]);
        tessary_core_free(texts_[i]);
    }
}

// The server's count may exceed the room that the caller has, so it goes here first.
void TextOutputs::count_with(int8 counter)
{
    counter_ = counter;
    count_ = capacity_ = std::max(0, count_behind(given_[counter]));
    redirected_[counter] = Slot(&count_);
}

void TextOutputs::deliver()
{
    if (used_ == given_) return;
    const int32 delivered = std::min(count_, capacity_);
    for (std::size_t i = 0; i < operation_.parameters.size(); ++i) {
        const Item &item = operation_.parameters[i];
        if (item.shape == Shape::buffer) {
            copy_text(given_[i].as<char *>(), static_cast<char *>(texts_[i]), item.size);
        } else if (is_buffer_array(item)) {
            char **const from = static_cast<char **>(texts_[i]);
            char **const to = given_[i].as<char **>();
            for (int32 n = 0; from && to && n < delivered; ++n) copy_text(to[n], from[n], item.size);
        } else if (counter_ >= 0 && item.count == counter_ && item.shape == Shape::new_array) {
            drop_surplus(item, given_[i].as<void ***>(), delivered);
        }
    }
    if (counter_ >= 0 && given_[counter_].as<int32 *>()) *given_[counter_].as<int32 *>() = delivered;
}

// Frees what the caller will not learn of, because its count ends before.
void TextOutputs::drop_surplus(const Item &item, void ***array, int32 delivered) const
{
    const bool holds_pointers = item.kind == Kind::text || (item.kind == Kind::record && !item.record_values);
    if (!array || !*array || !holds_pointers) return;
    for (int32 i = std::max(0, delivered); i < count_; ++i) {
        void *&element = (*array)[i];
        if (item.record)
            release_record(*item.record, element);
        else
            tessary_core_free(element);
        element = nullptr;
    }
}

} // namespace zorp10
