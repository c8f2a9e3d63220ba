/* Localisation: the server's texts in the user's language, and conversions of text. The usual course:
 *
 *     LOCL_openSession      for a device, a locale and an encoding
 *     LOCL_cacheStrings     if many texts will be needed
 *     LOCL_getString ...    any number of lookups
 *     LOCL_closeSession
 *
 * Pass the same session record to all of them: a cache belongs to the record's address, and a copy of the record has none.
 * The server's own refusals are the results TESSARY_RESULT_LOCL_..., such as _UNKNOWN_KEY and _INVALID_LOCALE.
 *
 * Sections: Sessions; Lookups; Locales; Encodings; Conversions by the server; Conversions and widths without a server;
 * Versions. */
#ifndef ZORP10_LOCL_H
#define ZORP10_LOCL_H

#include <zorp10/common.h>

ZORP_BEGIN

/* --- Sessions. */

/* Needs no login. The names are the server's: see LOCL_getLocales and LOCL_getEncodings. */
ZORP_CLIENT TessaryResult LOCL_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    const char *locale,
    const char *encoding,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

/* Releases the record's caches, also when the server refuses. If the connection is down already they stay until the record is
 * opened again. No other thread may be using the session. */
ZORP_CLIENT TessaryResult LOCL_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* Prepares for caches ahead of the first session. You needn't call it. It always succeeds, and the handle may be NULL. */
ZORP_LOCAL ZORP_UNCHECKED TessaryResult LOCL_init(ZORP_INOUT TessaryServerHandle *server_handle);

/* --- Lookups. */

/* One text: from the session's cache if that has it, else from the server, whose answer isn't added to the cache. Even a
 * cached text needs a connection that is up. Success may come without a text. A NULL value is -1. */
ZORP_CLIENT TessaryResult LOCL_getString(
    TessarySessionHandle *handle,
    const char *key,
    ZORP_NEW char **value,
    ZORP_TICKET);

/* The text that the key has in this context, else the one that it has without any. The context may be NULL. A server that knows
 * no contexts is asked again, for the key alone. */
ZORP_CLIENT TessaryResult LOCL_getStringWithContext(
    TessarySessionHandle *handle,
    const char *context,
    const char *key,
    ZORP_NEW char **value,
    ZORP_TICKET);

/* Many texts. Entry i of values belongs to key i, and is NULL when there is no text; a key may be NULL. num_keys must not be
 * NULL, and tells the length of values afterwards. Success may come without the list, or with a shorter one.
 *
 * Without a cache this is one request. With one, each key that it lacks is a request of its own, and the result is success even
 * if those fail, as they all do on a server that knows no contexts: their entries are NULL. */
ZORP_CLIENT TessaryResult LOCL_getStrings(
    TessarySessionHandle *handle,
    ZORP_ARRAY(char *, keys, num_keys),
    ZORP_NEW_ARRAY(char *, values, num_keys),
    ZORP_INOUT int32 *num_keys,
    ZORP_TICKET);

/* The same with a context for each key; the array and any of its entries may be NULL. Without a cache, a server that knows no
 * contexts is asked again, for the keys alone. */
ZORP_CLIENT TessaryResult LOCL_getStringsWithContext(
    TessarySessionHandle *handle,
    ZORP_ARRAY(char *, contexts, num_keys),
    ZORP_ARRAY(char *, keys, num_keys),
    ZORP_NEW_ARRAY(char *, values, num_keys),
    ZORP_INOUT int32 *num_keys,
    ZORP_TICKET);

/* All texts of the session, as the server sends them: those with a context under "context_key", then an entry that only
 * separates, with the key "here end the texts that belong to a context", then the others. */
ZORP_REMOTE TessaryResult LOCL_getTree(
    TessarySessionHandle *handle,
    ZORP_NEW_ARRAY(char *, keys, num_keys),
    ZORP_NEW_ARRAY(char *, values, num_keys),
    ZORP_OUT int32 *num_keys,
    ZORP_TICKET);

/* Keeps all texts of the session in memory until it is closed, which spares a remote call for each. They stay as they are when
 * the session gets another locale or encoding: call this again then. The newest cache answers alone, but the older ones keep
 * their memory until the close. A server that sends no texts leaves all as it was. */
ZORP_CLIENT TessaryResult LOCL_cacheStrings(TessarySessionHandle *handle, ZORP_TICKET);

/* --- Locales. Here and for the encodings, the questions need no session. */

/* Those of the localisation service. */
ZORP_REMOTE TessaryResult LOCL_getLocales(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, locales, num_locales),
    ZORP_OUT int32 *num_locales,
    ZORP_TICKET);

/* Those of the server itself. */
ZORP_REMOTE TessaryResult LOCL_getServerLocales(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, locales, num_locales),
    ZORP_OUT int32 *num_locales,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LOCL_getDefaultLocale(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **locale,
    ZORP_TICKET);

/* Whether this holds beyond the session is up to the server. A cache keeps its old texts. */
ZORP_REMOTE TessaryResult LOCL_setDefaultLocale(TessarySessionHandle *handle, const char *locale, ZORP_TICKET);

/* --- Encodings. */

/* The names that sessions and conversions take, such as "ISO8859_1", "UTF8" and "UTF8NOBOM". */
ZORP_REMOTE TessaryResult LOCL_getEncodings(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, encodings, num_encodings),
    ZORP_OUT int32 *num_encodings,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LOCL_getDefaultEncoding(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **encoding,
    ZORP_TICKET);

/* A second call for the same question. A server may lack either, and neither stands in for the other. */
ZORP_REMOTE TessaryResult LOCL_getDefaultEncodingEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **encoding,
    ZORP_TICKET);

/* Both hold for the session. What a format means is up to the server. */
ZORP_REMOTE TessaryResult LOCL_setDefaultEncoding(TessarySessionHandle *handle, const char *encoding, ZORP_TICKET);
ZORP_REMOTE TessaryResult LOCL_setFormat(TessarySessionHandle *handle, const char *format, ZORP_TICKET);

/* --- Conversions by the server. */

/* From one encoding to another, whatever the session's own is. Success may come without a text. */
ZORP_REMOTE TessaryResult LOCL_decodeString(
    TessarySessionHandle *handle,
    const char *input_encoding,
    const char *input_string,
    const char *output_encoding,
    ZORP_NEW char **ouput_string,
    ZORP_TICKET);

/* Many in one request. num_elem tells the length of output_strings afterwards; NULL counts as 0. */
ZORP_REMOTE TessaryResult LOCL_decodeStrings(
    TessarySessionHandle *handle,
    const char *input_encoding,
    ZORP_ARRAY(char *, input_strings, num_elem),
    const char *output_encoding,
    ZORP_NEW_ARRAY(char *, output_strings, num_elem),
    ZORP_INOUT int32 *num_elem,
    ZORP_TICKET);

/* --- Conversions and widths without a server. */

/* Between UTF-8 and UCS-2 with its high bytes first. A byte order mark or a 0 is a character like any other. The sizes
 * count bytes; output_size is only written, and may be NULL. Zeros follow the output; release it with tessary_free. Both
 * always succeed: without input, without memory, and beyond 1,073,741,807 bytes of UTF-8 or 536,870,903 of UCS-2, the
 * output is NULL and its size 0.
 *
 * UTF-8 isn't validated. A byte that starts no complete sequence becomes a 0, and a character above U+FFFF loses all but
 * its low 16 bits. */
ZORP_LOCAL TessaryResult LOCL_UTF8_to_UCS2(
    ZORP_ARRAY(const char, input_string, input_size),
    int32 input_size,
    ZORP_NEW_ARRAY(char, output_string, output_size),
    ZORP_INOUT int32 *output_size);

/* An odd last byte is ignored. Surrogates aren't joined: each becomes three bytes. */
ZORP_LOCAL TessaryResult LOCL_UCS2_to_UTF8(
    ZORP_ARRAY(const char, input_string, input_size),
    int32 input_size,
    ZORP_NEW_ARRAY(char, output_string, output_size),
    ZORP_INOUT int32 *output_size);

/* How many columns a text takes, by Unicode 4.0; *width is -1 if it holds a control character. The text consists of 32-bit
 * characters in the machine's byte order, as a wchar_t string does. It ends at a 0 or after input_size characters; a
 * negative size sets no limit. A NULL text or width gives the result -1. */
ZORP_LOCAL TessaryResult LOCL_wcswidth(
    ZORP_WIDE ZORP_ARRAY(const char, input_string, input_size),
    int32 input_size,
    ZORP_OUT int32 *width);

/* --- Versions. */

ZORP_VERSION(1, 11) void LOCL_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_REMOTE void LOCL_query_api_version(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
