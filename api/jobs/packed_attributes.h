// The two texts in which job messages carry attributes.
//
// A packed list is a row of texts, each with its NUL. The empty text is the empty list. An entry is its key, its value and
// three markers: "L" locked or "U" not; "S" with a nested list behind it or "T" without; "P" with the rest of its own list
// behind it or "N" at the end. "S" with the empty list turns an empty value into none.
//
// A single change is a path of keys and a value. Then may follow: the device's index as a text; one byte, '0' for "no value";
// and, with the separator 5, a key and a value for each level of the path.
#pragma once

#include "api/shared/attributes.h"

namespace zorp10 {

inline constexpr std::string_view device_index_key = "device index";

// The last entry that names a device counts. Without one the index stays.
void take_device_index(const TessaryAttributes *list, int32 &device_index);

// Both read no further than the bytes reach, and throw std::length_error at more than 64 levels.
// A list that is cut keeps the entries that came as far as their first marker. NULL: it has none.
AttributeList unpack_list(std::string_view bytes);
// A chain of lists with one entry each. NULL: the path or the value is cut.
AttributeList unpack_change(std::string_view bytes, char separator, int32 locked, int32 &device_index);

} // namespace zorp10

ZORP_BEGIN

// An entry of a packed list on its way into an attribute list.
struct PackedAttribute {
    char *key;
    char *value;
    int32 locked;
    PackedAttribute *nested;
    PackedAttribute *next;
};

// The same decoders as the library exports them. Those of a list aren't told its length, so it has to be whole. Without memory
// or at too many levels they give NULL, and 0 bytes.
TessaryAttributes *tessary_unpack_attributes(const char *packed, int32 *device_index);
int32 tessary_tally_and_unpack_vkt_attributes(const char *packed, PackedAttribute **first); // gives the bytes that it has read
TessaryAttributes *tessary_vkt_createAttributes(const PackedAttribute *first);
void vkt_free_attributes(PackedAttribute *first, int32 with_following);

// A depth above 0 says that the path is the rest of one, so the values of the levels are left to the caller.
TessaryAttributes *tessary_unpack_attribute(const char *change, int32 length, signed char separator, int32 locked,
                                            int32 *device_index, int32 depth, const char **level_values);

ZORP_END
