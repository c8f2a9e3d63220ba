/* Attributes: the settings that the server keeps for each print device. A scope holds keys; a key has values, one of
 * them its current default; a value can hold further keys. */
#ifndef ZORP10_ATTR_H
#define ZORP10_ATTR_H

#include <zorp10/common.h>

ZORP_BEGIN

typedef struct TessaryKey TessaryKey;
typedef struct TessaryValue TessaryValue;
typedef struct TessaryAttrKeyConstraint TessaryAttrKeyConstraint;
typedef struct TessaryAttrEvent TessaryAttrEvent;
typedef struct TessaryScopeEvent TessaryScopeEvent;

/* The kind of a key's values. */
typedef enum TessaryAttributeType ZORP_INT32_ENUM {
    TESSARY_ATTR_TYPE_STRING = 0 ZORP_MEANS("A specific choice from a fixed set."),
    TESSARY_ATTR_TYPE_INTEGER = 1 ZORP_MEANS("An integer number. For example, attribute &#034;num pages&#034; which could take value &#034;42&#034; can be interpreted as an <b>TESSARY_ATTR_TYPE_INTEGER</b>."),
    TESSARY_ATTR_TYPE_FLOAT = 2 ZORP_MEANS("A real floating number. For example, attribute &#034;cyan toner weight&#034; which could take value &#034;4.095&#034; can be interpreted as an <b>TESSARY_ATTR_TYPE_FLOAT</b>.")
} TessaryAttributeType;
ZORP_LOOKUPS(TessaryAttributeType);

/* What is to be said of a value, in any combination. */
typedef enum TessaryAttributeFlag ZORP_INT32_ENUM {
    TESSARY_ATTR_FLAG_CURRENT = 1 ZORP_MEANS("A value marked with this flag indicates it is the current default. <br><br>Initially, all attribute values marked with the <b>TESSARY_ATTR_FLAG_FACTORY</b> flag also are marked with the <b>TESSARY_ATTR_FLAG_CURRENT</b> flag. However, the current default can be modified by calling <a href=ATTR_setDefault.detail.html>ATTR_setDefault()</a>. To check the flag type, call  <a href=ATTR_getAttributeValues.detail.html>ATTR_getAttributeValues()</a>."),
    TESSARY_ATTR_FLAG_FACTORY = 2 ZORP_MEANS("A value marked with this flag indicates it is the factory default."),
    TESSARY_ATTR_FLAG_NOT_INSTALLED = 4 ZORP_MEANS("A value marked with this flag indicates it is not available on the given device."),
    TESSARY_ATTR_FLAG_UNPUBLISHED = 8 ZORP_MEANS("The value is marked unpublished"),
    TESSARY_ATTR_FLAG_VALUE_CUSTOM = 16 ZORP_MEANS("The value is user created.")
} TessaryAttributeFlag;
ZORP_LOOKUPS(TessaryAttributeFlag);

/* What has changed in a device's settings. */
typedef enum TessaryScopeEventType ZORP_INT32_ENUM {
    TESSARY_SCOPE_EVENT_TYPE_INVALID = 0,
    TESSARY_SCOPE_EVENT_TYPE_SCOPE_ADDED = 1,
    TESSARY_SCOPE_EVENT_TYPE_SCOPE_CHANGED = 2,
    TESSARY_SCOPE_EVENT_TYPE_SCOPE_DELETED = 3,
    TESSARY_SCOPE_EVENT_TYPE_KEY_ADDED = 4,
    TESSARY_SCOPE_EVENT_TYPE_KEY_CHANGED = 5,
    TESSARY_SCOPE_EVENT_TYPE_KEY_DELETED = 6,
    TESSARY_SCOPE_EVENT_TYPE_DEFAULT_CHANGED = 7,
    TESSARY_SCOPE_EVENT_TYPE_VALUE_ADDED = 8,
    TESSARY_SCOPE_EVENT_TYPE_VALUE_CHANGED = 9,
    TESSARY_SCOPE_EVENT_TYPE_VALUE_DELETED = 10,
    TESSARY_SCOPE_EVENT_TYPE_VALUE_FLAG_CHANGED = 11,
    TESSARY_SCOPE_EVENT_TYPE_VALUES_CLEARED = 12
} TessaryScopeEventType;
ZORP_LOOKUPS(TessaryScopeEventType);

/* A key with its values, and a value with the keys below it, to any depth. Everything in a tree belongs to its top. */
struct TessaryKey {
    char *name;
    TessaryAttributes *attributes;
    TessaryAttributeType type;
    ZORP_ARRAY(TessaryAttributeFlag, flags, num_values); /* bits of TessaryAttributeFlag for each value */
    ZORP_ARRAY(TessaryValue *, values, num_values);
    int32 num_values;
};

struct TessaryValue {
    char *name;
    TessaryAttributes *attributes;
    ZORP_ARRAY(TessaryKey *, subkeys, num_subkeys);
    int32 num_subkeys;
};

/* Two settings that exclude each other. */
struct TessaryAttrKeyConstraint {
    char *key_1;
    char *value_1;
    char *key_2;
    char *value_2;
};

/* A device's setting has a new value. */
struct TessaryAttrEvent {
    int32 device_index;
    char *key;
    char *old_value;
    char *new_value;
    ZORP_ORIGINAL TessaryServerHandle *server_handle;
};

/* A device has other settings to choose from, or other defaults. What doesn't apply is NULL. */
struct TessaryScopeEvent {
    int32 device_index;
    ZORP_ORIGINAL TessaryServerHandle *server_handle;
    TessaryScopeEventType type;
    char *key;
    char *scope;
    char *old_value;
    char *new_value;
};

/* Sessions. */
ZORP_CLIENT TessaryResult ATTR_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* What can be set. Outputs that aren't wanted may be NULL. A text of scopes names all the scopes of one key. */
ZORP_REMOTE TessaryResult ATTR_getScopes(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_NEW_ARRAY(char *, scopes, num_scopes),
    ZORP_OUT int32 *num_scopes,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_getGroups(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *scope,
    ZORP_NEW_ARRAY(char *, groups, num_groups),
    ZORP_OUT int32 *num_groups,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_getAttributeKeys(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *scope,
    ZORP_NEW_ARRAY(char *, keys, num_keys),
    ZORP_NEW_ARRAY(char *, scopes, num_keys),
    ZORP_NEW_ARRAY(TessaryAttributeType, types, num_keys),
    ZORP_OUT int32 *num_keys,
    ZORP_TICKET);

/* Release each key with ATTR_freeKey, then the array with tessary_free. */
ZORP_REMOTE TessaryResult ATTR_getAttributeKeysEx(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *scope,
    ZORP_NEW_ARRAY(TessaryKey *, keys, num_keys),
    ZORP_NEW_ARRAY(char *, scopes, num_keys),
    ZORP_OUT int32 *num_keys,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_getAttributeKey(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *keyname,
    ZORP_NEW TessaryKey **key,
    ZORP_NEW char **scopes,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_getAttributeValues(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_NEW_ARRAY(char *, values, num_values),
    ZORP_NEW_ARRAY(TessaryAttributeFlag, flags, num_values),
    ZORP_OUT int32 *num_values,
    ZORP_TICKET);

/* Release each value with ATTR_freeValue, then the array with tessary_free. */
ZORP_REMOTE TessaryResult ATTR_getAttributeValuesEx(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_NEW_ARRAY(TessaryValue *, values, num_values),
    ZORP_NEW_ARRAY(TessaryAttributeFlag, flags, num_values),
    ZORP_OUT int32 *num_values,
    ZORP_TICKET);

/* Copies the whole tree; release the copy with ATTR_freeKey. After a disconnect, pass a NULL server handle. */
ZORP_COPY ZORP_PLACE_OPTIONAL TessaryResult ATTR_copyKey(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW TessaryKey **key_result,
    TessaryKey *key_source,
    ZORP_TICKET);

/* Releases the key with all values and keys below it. After a disconnect, pass a NULL server handle. */
ZORP_RELEASE TessaryResult ATTR_freeKey(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ORIGINAL TessaryKey *key,
    ZORP_TICKET);

/* Copies the whole tree; release the copy with ATTR_freeValue. After a disconnect, pass a NULL server handle. */
ZORP_COPY ZORP_PLACE_OPTIONAL TessaryResult ATTR_copyValue(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW TessaryValue **value_result,
    TessaryValue *value_source,
    ZORP_TICKET);

/* Releases the value with all keys and values below it. After a disconnect, pass a NULL server handle. */
ZORP_RELEASE TessaryResult ATTR_freeValue(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ORIGINAL TessaryValue *value,
    ZORP_TICKET);

/* Defaults. */
ZORP_REMOTE TessaryResult ATTR_getDefault(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_NEW char **value,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_setDefault(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    const char *value,
    ZORP_TICKET);

/* Like ATTR_getDefault, but resolves the default of a key that takes a range of values. */
ZORP_CLIENT TessaryResult ATTR_getKeyDefault(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_NEW char **value,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_getMultipleDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_ARRAY(char *, keys, num_keys),
    ZORP_NEW_ARRAY(char *, values, num_values),
    int32 num_keys,
    ZORP_OUT int32 *num_values,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_setMultipleDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    TessaryAttributes *newdefaults,
    ZORP_TICKET);

/* For keys that say yes or no, in whatever words. */
ZORP_CLIENT TessaryResult ATTR_getBinaryDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_ARRAY(char *, keys, num_keys),
    ZORP_NEW_ARRAY(boolean, values, num_values),
    int32 num_keys,
    ZORP_OUT int32 *num_values,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult ATTR_setBinaryDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_ARRAY(char *, keys, num_keys),
    ZORP_ARRAY(boolean, values, num_keys),
    int32 num_keys,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_getAvailableDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_ARRAY(char *, keys, num_keys),
    ZORP_NEW_ARRAY(char *, values, num_values),
    ZORP_NEW_ARRAY(boolean, status, num_values),
    int32 num_keys,
    ZORP_OUT int32 *num_values,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult ATTR_getFactoryDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *scope,
    ZORP_NEW_ARRAY(char *, keys, count),
    ZORP_NEW_ARRAY(char *, default_values, count),
    ZORP_OUT int32 *count,
    ZORP_TICKET);

ZORP_CLIENT TessaryResult ATTR_resetFactoryDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *scope,
    ZORP_TICKET);

/* Constraints. When a setting conflicts, the server names the other one and offers solutions. */
ZORP_REMOTE ZORP_VERDICT TessaryResult ATTR_checkConstraint(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    const char *value,
    ZORP_NEW char **conflict_key,
    ZORP_NEW char **conflict_value,
    ZORP_NEW_ARRAY(char *, solution_values, num_solutions),
    ZORP_OUT int32 *num_solutions,
    ZORP_TICKET);

/* Checks key and value against the settings in attrs. */
ZORP_REMOTE ZORP_VERDICT TessaryResult ATTR_checkConstraintsEx(
    TessarySessionHandle *handle,
    TessaryAttributes *attrs,
    const char *key,
    const char *value,
    ZORP_NEW char **conflict_key,
    ZORP_NEW char **conflict_value,
    ZORP_NEW_ARRAY(char *, solution_values, num_solutions),
    ZORP_OUT int32 *num_solutions,
    ZORP_TICKET);

/* The solutions lie side by side in one block: release what each of them holds, then the block with tessary_free. */
ZORP_REMOTE ZORP_VERDICT TessaryResult ATTR_checkConstraints(
    TessarySessionHandle *handle,
    int32 device_index,
    TessaryAttributes *attr,
    ZORP_NEW TessaryAttributes **conflict,
    ZORP_NEW_ARRAY(TessaryAttributes, solutions, num_solutions),
    ZORP_OUT int32 *num_solutions,
    ZORP_TICKET);

ZORP_REMOTE ZORP_VERDICT TessaryResult ATTR_checkConstraints2(
    TessarySessionHandle *handle,
    TessaryAttributes *attr,
    ZORP_NEW TessaryAttributes **conflict,
    ZORP_NEW_ARRAY(TessaryAttributes, solutions, num_solutions),
    ZORP_OUT int32 *num_solutions,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_getKeyConstraints(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *keyname,
    ZORP_NEW_ARRAY(TessaryAttrKeyConstraint *, constraints, num_constraints),
    ZORP_OUT int32 *num_constraints,
    ZORP_TICKET);

/* Releases the records and the array, the latter whatever the count. After a disconnect, pass a NULL server handle. */
ZORP_RELEASE TessaryResult ATTR_freeKeyConstraints(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ORIGINAL ZORP_ARRAY(TessaryAttrKeyConstraint *, constraints, num_constraints),
    int32 num_constraints,
    ZORP_TICKET);

/* Change one value of a key. */
ZORP_REMOTE TessaryResult ATTR_getTessaryValue(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    const char *value,
    ZORP_NEW TessaryValue **hval,
    ZORP_OUT TessaryAttributeFlag *flag,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_addTessaryValue(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    TessaryValue *value,
    TessaryAttributeFlag flag,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_editTessaryValue(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    TessaryValue *value,
    TessaryAttributeFlag flag,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_deleteTessaryValue(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    const char *value,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_setTessaryValueFlag(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    const char *value,
    TessaryAttributeFlag flag,
    ZORP_TICKET);

/* Change several values of a key. */

/* These two replace the key's values. */
ZORP_REMOTE TessaryResult ATTR_setValues(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_ARRAY(char *, values, num_values),
    int32 num_values,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_setTessaryValues(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_ARRAY(TessaryValue *, values, num_values),
    int32 num_values,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_setTessaryValuesEx(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_ARRAY(TessaryValue *, values, num_values),
    ZORP_ARRAY(TessaryAttributeFlag, flags, num_values),
    int32 num_values,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_addTessaryValues(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_ARRAY(TessaryValue *, values, num_values),
    ZORP_ARRAY(TessaryAttributeFlag, flags, num_values),
    int32 num_values,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_editTessaryValues(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_ARRAY(TessaryValue *, values, num_values),
    ZORP_ARRAY(TessaryAttributeFlag, flags, num_values),
    int32 num_values,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_deleteTessaryValues(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_ARRAY(char *, values, num_values),
    int32 num_values,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_setTessaryValuesFlag(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_ARRAY(char *, values, num_values),
    ZORP_ARRAY(TessaryAttributeFlag, flags, num_values),
    int32 num_values,
    ZORP_TICKET);

/* Carry a key's values to another device or server, as JSON. */

/* num_selected 0 exports all. With custom_flag only values that users have made. */
ZORP_CLIENT TessaryResult ATTR_exportValues(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_ARRAY(char *, selected_values, num_selected),
    int32 num_selected,
    boolean custom_flag,
    ZORP_NEW char **export_data,
    ZORP_TICKET);

/* A value whose name is taken gets a number behind it; one that is there already isn't added again. */
ZORP_CLIENT TessaryResult ATTR_importValues(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    const char *import_data,
    ZORP_TICKET);

/* Commands and settings that the server derives. */
ZORP_REMOTE TessaryResult ATTR_getKeyCommand(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_NEW char **command,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_getValueCommand(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    const char *value,
    ZORP_NEW char **command,
    ZORP_TICKET);

/* Fills the caller's own record. Ticket has no effect. */
ZORP_REMOTE TessaryResult ATTR_generatedSettingsWithSelectedAttrs(
    TessarySessionHandle *handle,
    TessaryAttributes *attrs,
    const char *setting,
    ZORP_OUT TessaryAttributes *return_settings,
    TessaryNBTicket *Ticket,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_generatedSettingsWithSelectedAttrs2(
    TessarySessionHandle *handle,
    TessaryAttributes *attrs,
    const char *setting,
    ZORP_NEW TessaryAttributes **return_settings,
    ZORP_TICKET);

/* Events, until the ticket is cancelled. A record is only lent to the callback; duplicate it to keep it. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult ATTR_getEvents(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryAttrEvent *),
    ZORP_TICKET);

ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult ATTR_getEventsEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryAttrEvent *, void *),
    void * local_state,
    ZORP_TICKET);

ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult ATTR_getScopeEvents(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryScopeEvent *, void *),
    void * local_state,
    ZORP_TICKET);

/* Keeps an event beyond its callback, until the release below. The copy shares the event's server handle, which must
 * outlive its use. After a disconnect, pass a NULL server handle. */
ZORP_COPY TessaryResult ATTR_duplicateTessaryAttrEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_INOUT TessaryAttrEvent **dest,
    TessaryAttrEvent *source);

/* Releases a copy with its texts. After a disconnect, pass a NULL server handle. */
ZORP_RELEASE TessaryResult ATTR_freeTessaryAttrEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryAttrEvent *ev);

/* Keeps an event beyond its callback, until the release below. The copy shares the event's server handle, which must
 * outlive its use. After a disconnect, pass a NULL server handle. */
ZORP_COPY TessaryResult ATTR_duplicateTessaryScopeEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_INOUT TessaryScopeEvent **dest,
    TessaryScopeEvent *source);

/* Releases a copy with its texts. After a disconnect, pass a NULL server handle. */
ZORP_RELEASE TessaryResult ATTR_freeTessaryScopeEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryScopeEvent *ev);

/* The interface's version, the library's and the server's. */
ZORP_VERSION(2, 19) void ATTR_client_api_version(
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_REMOTE void ATTR_query_api_version(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT int32 *major_version,
    ZORP_OUT int32 *minor_version,
    ZORP_TICKET);

ZORP_END

#endif
