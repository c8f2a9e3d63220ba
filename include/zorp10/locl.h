/* Localisation: the server's texts in the user's language, and conversions of text. */
#ifndef ZORP10_LOCL_H
#define ZORP10_LOCL_H

#include <zorp10/common.h>

ZORP_BEGIN

/* Sessions, each for one device, locale and encoding. */
ZORP_CLIENT TessaryResult LOCL_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 device_index,
    const char *locale,
    const char *encoding,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult LOCL_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* Optional: makes the lock of the caches ahead of the first session. */
ZORP_LOCAL ZORP_UNCHECKED TessaryResult LOCL_init(ZORP_INOUT TessaryServerHandle *server_handle);

/* Texts by key, alone or within a context. */
ZORP_CLIENT TessaryResult LOCL_getString(
    TessarySessionHandle *handle,
    const char *key,
    ZORP_NEW char **value,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult LOCL_getStringWithContext(
    TessarySessionHandle *handle,
    const char *context,
    const char *key,
    ZORP_NEW char **value,
    ZORP_TICKET);

/* Entry i of values belongs to key i, and is NULL when there is no text. */
ZORP_CLIENT TessaryResult LOCL_getStrings(
    TessarySessionHandle *handle,
    ZORP_ARRAY(char *, keys, num_keys),
    ZORP_NEW_ARRAY(char *, values, num_keys),
    ZORP_INOUT int32 *num_keys,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult LOCL_getStringsWithContext(
    TessarySessionHandle *handle,
    ZORP_ARRAY(char *, contexts, num_keys),
    ZORP_ARRAY(char *, keys, num_keys),
    ZORP_NEW_ARRAY(char *, values, num_keys),
    ZORP_INOUT int32 *num_keys,
    ZORP_TICKET);

/* All texts of the session. */
ZORP_REMOTE TessaryResult LOCL_getTree(
    TessarySessionHandle *handle,
    ZORP_NEW_ARRAY(char *, keys, num_keys),
    ZORP_NEW_ARRAY(char *, values, num_keys),
    ZORP_OUT int32 *num_keys,
    ZORP_TICKET);

/* Keeps all texts of the session in memory, which spares a remote call for each. */
ZORP_CLIENT TessaryResult LOCL_cacheStrings(TessarySessionHandle *handle, ZORP_TICKET);

/* Locales. */
ZORP_REMOTE TessaryResult LOCL_getLocales(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, locales, num_locales),
    ZORP_OUT int32 *num_locales,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LOCL_getServerLocales(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, locales, num_locales),
    ZORP_OUT int32 *num_locales,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LOCL_getDefaultLocale(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **locale,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LOCL_setDefaultLocale(TessarySessionHandle *handle, const char *locale, ZORP_TICKET);

/* Encodings. */
ZORP_REMOTE TessaryResult LOCL_getEncodings(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, encodings, num_encodings),
    ZORP_OUT int32 *num_encodings,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LOCL_getDefaultEncoding(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **encoding,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LOCL_getDefaultEncodingEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **encoding,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LOCL_setDefaultEncoding(TessarySessionHandle *handle, const char *encoding, ZORP_TICKET);
ZORP_REMOTE TessaryResult LOCL_setFormat(TessarySessionHandle *handle, const char *format, ZORP_TICKET);

/* Conversions by the server. */
ZORP_REMOTE TessaryResult LOCL_decodeString(
    TessarySessionHandle *handle,
    const char *input_encoding,
    const char *input_string,
    const char *output_encoding,
    ZORP_NEW char **ouput_string,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult LOCL_decodeStrings(
    TessarySessionHandle *handle,
    const char *input_encoding,
    ZORP_ARRAY(char *, input_strings, num_elem),
    const char *output_encoding,
    ZORP_NEW_ARRAY(char *, output_strings, num_elem),
    ZORP_INOUT int32 *num_elem,
    ZORP_TICKET);

/* Conversions without a server. UCS-2 text has its high bytes first. The sizes of both conversions count bytes. */
ZORP_LOCAL TessaryResult LOCL_UTF8_to_UCS2(
    ZORP_ARRAY(const char, input_string, input_size),
    int32 input_size,
    ZORP_NEW_ARRAY(char, output_string, output_size),
    ZORP_INOUT int32 *output_size);

ZORP_LOCAL TessaryResult LOCL_UCS2_to_UTF8(
    ZORP_ARRAY(const char, input_string, input_size),
    int32 input_size,
    ZORP_NEW_ARRAY(char, output_string, output_size),
    ZORP_INOUT int32 *output_size);

/* How many columns a text takes. input_size counts its characters, of 32 bits each. */
ZORP_LOCAL TessaryResult LOCL_wcswidth(
    ZORP_WIDE ZORP_ARRAY(const char, input_string, input_size),
    int32 input_size,
    ZORP_OUT int32 *width);

/* The interface's version, the library's and the server's. */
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
