// Plain functions over attribute lists that the library exports. Its own bodies use api/shared/attributes.h.
#pragma once

#include <zorp10/common.h>

ZORP_BEGIN

// All four look for the first entry with the key. A NULL list has none, and a NULL key matches nothing.
int32 jobm_find_attr_index(TessaryAttributes *list, const char *key);   // -1: none
char *jobm_find_attr_val(TessaryAttributes *list, const char *key);     // the list's own text
int32 find_key(TessaryAttributes *list, const char *key, char **value); // 1: found, and a copy is stored if there is a place
TessaryAttributes *jobm_find_subattrs(TessaryAttributes *list, const char *key); // the entry's own nested list

// A list with all four arrays and nothing in them. NULL: the count is negative, or there is no memory.
TessaryAttributes *create_blank_attr(int32 count);

ZORP_END
