#include "services/outputs.h"

#include "services/records.h"

namespace zorp10 {
namespace {

char not_set; // its address is the token

bool is_owner(const Item &item) { return item.kind == Kind::text || item.kind == Kind::record; }

// The caller's pointer to what the library allocates for this parameter. NULL: there is none.
void **place_of_allocation(const Operation &operation, const Item &item, const Slot *arguments)
{
    const bool is_allocated = item.shape == Shape::new_array || item.shape == Shape::pointer_to_pointer ||
                              (item.shape == Shape::pointer && is_owner(item));
    return is_output(item) && is_allocated ? argument_of(operation, item, arguments).as<void **>() : nullptr;
}

void release(const Item &item, void *&pointer)
{
    if (item.record)
        release_record(*item.record, pointer);
    else
        tessary_core_free(pointer);
    pointer = nullptr;
}

bool is_incomplete(const RecordType &type, const void *record)
{
    const Values values(type, record);
    return std::ranges::any_of(type.fields, [&](const Item &field) {
        return field.required && values.number(field.count) > 0 && !*static_cast<void *const *>(values.place(field));
    });
}

} // namespace

bool has_incomplete_record(const Operation &operation, const Slot *arguments)
{
    return std::ranges::any_of(operation.parameters, [&](const Item &item) {
        void **const place =
            item.record && item.shape == Shape::pointer ? place_of_allocation(operation, item, arguments) : nullptr;
        return place && *place && is_incomplete(*item.record, *place);
    });
}

void release_outputs(const Operation &operation, const Slot *arguments)
{
    for (const Item &item : operation.parameters) {
        void **const place = place_of_allocation(operation, item, arguments);
        if (!place) continue;
        if (item.shape == Shape::new_array) {
            release_elements(item, *place, 0, count_behind(arguments[item.count]));
            tessary_core_free(std::exchange(*place, nullptr));
        } else {
            release(item, *place);
        }
    }
}

void release_elements(const Item &item, void *array, int32 first, int32 end)
{
    if (!array || !is_owner(item)) return;
    for (std::ptrdiff_t i = first; i < end; ++i) {
        if (item.record_values)
            release_contents(*item.record, static_cast<char *>(array) + i * item.record->size);
        else
            release(item, static_cast<void **>(array)[i]);
    }
}

OutputWatch::OutputWatch(const Operation &operation, const Slot *arguments, bool traced) : given_(arguments)
{
    if (!traced || operation.body == Operation::Body::remote) return;
    for (std::size_t i = 0; i < operation.parameters.size(); ++i) {
        redirected_[i] = arguments[i];
        void **const place = place_of_allocation(operation, operation.parameters[i], arguments);
        if (!place || !*place) continue; // NULL is safe as it is
        watched_[size_] = {place, &not_set};
        redirected_[i] = Slot(&watched_[size_++].stand_in);
    }
}

bool OutputWatch::deliver() const
{
    bool all_were_set = true;
    for (const Watched &output : std::span(watched_.data(), size_)) {
        if (output.stand_in == &not_set)
            all_were_set = false;
        else
            *output.place = output.stand_in;
    }
    return all_were_set;
}

} // namespace zorp10
