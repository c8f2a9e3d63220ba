/* Utilities: releasing what other operations hand out, attribute lists, times and texts, and hooks for debugging. None of them
 * needs a connection or has a result: a failure shows as NULL. Release the texts and bytes that they make with tessary_free. */
#ifndef ZORP10_MISC_H
#define ZORP10_MISC_H

#include <zorp10/common.h>

ZORP_BEGIN

/* --- The library's heap. All that the library hands out lives there, and so must all that it is to change or release. */

/* Like their namesakes in C, but tessary_realloc never releases a block, not even for the size 0. A negative size gives NULL,
 * and so does the copy of NULL. */
ZORP_LOCAL void *tessary_malloc(int32 size);
ZORP_LOCAL void *tessary_calloc(int32 nmemb, int32 size);
ZORP_LOCAL void *tessary_realloc(void * ptr, int32 size);
ZORP_LOCAL char *tessary_strdup(const char *input_string);
ZORP_LOCAL void tessary_free(void * ptr);

/* --- Lists of texts and of attributes. */

/* Releases the texts and the array. The array and any of its texts may be NULL. */
ZORP_LOCAL void freeStringList(ZORP_ARRAY(char *, strings, num_strings), int32 num_strings);

/* Releases the list itself and all that it holds, nested lists too. */
ZORP_RELEASE void freeTessaryAttributes(TessaryAttributes *attr);

/* Copies the list at every depth. Set *dest to NULL first. */
ZORP_COPY void duplicateTessaryAttributes(ZORP_INOUT TessaryAttributes **dest, TessaryAttributes *source);

/* Gives the first entry with exactly this key a copy of value, which may be NULL, or appends such an entry. An entry keeps its
 * nested list. The list's arrays may move, and without memory nothing is set. To build a list, begin with
 * tessary_calloc(1, sizeof(TessaryAttributes)). */
ZORP_LOCAL void tessary_update_attribute(
    TessaryAttributes *attrs,
    const char *key,
    const char *value,
    boolean locked);

/* --- Times. Both texts read like "Thu Jan  1 01:00:00 1970": in this machine's time zone, and always in English. */

/* t counts seconds since 1970-01-01 00:00 UTC. NULL beyond the year 9999. */
ZORP_LOCAL void tessary_intTimeToString(int64 t, ZORP_NEW char **strOut);

/* strIn holds such seconds, then perhaps ':' and microseconds; whatever follows a '_' is ignored. With keep_usec the time
 * reads like "01:00:00.000005". NULL when strIn doesn't begin with a digit. */
ZORP_LOCAL void tessary_stringTimeToString(const char *strIn, boolean keep_usec, ZORP_NEW char **strOut);

/* --- Texts. */

/* Such as "TESSARY_RESULT_BUSY". NULL for a value without a name. */
ZORP_LOCAL void tessary_getResultName(TessaryResult err, ZORP_NEW char **resultName);

/* Convert size bytes in place, between the character sets MacRoman and Windows-1252. Not every character survives the way
 * there and back. */
ZORP_LOCAL void tessary_macromanToAnsi(ZORP_INOUT ZORP_BOUND(size) char *buf, int64 size);
ZORP_LOCAL void tessary_ansiToMacroman(ZORP_INOUT ZORP_BOUND(size) char *buf, int64 size);

/* Two upper-case hexadecimal digits for each byte. No bytes give NULL. */
ZORP_LOCAL void tessary_hexify(ZORP_NEW char **result, ZORP_ARRAY(const uint8, source, length), int32 length);

/* The way back, from digits of either case; an odd last one is ignored. A pair from which no number can be read gives NULL and
 * 0 for the whole text, but one like "1z" passes as 1. */
ZORP_LOCAL void tessary_unhexify(ZORP_NEW_ARRAY(uint8, result, length), ZORP_OUT int32 *length, const char *source);

/* Only the letters A to Z have a case here, whatever the locale. In the comparison NULL sorts behind every text. */
ZORP_PLAIN int32 nullok_strcasecmp(const char *a, const char *b);
ZORP_PLAIN int32 tessary_tolower(int32 value);
ZORP_PLAIN int32 tessary_toupper(int32 value);

/* Makes a report for people of an exception attribute: topkey is its key, attrs its nested list, locl a session of locl.h.
 * Each message becomes a line of at most 255 bytes in the session's language, and without messages the report is empty. Texts
 * that the session hasn't cached are fetched from its server.
 *
 * A message has the key "text key,source key {parameter}..." with up to four parameters, and the value "count,first location";
 * other entries are skipped. Where the session has no text, or is NULL, the keys stand in its place, in the layout
 * "msg(%s) src(%s) count(%d) first_loc(%d)". */
ZORP_LOCAL void process_exception_subattributes(
    TessaryAttributes *attrs,
    const char *topkey,
    TessarySessionHandle *locl,
    ZORP_NEW char **output_buf);

/* --- The core library beneath this one. */

#define TESSARY_VERSION_SIZE 64

/* Its version, such as "R3.6.043". With a core of another version than it was built for, this library ends the process as
 * soon as it is loaded. */
ZORP_LOCAL void get_tessary_version(ZORP_OUT ZORP_SIZE(TESSARY_VERSION_SIZE) char *version);

/* The library's warnings and debug lines go to standard error. This gives them to the callback instead, each with local_state,
 * on whichever thread writes them; NULL undoes it. The call trace and a few fixed messages don't pass here. */
ZORP_LOCAL void tessary_setTraceHook(void (*callback)(char *, void *), void * local_state);

/* The callback gets the expression, the file and the line of a failed internal check. */
ZORP_LOCAL void tessary_set_assert_callback(void (*callback)(char*,char*,int) );

/* No application needs these three: the library is ready once it is loaded, and its idle threads end by themselves. */
ZORP_LOCAL void tessary_load(void);
ZORP_LOCAL void tessary_unload(void);
ZORP_LOCAL void avoid_broken_winsock_select(void);

/* --- Versions. */

ZORP_VERSION(1, 5) void MISC_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
