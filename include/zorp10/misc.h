#ifndef ZORP10_MISC_H
#define ZORP10_MISC_H

#include <zorp10/common.h>

ZORP_BEGIN

ZORP_VERSION(1, 5) void MISC_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_LOCAL void *tessary_malloc(int32 size);

ZORP_LOCAL void *tessary_calloc(int32 nmemb, int32 size);

ZORP_LOCAL void *tessary_realloc(void * ptr, int32 size);

ZORP_LOCAL char *tessary_strdup(char *input_string);

ZORP_LOCAL void tessary_free(void * ptr);

ZORP_LOCAL void freeStringList(ZORP_ARRAY(char *, strings, num_strings), int32 num_strings);

ZORP_LOCAL void freeTessaryAttributes(TessaryAttributes *attr);

ZORP_LOCAL void duplicateTessaryAttributes(ZORP_INOUT TessaryAttributes **dest, TessaryAttributes *source);

ZORP_LOCAL void tessary_update_attribute(TessaryAttributes *attrs, char *key, char *value, boolean locked);

ZORP_LOCAL void tessary_intTimeToString(int64 t, ZORP_NEW char **strOut);

ZORP_LOCAL void tessary_stringTimeToString(char *strIn, boolean keep_usec, ZORP_NEW char **strOut);

ZORP_LOCAL void tessary_getResultName(TessaryResult err, ZORP_NEW char **resultName);

ZORP_LOCAL void tessary_macromanToAnsi(ZORP_INOUT char *buf, int64 size);

ZORP_LOCAL void tessary_ansiToMacroman(ZORP_INOUT char *buf, int64 size);

ZORP_LOCAL void tessary_hexify(ZORP_NEW char **result, ZORP_ARRAY(uint8, source, length), int32 length);

ZORP_LOCAL void tessary_unhexify(ZORP_NEW_ARRAY(uint8, result, length), ZORP_OUT int32 *length, char *source);

ZORP_LOCAL void tessary_setTraceHook(void (*callback)(char *, void *), void * local_state);

ZORP_LOCAL void tessary_set_assert_callback(void (*callback)(char*,char*,int));

ZORP_LOCAL void tessary_load(void);

ZORP_LOCAL void tessary_unload(void);

ZORP_LOCAL void avoid_broken_winsock_select(void);

ZORP_LOCAL void get_tessary_version(ZORP_OUT ZORP_SIZE(64) char *version);

ZORP_LOCAL int32 tessary_tolower(void);

ZORP_LOCAL int32 tessary_toupper(void);

ZORP_LOCAL int32 nullok_strcasecmp(void);

ZORP_LOCAL void process_exception_subattributes(
    TessaryAttributes *attrs,
    char *topkey,
    TessarySessionHandle *locl,
    ZORP_NEW char **output_buf);

ZORP_END

#endif
