#include "services/text_outputs.h"

#include "services/outputs.h"

namespace zorp10 {
namespace {

bool is_buffer_array(const Item &item) { return item.shape == Shape::array && item.kind == Kind::text && item.way == Way::out; }
bool takes_text(const Item &item) { return item.shape == Shape::buffer || is_buffer_array(item); }

void copy_text(char *to, const char *text, int32 size)
{
    if (size <= 0) return;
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

// Calls visit(parameter, the caller's buffer, the text that came for it or NULL).
template <class Visitor>
void TextOutputs::visit_texts(Visitor visit) const
{
    for (std::size_t i = 0; used_ != given_ && i < operation_.parameters.size(); ++i) {
        const Item &item = operation_.parameters[i];
        if (!takes_text(item) || !given_[i].as<void *>()) continue;
        if (item.shape == Shape::buffer) {
            visit(item, given_[i].as<char *>(), static_cast<const char *>(texts_[i]));
            continue;
        }
        char **const from = static_cast<char **>(texts_[i]);
        for (int32 n = 0; n < delivered(); ++n)
            if (char *const to = given_[i].as<char **>()[n]) visit(item, to, from ? from[n] : nullptr);
    }
}

bool TextOutputs::fit() const
{
    bool all_fit = true;
    visit_texts([&](const Item &item, char *, const char *text) {
        if (item.whole && text && std::strlen(text) >= static_cast<std::size_t>(item.size)) all_fit = false;
    });
    return all_fit;
}

void TextOutputs::deliver()
{
    visit_texts([](const Item &item, char *to, const char *text) { copy_text(to, text, item.size); });
    if (counter_ < 0) return;
    // The caller will not learn of what lies behind its count.
    for (const Item &item : operation_.parameters)
        if (item.count == counter_ && item.shape == Shape::new_array)
            if (void **const array = argument_of(operation_, item, given_).as<void **>())
                release_elements(item, *array, delivered(), count_);
    if (auto *const count = given_[counter_].as<int32 *>()) *count = delivered();
}

} // namespace zorp10
