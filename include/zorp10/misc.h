/* The general utilities: the library heap, lists, time and text. Nothing here talks to a server. */
#ifndef ZORP10_MISC_H
#define ZORP10_MISC_H

#include <zorp10/common.h>

ZORP_BEGIN

/* The library heap. Everything that the library hands out lives there; give it back with tessary_free, never with
 * free. */
ZORP_LOCAL void *tessary_malloc(int32 size);
ZORP_LOCAL void *tessary_calloc(int32 nmemb, int32 size);
ZORP_LOCAL void *tessary_realloc(void * ptr, int32 size);
ZORP_LOCAL char *tessary_strdup(const char *input_string);
ZORP_LOCAL void tessary_free(void * ptr);

/* Lists of texts and of attributes. */

/* Releases the texts and the array. */
ZORP_LOCAL void freeStringList(ZORP_ARRAY(char *, strings, num_strings), int32 num_strings);

/* Releases the list itself and all that it holds, nested lists too. */
ZORP_RELEASE void freeTessaryAttributes(TessaryAttributes *attr);

/* Stores a copy that shares nothing with its source. What *dest held before isn't released; set it to NULL or to a
 * list. */
ZORP_COPY void duplicateTessaryAttributes(ZORP_INOUT TessaryAttributes **dest, TessaryAttributes *source);

/* Sets the first entry with this key, or appends one. */
ZORP_LOCAL void tessary_update_attribute(
    TessaryAttributes *attrs,
    const char *key,
    const char *value,
    boolean locked);

/* Time. Both texts read like "Thu Jan  1 01:00:00 1970", in local time. */

/* t counts seconds since 1970-01-01 00:00 UTC. */
ZORP_LOCAL void tessary_intTimeToString(int64 t, ZORP_NEW char **strOut);

/* strIn holds seconds, then perhaps ':' and microseconds, which keep_usec keeps. NULL when it can't be read. */
ZORP_LOCAL void tessary_stringTimeToString(const char *strIn, boolean keep_usec, ZORP_NEW char **strOut);

/* Texts. */

/* NULL for a value without a name. */
ZORP_LOCAL void tessary_getResultName(TessaryResult err, ZORP_NEW char **resultName);

/* These two convert size bytes in place. */
ZORP_LOCAL void tessary_macromanToAnsi(ZORP_INOUT ZORP_BOUND(size) char *buf, int64 size);
ZORP_LOCAL void tessary_ansiToMacroman(ZORP_INOUT ZORP_BOUND(size) char *buf, int64 size);
ZORP_LOCAL void tessary_hexify(ZORP_NEW char **result, ZORP_ARRAY(const uint8, source, length), int32 length);
ZORP_LOCAL void tessary_unhexify(ZORP_NEW_ARRAY(uint8, result, length), ZORP_OUT int32 *length, const char *source);

/* NULL sorts behind every text. The letters A to Z count as a to z. */
ZORP_PLAIN int32 nullok_strcasecmp(const char *a, const char *b);
ZORP_PLAIN int32 tessary_tolower(int32 value);
ZORP_PLAIN int32 tessary_toupper(int32 value);

/* One line for each message in attrs, the subattributes of the exception topkey, in the words of the session's
 * locale. A message has the key "text key,source key {parameter}..." with up to four parameters, and the value "count,first
 * location"; other entries are skipped. Where the session has no text, or is NULL, the keys stand in its place, in the layout
 * "msg(%s) src(%s) count(%d) first_loc(%d)". Lines are cut at 255 bytes. Release the report with tessary_free. */
ZORP_LOCAL void process_exception_subattributes(
    TessaryAttributes *attrs,
    const char *topkey,
    TessarySessionHandle *locl,
    ZORP_NEW char **output_buf);

/* The core library beneath. */
#define TESSARY_VERSION_SIZE 64 /* the room that get_tessary_version needs */

ZORP_LOCAL void get_tessary_version(ZORP_OUT ZORP_SIZE(TESSARY_VERSION_SIZE) char *version);

/* The callback gets each line of the core's debug trace, and local_state. */
ZORP_LOCAL void tessary_setTraceHook(void (*callback)(char *, void *), void * local_state);

/* The callback gets the expression, the file and the line of a failed internal check. */
ZORP_LOCAL void tessary_set_assert_callback(void (*callback)(char*,char*,int) );

ZORP_LOCAL void tessary_load(void);
ZORP_LOCAL void tessary_unload(void);

/* Does nothing. It stays for applications that call it. */
ZORP_LOCAL void avoid_broken_winsock_select(void);

/* The interface's version. */
ZORP_VERSION(1, 5) void MISC_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
