/* What a server offers: its features and its options, each a name with a value. They need a connection, but no session.
 * Which ones there are, and what their texts mean, is up to the server.
 *
 * Release each array with freeStringList and *num_features. Any text in it may be NULL. */
#ifndef ZORP10_FEAT_H
#define ZORP10_FEAT_H

#include <zorp10/common.h>

ZORP_BEGIN

ZORP_REMOTE TessaryResult FEAT_getFeatureList(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, features, num_features),
    ZORP_NEW_ARRAY(char *, values, num_features),
    ZORP_OUT int32 *num_features,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult FEAT_getFeatureOptions(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, features, num_features),
    ZORP_NEW_ARRAY(char *, values, num_features),
    ZORP_OUT int32 *num_features,
    ZORP_TICKET);

/* The options with the date on which each one expires, in the server's own form; NULL for one that has none. */
ZORP_REMOTE TessaryResult FEAT_getFeatureOptionsEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW_ARRAY(char *, features, num_features),
    ZORP_NEW_ARRAY(char *, values, num_features),
    ZORP_NEW_ARRAY(char *, expiry_dates, num_features),
    ZORP_OUT int32 *num_features,
    ZORP_TICKET);

/* The value of one feature; release it with tessary_free. The result for an unknown key is the server's. */
ZORP_REMOTE TessaryResult FEAT_getFeatureValue(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *key,
    ZORP_NEW char **value,
    ZORP_TICKET);

/* --- Versions. */

ZORP_VERSION(2, 4) void FEAT_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_REMOTE void FEAT_query_api_version(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
