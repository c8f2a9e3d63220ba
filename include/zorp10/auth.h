/* Users and what they may do. The usual course:
 *
 *     AUTH_openSession       on a connected handle, as the connection's user
 *     AUTH_createUser ...    any number of calls; those that take a server handle need no session
 *     AUTH_closeSession
 *
 * A server describes its users in two ways. Accounts are users with passwords, classes, and for each user, class and device
 * whether the user is allowed that class there. The directory has entries of several kinds (users, groups, scopes, rights) that
 * hold one another, and knows users of other domains by their auth IDs.
 *
 * Sections: Sessions; Passwords; Users and classes; Access; The directory; Rights of users and applications; Auth IDs; The
 * directory's events; Versions. */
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

/* Bits, in any combination; only the single ones have names. */
typedef enum TessaryAuthFlag ZORP_INT32_ENUM {
    TESSARY_AUTH_FLAG_OPEN = 0,
    TESSARY_AUTH_FLAG_LOCKED = 1,
    TESSARY_AUTH_FLAG_DEFAULT = 2,
    TESSARY_AUTH_FLAG_INVISIBLE = 4
} TessaryAuthFlag;
ZORP_LOOKUPS(TessaryAuthFlag);

/* What has happened to an entry. An item is something that it holds, such as a member. */
typedef enum TessaryAuthEventType ZORP_INT32_ENUM {
    TESSARY_AUTH_EVENT_TYPE_NEW = 0,
    TESSARY_AUTH_EVENT_TYPE_CHANGED = 1,
    TESSARY_AUTH_EVENT_TYPE_DELETED = 2,
    TESSARY_AUTH_EVENT_TYPE_ITEM_ADDED = 3,
    TESSARY_AUTH_EVENT_TYPE_ITEM_REMOVED = 4
} TessaryAuthEventType;
ZORP_LOOKUPS(TessaryAuthEventType);

/* A directory entry has changed. The record, its name and its list are only lent to the callback.
 *
 * For NEW and CHANGED new_record holds the entry's attributes, read when the event is handled, so they may be newer than
 * the change; it is NULL when they couldn't be read. For DELETED it is NULL. For ITEM_ADDED and ITEM_REMOVED it holds what
 * the server says of the item, last pair first, and has no subattrs; an item event that names no entry, or for which memory
 * ran out, has neither name nor new_record. */
struct TessaryAuthEvent {
    TessaryAuthEventType event_type;
    TessaryAuthType auth_type; /* as the server sent it, unchecked */
    TessaryAttributes *new_record;
    char *name;
    ZORP_ORIGINAL TessaryServerHandle *server_handle; /* the session's own */
};

/* --- Sessions. */

ZORP_CLIENT TessaryResult AUTH_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult AUTH_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* --- Passwords. Here and for all accounts, names and passwords go to the server unchecked, NULL too, and the result for an
 * unknown user, class or device or a refused change is the server's. */

/* Whether the server accepts the pair; nobody is logged in by it. Only 0 is a yes: a server that can't check passwords answers
 * 7733. The second is for UTF-8 texts, and older servers answer it with -100. */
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

/* Release the password with tessary_free. */
ZORP_REMOTE TessaryResult AUTH_getPassword(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_CREDENTIAL const char *username,
    ZORP_NEW ZORP_MASKED ZORP_CREDENTIAL char **password,
    ZORP_TICKET);

/* Applies neither of the two rules below. When it is the connection's own user, follow it with INIT_reviseConnection: sessions
 * and reconnections would go on with the old password. */
ZORP_REMOTE TessaryResult AUTH_setPassword(
    TessarySessionHandle *handle,
    ZORP_CREDENTIAL const char *username,
    ZORP_MASKED ZORP_CREDENTIAL const char *password,
    ZORP_TICKET);

/* Whether a new password is good enough by the library's rule, without a server: TESSARY_RESULT_AUTH_PWD_LIMIT_FAIL unless it
 * has 8 to 15 characters (UTF-8), TESSARY_RESULT_AUTH_PWD_REPETITIVE_FAIL if they are all the same. */
ZORP_LOCAL TessaryResult AUTH_analyzePassword(ZORP_MASKED const char *password);

/* The same by the server's own rule. A server without one takes every password. The password travels plain unless the
 * connection is encrypted (INIT_encrypt) or has TLS. */
ZORP_CLIENT TessaryResult AUTH_analyzePasswordEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_MASKED const char *password,
    ZORP_TICKET);

/* For each of *num_users names, whether that user needs a password. Afterwards *num_users is the number of answers. */
ZORP_REMOTE ZORP_VERDICT ZORP_ROOM TessaryResult AUTH_needPassword(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_REQUIRED ZORP_CREDENTIAL ZORP_ARRAY(char *, usernames, num_users),
    ZORP_OUT ZORP_REQUIRED ZORP_ARRAY(boolean, needs_password, num_users),
    ZORP_INOUT ZORP_REQUIRED int32 *num_users,
    ZORP_TICKET);

/* --- Users and classes. Nothing is allocated here: ask for the number, then pass arrays whose every element points to a buffer
 * of yours. A list that is longer than the room is cut without notice, and so is a text, even inside a UTF-8 character. */

/* After a failure the number may hold the negative result, here and in AUTH_getNumClasses. */
ZORP_CLIENT TessaryResult AUTH_getNumUsers(TessarySessionHandle *handle, ZORP_OUT int32 *num_users, ZORP_TICKET);

ZORP_REMOTE ZORP_ROOM TessaryResult AUTH_getUserList(
    TessarySessionHandle *handle,
    ZORP_OUT ZORP_SIZE(256) ZORP_REQUIRED ZORP_CREDENTIAL ZORP_ARRAY(char *, usernames, num_users),
    ZORP_INOUT int32 *num_users,
    ZORP_TICKET);

/* The users of a class on a device. */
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

/* One class, by its place in the server's list of them, or all. */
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

/* Creating and deleting users and classes. The first two make and delete only the account. Its directory entry is left to
 * AUTH_create and AUTH_delete, unless the server sees to it itself. A call that is repeated after a reconnection may be refused
 * for its own earlier work. */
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

/* --- Access: whether a user is allowed a class on a device. A class goes by its name or by AUTH_getClassInfo's index. */

/* The answer is *allowed: result 0 only says that the server gave one. */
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

/* An answer for each class, in the server's order. */
ZORP_REMOTE ZORP_VERDICT ZORP_ROOM TessaryResult AUTH_checkAccessAll(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_CREDENTIAL const char *username,
    ZORP_OUT ZORP_REQUIRED ZORP_ARRAY(boolean, allowed, num_classes),
    ZORP_INOUT ZORP_REQUIRED int32 *num_classes,
    ZORP_TICKET);

/* Grant the class or withdraw it. */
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

/* --- The directory: entries, and which entry holds which. Create entries, then add users to groups, and users or groups to
 * rights. Names, kinds and masks go to the server unchecked, NULL too. Its own results are TESSARY_RESULT_AUTH_ITEM_EXISTS,
 * TESSARY_RESULT_AUTH_ITEM_NOT_FOUND and TESSARY_RESULT_AUTH_INVALID_TYPE; a call that is repeated after a reconnection may
 * get the first two for its own earlier work. */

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

/* Makes src a member of dst; AUTH_remove undoes it. */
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

/* Takes all members of one kind out of dst. */
ZORP_REMOTE TessaryResult AUTH_clear(
    TessarySessionHandle *handle,
    const char *dst_name,
    TessaryAuthType dst_type,
    TessaryAuthType src_type,
    ZORP_TICKET);

/* Makes the listed entries the only members; a count of 0 leaves none. */
ZORP_REMOTE TessaryResult AUTH_replace(
    TessarySessionHandle *handle,
    const char *name,
    TessaryAuthType type,
    ZORP_REQUIRED ZORP_ARRAY(char *, replace_names, num_elements),
    ZORP_REQUIRED ZORP_ARRAY(TessaryAuthType, replace_types, num_elements),
    int32 num_elements,
    ZORP_TICKET);

/* The entries of a kind in a container whose names match the mask. How a mask matches, and what a NULL container means, is
 * up to the server: for all entries try "*" and NULL. Release the names with freeStringList. */
ZORP_REMOTE TessaryResult AUTH_list(
    TessarySessionHandle *handle,
    const char *name_mask,
    TessaryAuthType name_type,
    const char *container_name,
    TessaryAuthType container_type,
    ZORP_NEW_ARRAY(char *, matched_names, num_matched),
    ZORP_OUT int32 *num_matched,
    ZORP_TICKET);

/* The result is the whole answer, and the query's language is the server's. */
ZORP_REMOTE ZORP_VERDICT TessaryResult AUTH_query(
    TessarySessionHandle *handle,
    const char *name_mask,
    TessaryAuthType name_type,
    const char *query_string,
    ZORP_TICKET);

/* An entry's attributes, for freeTessaryAttributes. They may be NULL also after success. */
ZORP_REMOTE TessaryResult AUTH_getAttributes(
    TessarySessionHandle *handle,
    const char *name,
    TessaryAuthType type,
    ZORP_NEW TessaryAttributes **attrs,
    ZORP_TICKET);

/* Whether the list replaces the entry's attributes or is merged into them is up to the server. */
ZORP_REMOTE TessaryResult AUTH_setAttributes(
    TessarySessionHandle *handle,
    const char *name,
    TessaryAuthType type,
    TessaryAttributes *attrs,
    ZORP_TICKET);

/* AUTH_add for a member that is created on the way. attr may be NULL. */
ZORP_REMOTE TessaryResult AUTH_addAndCreateWithAttributes(
    TessarySessionHandle *handle,
    const char *dst_auth_id,
    TessaryAuthType dst_auth_type,
    const char *src_auth_id,
    TessaryAuthType src_auth_type,
    TessaryAttributes *attr,
    ZORP_TICKET);

/* AUTH_replace for members that are created where needed. attr may be NULL, and so may its elements. */
ZORP_REMOTE TessaryResult AUTH_replaceAndCreateWithAttributes(
    TessarySessionHandle *handle,
    const char *name,
    TessaryAuthType type,
    ZORP_REQUIRED ZORP_ARRAY(char *, replace_names, num_elements),
    ZORP_REQUIRED ZORP_ARRAY(TessaryAuthType, replace_types, num_elements),
    ZORP_ARRAY(TessaryAttributes *, attr, num_elements),
    int32 num_elements,
    ZORP_TICKET);

/* AUTH_list with each entry's kind and attributes, in parallel arrays. Release the names with freeStringList, each list
 * with freeTessaryAttributes, and the other arrays with tessary_free. */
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

/* The same with each entry's flags. The server selects by the two lists that go with the mask and the container; both may
 * be NULL. */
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

/* --- Rights of users and applications. */

/* The ways in which the server can authenticate a user. Release them with freeStringList. */
ZORP_REMOTE TessaryResult AUTH_getAuthenticationTypes(
    TessarySessionHandle *handle,
    ZORP_NEW_ARRAY(char *, type_names, num_types),
    ZORP_OUT int32 *num_types,
    ZORP_TICKET);

/* Whether an application that shows its key may use a right for a user. Only 0 is a yes. */
ZORP_REMOTE ZORP_VERDICT TessaryResult AUTH_checkApplicationRights(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_CREDENTIAL const char *username,
    ZORP_CREDENTIAL const char *application_name,
    ZORP_MASKED ZORP_CREDENTIAL const char *application_key,
    const char *right_name,
    ZORP_TICKET);

/* Whether the server accepts a user name or auth ID. Only 0 is a yes. */
ZORP_REMOTE ZORP_VERDICT TessaryResult AUTH_validateUser(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_CREDENTIAL const char *username,
    ZORP_TICKET);

/* The names of a user's rights. Release them with freeStringList. Unlike in the two above, the user's name travels plain
 * unless the connection is encrypted or has TLS. */
ZORP_REMOTE TessaryResult AUTH_getUserRights(
    TessarySessionHandle *handle,
    const char *username,
    ZORP_NEW_ARRAY(char *, user_rights, num_rights),
    ZORP_OUT int32 *num_rights,
    ZORP_TICKET);

/* --- Auth IDs: the names under which the directory knows users and groups. One is "name" or "domain/:name", with each "/"
 * of either part written twice: "sales" and "u/1" make "sales/:u//1". An empty domain is none. An ID that is made, or a
 * part that is read, has at most 1023 characters; more is -1, and nothing is cut.
 *
 * Despite their names, AUTH_setLdapName... only make IDs and AUTH_getLdapName... take them apart: nothing changes on the
 * server. They work with a NULL server handle, but refuse one whose connection is down, even where they need no server.
 * Release their texts with tessary_free and their arrays with freeStringList. */

/* From name and domain to an auth ID. The server is asked for its spelling of any domain that isn't NULL; when it gives
 * none, for whatever reason, the domain is used as it is. A NULL or empty name is -1. After -1 and -3 *name is NULL. */
ZORP_CLIENT TessaryResult AUTH_setLdapName(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *ldap_name,
    const char *ldap_domain,
    ZORP_NEW char **name,
    ZORP_TICKET);

/* The same for *num_names pairs, but no domain is resolved. A pair that makes no ID leaves NULL in its place, and the
 * result stays 0. A NULL argument or a count below 1 is -1, and nothing is written. *num_names is only read, but must last
 * until the call has ended, also with copied inputs. */
ZORP_CLIENT TessaryResult AUTH_setLdapNames(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ARRAY(char *, ldap_names, num_names),
    ZORP_ARRAY(char *, ldap_domains, num_names),
    ZORP_NEW_ARRAY(char *, names, num_names),
    ZORP_INOUT int32 *num_names,
    ZORP_TICKET);

/* AUTH_setLdapName without a server. On failure *auth_id is NULL. */
ZORP_LOCAL void AUTH_setLdapNameEx(const char *name, const char *domain, ZORP_NEW char **auth_id);

/* From an auth ID back to name and domain; either output may be left out. Without a domain *ldap_domain is NULL. An ID that
 * is empty or begins with "/:" gives 0 and neither part, and "text/:" is the name "text". A NULL ID is -1. */
ZORP_CLIENT TessaryResult AUTH_getLdapName(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *name,
    ZORP_NEW char **ldap_name,
    ZORP_NEW char **ldap_domain,
    ZORP_TICKET);

/* The same for *num_names IDs, with arguments as for AUTH_setLdapNames. The result is that of the last ID alone: when that
 * makes it -1, both arrays are there all the same and have to be released. */
ZORP_CLIENT TessaryResult AUTH_getLdapNames(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ARRAY(char *, names, num_names),
    ZORP_NEW_ARRAY(char *, ldap_names, num_names),
    ZORP_NEW_ARRAY(char *, ldap_domains, num_names),
    ZORP_INOUT int32 *num_names,
    ZORP_TICKET);

/* AUTH_getLdapName without a handle. On failure both outputs are NULL. */
ZORP_LOCAL void AUTH_getLdapNameEx(const char *auth_id, ZORP_NEW char **name, ZORP_NEW char **domain);

/* The server's spelling of a domain. */
ZORP_REMOTE TessaryResult AUTH_resolveLdapDomain(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *ldap_domain,
    ZORP_NEW char **server_domain,
    ZORP_TICKET);

/* The domain that the server itself is in. */
ZORP_REMOTE TessaryResult AUTH_getServerLdapDomain(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW char **server_domain,
    ZORP_TICKET);

/* The auth ID and the kind under which the directory knows an entry. Users, groups and LDAP entries have an ID, and so has
 * any entry whose last attribute "AuthenticationType" is "ldap". That attribute, or a domain, makes *auth_type
 * TESSARY_AUTH_TYPE_LDAP. attr and auth_type may be NULL.
 *
 * Without id or auth_id it is -1, and nothing is written. It is also -1 when no ID comes of it, even for lack of memory;
 * *auth_type is set then. This form has no connection that could copy its inputs: keep them until the ticket has ended. */
ZORP_CLIENT TessaryResult AUTH_getAuthID(
    const char *id,
    const char *domain,
    TessaryAuthType type,
    TessaryAttributes *attr,
    ZORP_NEW char **auth_id,
    ZORP_OUT TessaryAuthType *auth_type,
    ZORP_TICKET);

/* The same with the domain resolved as by AUTH_setLdapName. */
ZORP_CLIENT TessaryResult AUTH_getAuthIDEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *id,
    const char *domain,
    TessaryAuthType type,
    TessaryAttributes *attr,
    ZORP_NEW char **auth_id,
    ZORP_OUT TessaryAuthType *auth_type,
    ZORP_TICKET);

/* AUTH_getAuthID on a handle, whose server isn't asked. */
ZORP_CLIENT TessaryResult AUTH_getAuthIDAndType(
    ZORP_INOUT TessaryServerHandle *server_handle,
    const char *id,
    const char *domain,
    TessaryAuthType type,
    TessaryAttributes *attr,
    ZORP_NEW char **auth_id,
    ZORP_OUT TessaryAuthType *auth_type,
    ZORP_TICKET);

/* --- The directory's events. */

/* Every change of the directory. Each event adds 1 to the ticket's count, also when the callback is NULL. A subscription that
 * the server has refused only shows in that no events come. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult AUTH_getEvents(
    TessarySessionHandle *handle,
    void (*callback)(TessaryAuthEvent *),
    ZORP_TICKET);

/* The same, and hands local_state to the callback. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult AUTH_getEventsEx(
    TessarySessionHandle *handle,
    void (*callback)(TessaryAuthEvent *, void *),
    void * local_state,
    ZORP_TICKET);

/* Releases a copy that you have made with tessary_calloc, tessary_strdup and duplicateTessaryAttributes; there is no
 * operation that makes one. The copy's server handle stays. */
ZORP_RELEASE TessaryResult AUTH_freeTessaryAuthEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryAuthEvent *ev);

/* --- Versions. */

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
