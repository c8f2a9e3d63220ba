// The bodies of all operations that only copy or release a record: those declared ZORP_COPY and ZORP_RELEASE.
#pragma once

#include "services/records.h"

namespace zorp10 {

// Where a declaration departs from the common answers. Each is named after its mark, in alphabetical order, as the build tool
// writes them.
struct Variant {
    bool keeps_array = false;
    bool keeps_place = false;
    bool one_node = false;
    bool place_optional = false;
};

template <class Record>
TessaryResult copy_body(const RecordType &type, Variant variant, Record **place, const Record *source)
{
    if (!place) return variant.place_optional ? TESSARY_RESULT_OK : TESSARY_RESULT_BAD_PARAM;
    if (!source) {
        if (!variant.keeps_place) *place = nullptr;
        return TESSARY_RESULT_OK;
    }
    *place = static_cast<Record *>(variant.one_node ? copy_node(type, source) : copy_record(type, source));
    return *place ? TESSARY_RESULT_OK : TESSARY_RESULT_SYSTEM_ERROR;
}

inline TessaryResult release_body(const RecordType &type, Variant, void *record)
{
    release_record(type, record);
    return TESSARY_RESULT_OK;
}

template <class Record>
TessaryResult release_body(const RecordType &type, Variant variant, Record **array, int32 count)
{
    for (int32 i = 0; array && i < count; ++i) release_record(type, array[i]);
    if (!variant.keeps_array) tessary_core_free(array);
    return TESSARY_RESULT_OK;
}

// An array that is given by the caller's variable, which keeps its value.
template <class Record>
TessaryResult release_body(const RecordType &type, Variant variant, Record ***array, int32 count)
{
    return release_body(type, variant, array ? *array : nullptr, count);
}

} // namespace zorp10
