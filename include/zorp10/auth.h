/* Users and what they may do: passwords, classes and access rights, and the server's directory of users, groups, scopes
 * and rights. */
#ifndef ZORP10_AUTH_H
#define ZORP10_AUTH_H

#include <zorp10/common.h>

ZORP_BEGIN

typedef struct TessaryAuthEvent TessaryAuthEvent;

/* The kinds of directory entries. A name and a kind together name one entry. */
typedef enum TessaryAuthType ZORP_INT32_ENUM {
    TESSARY_AUTH_TYPE_NONE = 0,
    TESSARY_AUTH_TYPE_USER = 1,
    TESSARY_AUTH_TYPE_GROUP = 2,
    TESSARY_AUTH_TYPE_SCOPE = 3,
    TESSARY_AUTH_TYPE_RIGHT = 4,
    TESSARY_AUTH_TYPE_LDAP = 5,
    TESSARY_AUTH_TYPE_SSO = 6,
    TESSARY_AUTH_TYPE_MAX = 7
} TessaryAuthType;
ZORP_LOOKUPS(TessaryAuthType);

typedef enum TessaryAuthFlag ZORP_INT32_ENUM {
    TESSARY_AUTH_FLAG_OPEN = 0,
    TESSARY_AUTH_FLAG_LOCKED = 1,
    TESSARY_AUTH_FLAG_DEFAULT = 2,
    TESSARY_AUTH_FLAG_INVISIBLE = 4
} TessaryAuthFlag;
ZORP_LOOKUPS(TessaryAuthFlag);

typedef enum TessaryAuthEventType ZORP_INT32_ENUM {
    TESSARY_AUTH_EVENT_TYPE_NEW = 0,
    TESSARY_AUTH_EVENT_TYPE_CHANGED = 1,
    TESSARY_AUTH_EVENT_TYPE_DELETED = 2,
    TESSARY_AUTH_EVENT_TYPE_ITEM_ADDED = 3,
    TESSARY_AUTH_EVENT_TYPE_ITEM_REMOVED = 4
} TessaryAuthEventType;
ZORP_LOOKUPS(TessaryAuthEventType);

/* A directory entry has changed. The record is only lent to the callback. */
struct TessaryAuthEvent {
    TessaryAuthEventType event_type;
    TessaryAuthType auth_type;
    TessaryAttributes *new_record; /* its attributes, or the item that was added or removed */
    char *name;
    ZORP_ORIGINAL TessaryServerHandle *server_handle;
};

/* Sessions. They log in as the connection's user. */
ZORP_CLIENT TessaryResult AUTH_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult AUTH_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* Passwords. */
ZORP_REMOTE ZORP_VERDICT TessaryResult AUTH_verifyPassword(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_CREDENTIAL const char *username,
    ZORP_MASKED ZORP_CREDENTIAL const char *password,
    ZORP_TICKET);

ZORP_REMOTE ZORP_VERDICT TessaryResult AUTH_verifyPasswordUTF8(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_CREDENTIAL const char *username,
    ZORP_MASKED ZORP_CREDENTIAL const char *password,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_getPassword(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_CREDENTIAL const char *username,
    ZORP_NEW ZORP_MASKED ZORP_CREDENTIAL char **password,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_setPassword(
    TessarySessionHandle *handle,
    ZORP_CREDENTIAL const char *username,
    ZORP_MASKED ZORP_CREDENTIAL const char *password,
    ZORP_TICKET);

/* Whether a new password is good enough: 8 to 15 characters (UTF-8) that aren't all the same. Needs no server. */
ZORP_LOCAL TessaryResult AUTH_analyzePassword(ZORP_MASKED const char *password);

/* By the server's own rule. A server without one takes every password. The password travels plain unless the
 * connection is encrypted (INIT_encrypt) or has TLS. */
ZORP_CLIENT TessaryResult AUTH_analyzePasswordEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_MASKED const char *password,
    ZORP_TICKET);

ZORP_REMOTE ZORP_VERDICT ZORP_ROOM TessaryResult AUTH_needPassword(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_REQUIRED ZORP_CREDENTIAL ZORP_ARRAY(char *, usernames, num_users),
    ZORP_OUT ZORP_REQUIRED ZORP_ARRAY(boolean, needs_password, num_users),
    ZORP_INOUT ZORP_REQUIRED int32 *num_users,
    ZORP_TICKET);

/* Users and classes. The caller provides the texts: 256 bytes for each name and short description, 1024 for a long one.
 * *num_users and *num_classes are the room in the arrays, then the number of entries that came. */
ZORP_CLIENT TessaryResult AUTH_getNumUsers(TessarySessionHandle *handle, ZORP_OUT int32 *num_users, ZORP_TICKET);

ZORP_REMOTE ZORP_ROOM TessaryResult AUTH_getUserList(
    TessarySessionHandle *handle,
    ZORP_OUT ZORP_SIZE(256) ZORP_REQUIRED ZORP_CREDENTIAL ZORP_ARRAY(char *, usernames, num_users),
    ZORP_INOUT int32 *num_users,
    ZORP_TICKET);

ZORP_REMOTE ZORP_ROOM TessaryResult AUTH_getUserListByClass(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *classname,
    ZORP_OUT ZORP_SIZE(256) ZORP_REQUIRED ZORP_CREDENTIAL ZORP_ARRAY(char *, usernames, num_users),
    ZORP_INOUT int32 *num_users,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult AUTH_getNumClasses(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *num_classes,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_getClassInfo(
    ZORP_INOUT TessaryServerHandle *server_handle,
    int32 class_index,
    ZORP_OUT ZORP_SIZE(256) char *classname,
    ZORP_OUT ZORP_SIZE(256) char *short_description,
    ZORP_OUT ZORP_SIZE(1024) char *long_description,
    ZORP_TICKET);

ZORP_REMOTE ZORP_ROOM TessaryResult AUTH_getClassInfoAll(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT ZORP_SIZE(256) ZORP_REQUIRED ZORP_ARRAY(char *, classes, num_classes),
    ZORP_OUT ZORP_SIZE(256) ZORP_REQUIRED ZORP_ARRAY(char *, short_descriptions, num_classes),
    ZORP_OUT ZORP_SIZE(1024) ZORP_REQUIRED ZORP_ARRAY(char *, long_descriptions, num_classes),
    ZORP_INOUT int32 *num_classes,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_createUser(
    TessarySessionHandle *handle,
    ZORP_CREDENTIAL const char *username,
    ZORP_MASKED ZORP_CREDENTIAL const char *password,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_deleteUser(TessarySessionHandle *handle, ZORP_CREDENTIAL const char *username, ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_createClass(
    TessarySessionHandle *handle,
    const char *classname,
    const char *short_description,
    const char *long_description,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_deleteClass(TessarySessionHandle *handle, const char *classname, ZORP_TICKET);

/* Whether a user is allowed a class on a device. *allowed is 0 unless the server says otherwise. */
ZORP_REMOTE ZORP_VERDICT TessaryResult AUTH_checkAccessByName(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *classname,
    ZORP_CREDENTIAL const char *username,
    ZORP_OUT ZORP_REQUIRED boolean *allowed,
    ZORP_TICKET);

ZORP_REMOTE ZORP_VERDICT TessaryResult AUTH_checkAccessByIndex(
    TessarySessionHandle *handle,
    int32 device_index,
    int32 class_index,
    ZORP_CREDENTIAL const char *username,
    ZORP_OUT ZORP_REQUIRED boolean *allowed,
    ZORP_TICKET);

/* *num_classes is the room in allowed, then the number of entries that came. */
ZORP_REMOTE ZORP_VERDICT ZORP_ROOM TessaryResult AUTH_checkAccessAll(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_CREDENTIAL const char *username,
    ZORP_OUT ZORP_REQUIRED ZORP_ARRAY(boolean, allowed, num_classes),
    ZORP_INOUT ZORP_REQUIRED int32 *num_classes,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_setAccessByName(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *classname,
    ZORP_CREDENTIAL const char *username,
    boolean allowed,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_setAccessByIndex(
    TessarySessionHandle *handle,
    int32 device_index,
    int32 class_index,
    ZORP_CREDENTIAL const char *username,
    boolean allowed,
    ZORP_TICKET);

/* The directory: entries, and which entry holds which. */
ZORP_REMOTE TessaryResult AUTH_create(
    TessarySessionHandle *handle,
    const char *name,
    TessaryAuthType type,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_delete(
    TessarySessionHandle *handle,
    const char *name,
    TessaryAuthType type,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_add(
    TessarySessionHandle *handle,
    const char *dst_name,
    TessaryAuthType dst_type,
    const char *src_name,
    TessaryAuthType src_type,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_remove(
    TessarySessionHandle *handle,
    const char *dst_name,
    TessaryAuthType dst_type,
    const char *src_name,
    TessaryAuthType src_type,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_clear(
    TessarySessionHandle *handle,
    const char *dst_name,
    TessaryAuthType dst_type,
    TessaryAuthType src_type,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_replace(
    TessarySessionHandle *handle,
    const char *name,
    TessaryAuthType type,
    ZORP_ARRAY(char *, replace_names, num_elements),
    ZORP_ARRAY(TessaryAuthType, replace_types, num_elements),
    int32 num_elements,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_list(
    TessarySessionHandle *handle,
    const char *name_mask,
    TessaryAuthType name_type,
    const char *container_name,
    TessaryAuthType container_type,
    ZORP_NEW_ARRAY(char *, matched_names, num_matched),
    ZORP_OUT int32 *num_matched,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_query(
    TessarySessionHandle *handle,
    const char *name_mask,
    TessaryAuthType name_type,
    const char *query_string,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_getAttributes(
    TessarySessionHandle *handle,
    const char *name,
    TessaryAuthType type,
    ZORP_NEW TessaryAttributes **attrs,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_setAttributes(
    TessarySessionHandle *handle,
    const char *name,
    TessaryAuthType type,
    TessaryAttributes *attrs,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_addAndCreateWithAttributes(
    TessarySessionHandle *handle,
    const char *dst_auth_id,
    TessaryAuthType dst_auth_type,
    const char *src_auth_id,
    TessaryAuthType src_auth_type,
    TessaryAttributes *attr,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_replaceAndCreateWithAttributes(
    TessarySessionHandle *handle,
    const char *name,
    TessaryAuthType type,
    ZORP_ARRAY(char *, replace_names, num_elements),
    ZORP_ARRAY(TessaryAuthType, replace_types, num_elements),
    ZORP_ARRAY(TessaryAttributes *, attr, num_elements),
    int32 num_elements,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_listWithAttributes(
    TessarySessionHandle *handle,
    const char *name_mask,
    TessaryAuthType name_type,
    const char *container_name,
    TessaryAuthType container_type,
    ZORP_NEW_ARRAY(char *, matched_names, num_matched),
    ZORP_NEW_ARRAY(TessaryAuthType, matched_types, num_matched),
    ZORP_NEW_ARRAY(TessaryAttributes *, attributes, num_matched),
    ZORP_OUT int32 *num_matched,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_listWithSelectedAttributes(
    TessarySessionHandle *handle,
    const char *name_mask,
    TessaryAuthType name_type,
    TessaryAttributes *name_mask_attr,
    const char *container_name,
    TessaryAuthType container_type,
    TessaryAttributes *container_mask_attr,
    ZORP_NEW_ARRAY(char *, matched_names, num_matched),
    ZORP_NEW_ARRAY(TessaryAuthType, matched_types, num_matched),
    ZORP_NEW_ARRAY(TessaryAuthFlag, matched_flags, num_matched),
    ZORP_NEW_ARRAY(TessaryAttributes *, attributes, num_matched),
    ZORP_OUT int32 *num_matched,
    ZORP_TICKET);

/* Rights of users and applications. */
ZORP_REMOTE TessaryResult AUTH_getAuthenticationTypes(
    TessarySessionHandle *handle,
    ZORP_NEW_ARRAY(char *, type_names, num_types),
    ZORP_OUT int32 *num_types,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_checkApplicationRights(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_CREDENTIAL const char *username,
    ZORP_CREDENTIAL const char *application_name,
    ZORP_MASKED ZORP_CREDENTIAL const char *application_key,
    const char *right_name,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_validateUser(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_CREDENTIAL const char *username,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_getUserRights(
    TessarySessionHandle *handle,
    const char *username,
    ZORP_NEW_ARRAY(char *, user_rights, num_rights),
    ZORP_OUT int32 *num_rights,
    ZORP_TICKET);

/* An auth ID is one text that holds an LDAP domain and a name. */

/* From domain and name to an auth ID; AUTH_getLdapName leads back. */
ZORP_CLIENT TessaryResult AUTH_setLdapName(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *ldap_name,
    const char *ldap_domain,
    ZORP_NEW char **name,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult AUTH_setLdapNames(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ARRAY(char *, ldap_names, num_names),
    ZORP_ARRAY(char *, ldap_domains, num_names),
    ZORP_NEW_ARRAY(char *, names, num_names),
    ZORP_INOUT int32 *num_names,
    ZORP_TICKET);

/* Needs no server. */
ZORP_LOCAL void AUTH_setLdapNameEx(const char *name, const char *domain, ZORP_NEW char **auth_id);

ZORP_CLIENT TessaryResult AUTH_getLdapName(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *name,
    ZORP_NEW char **ldap_name,
    ZORP_NEW char **ldap_domain,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult AUTH_getLdapNames(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ARRAY(char *, names, num_names),
    ZORP_NEW_ARRAY(char *, ldap_names, num_names),
    ZORP_NEW_ARRAY(char *, ldap_domains, num_names),
    ZORP_INOUT int32 *num_names,
    ZORP_TICKET);

/* Needs no server. */
ZORP_LOCAL void AUTH_getLdapNameEx(const char *auth_id, ZORP_NEW char **name, ZORP_NEW char **domain);

ZORP_REMOTE TessaryResult AUTH_resolveLdapDomain(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *ldap_domain,
    ZORP_NEW char **server_domain,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult AUTH_getServerLdapDomain(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **server_domain,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult AUTH_getAuthID(
    const char *id,
    const char *domain,
    TessaryAuthType type,
    TessaryAttributes *attr,
    ZORP_NEW char **auth_id,
    ZORP_OUT TessaryAuthType *auth_type,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult AUTH_getAuthIDEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *id,
    const char *domain,
    TessaryAuthType type,
    TessaryAttributes *attr,
    ZORP_NEW char **auth_id,
    ZORP_OUT TessaryAuthType *auth_type,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult AUTH_getAuthIDAndType(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *id,
    const char *domain,
    TessaryAuthType type,
    TessaryAttributes *attr,
    ZORP_NEW char **auth_id,
    ZORP_OUT TessaryAuthType *auth_type,
    ZORP_TICKET);

/* Events, until the ticket is cancelled. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult AUTH_getEvents(
    TessarySessionHandle *handle,
    void (*callback)(TessaryAuthEvent *),
    ZORP_TICKET);

ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult AUTH_getEventsEx(
    TessarySessionHandle *handle,
    void (*callback)(TessaryAuthEvent *, void *),
    void * local_state,
    ZORP_TICKET);

/* Releases a copy that the application has made on the library heap, with its name and list but not its server
 * handle. After a disconnect, pass a NULL server handle. */
ZORP_RELEASE TessaryResult AUTH_freeTessaryAuthEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryAuthEvent *ev);

/* The interface's version, the library's and the server's. */
ZORP_VERSION(1, 17) void AUTH_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_REMOTE void AUTH_query_api_version(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
