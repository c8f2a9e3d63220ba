/* Attributes: the settings that the server keeps for each print device. A scope holds keys; a key has values, one of
 * them its current default; a value can hold further keys.
 *
 * The usual course: ATTR_openSession, ATTR_getScopes, ATTR_getAttributeKeys and ATTR_getAttributeValues to see what there
 * is, ATTR_checkConstraint, ATTR_setDefault, ATTR_closeSession. Servers answer TESSARY_RESULT_BAD_DEVICE_INDEX,
 * _NO_SUCH_SCOPE, _KEY_NOT_FOUND and _VALUE_NOT_FOUND for what they don't have.
 *
 * What an operation returns is the caller's, and outlives the session. Release a text, and an array of numbers or
 * booleans, with tessary_free, an array of texts with freeStringList and its count, a list with freeTessaryAttributes.
 * Outputs are written as the server's reply has them, whatever its result: set them to NULL and 0 first, and release
 * what isn't NULL afterwards. The arrays of one call run in parallel.
 *
 * Copies and releases need no server, yet with a handle whose connection is down they answer
 * TESSARY_RESULT_CONNECTION_FAILED and do nothing. With a NULL server handle they always work, also after a disconnect. */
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

/* A key with its values, and a value with the keys below it, to any depth. Everything in a tree belongs to its top.
 * In a server's tree any pointer may be NULL, whatever the counts say. */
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

/* A device's setting has a new value. The texts may be empty, but are never NULL. */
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

/* Sessions. The open logs in with the connection's name and password. */
ZORP_CLIENT TessaryResult ATTR_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* What can be set. Outputs that aren't wanted may be NULL, but an array needs its count. A text of scopes names all the
 * scopes of one key, in the server's notation. The Ex forms give whole trees in place of names. */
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

/* Release the key with ATTR_freeKey. */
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

/* Defaults. That of a key is the name of its current value; the text may be NULL also after success. */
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

/* Like ATTR_getDefault, but resolves the "*" of a key that takes a range (its scopes contain "ovurange") to the attribute
 * "default" of the value "*". Where there is none, or the key can't be read, the result is success with "*". Writes
 * *value only on success; value must not be NULL. */
ZORP_CLIENT TessaryResult ATTR_getKeyDefault(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_NEW char **value,
    ZORP_TICKET);

/* A text for each key, in their order. The count is the server's, and isn't compared with num_keys. */
ZORP_REMOTE TessaryResult ATTR_getMultipleDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_ARRAY(char *, keys, num_keys),
    ZORP_NEW_ARRAY(char *, values, num_values),
    int32 num_keys,
    ZORP_OUT int32 *num_values,
    ZORP_TICKET);

/* Sets each key of the list to its value, in one request. The list needs no locks and no nested lists. */
ZORP_REMOTE TessaryResult ATTR_setMultipleDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    TessaryAttributes *newdefaults,
    ZORP_TICKET);

/* The words for yes and for no, pair by pair, and their number: "1" and "0", "yes", "YES", "Yes", "true", "TRUE", "True". */
extern const char *const tvals[7];
extern const char *const fvals[7];
extern const int32 nvals;

/* For keys whose default is exactly one of those words. If any key's isn't, the result is TESSARY_RESULT_VALUE_NOT_FOUND
 * and nothing is returned or written. No pointer may be NULL, and num_keys is at least 1. A failed read leaves *values as
 * it was, with a count of 0. */
ZORP_CLIENT TessaryResult ATTR_getBinaryDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_ARRAY(char *, keys, num_keys),
    ZORP_NEW_ARRAY(boolean, values, num_values),
    int32 num_keys,
    ZORP_OUT int32 *num_values,
    ZORP_TICKET);

/* Reads the keys first, so that each keeps its words: "Yes" becomes "No", "1" becomes "0". A cancel doesn't stop the write,
 * although the ticket ends as cancelled. */
ZORP_CLIENT TessaryResult ATTR_setBinaryDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_ARRAY(char *, keys, num_keys),
    ZORP_ARRAY(boolean, values, num_keys),
    int32 num_keys,
    ZORP_TICKET);

/* Defaults with a status each. The server decides what that means, and how many entries there are. */
ZORP_REMOTE TessaryResult ATTR_getAvailableDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_ARRAY(char *, keys, num_keys),
    ZORP_NEW_ARRAY(char *, values, num_values),
    ZORP_NEW_ARRAY(boolean, status, num_values),
    int32 num_keys,
    ZORP_OUT int32 *num_values,
    ZORP_TICKET);

/* The keys of a scope that have a factory default, each with the name of its first factory value; while that value is
 * current, its attribute "default" goes before the name. No output may be NULL. Release both arrays also when the count
 * is 0: they are NULL only after a failure, or for a scope without keys. */
ZORP_CLIENT TessaryResult ATTR_getFactoryDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *scope,
    ZORP_NEW_ARRAY(char *, keys, count),
    ZORP_NEW_ARRAY(char *, default_values, count),
    ZORP_OUT int32 *count,
    ZORP_TICKET);

/* Makes those the defaults again, in one write that a cancel doesn't stop. */
ZORP_CLIENT TessaryResult ATTR_resetFactoryDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *scope,
    ZORP_TICKET);

/* Constraints. A check changes nothing. When a setting conflicts it fails with TESSARY_RESULT_CONSTRAINTS_VIOLATED, and
 * delivers with that failure the other setting and the solutions, which the caller has to release. A server that gives no
 * reply has not agreed: that is TESSARY_RESULT_PROTOCOL_ERROR. */

/* Checks key and value on a device. The solutions are values. */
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

/* Checks a list of settings; each solution is such a list too. They lie side by side in one block, so freeTessaryAttributes
 * is only for their nested lists: release those, the texts and the four arrays of each, then the block with tessary_free. */
ZORP_REMOTE ZORP_VERDICT TessaryResult ATTR_checkConstraints(
    TessarySessionHandle *handle,
    int32 device_index,
    TessaryAttributes *attr,
    ZORP_NEW TessaryAttributes **conflict,
    ZORP_NEW_ARRAY(TessaryAttributes, solutions, num_solutions),
    ZORP_OUT int32 *num_solutions,
    ZORP_TICKET);

/* The same without naming a device. */
ZORP_REMOTE ZORP_VERDICT TessaryResult ATTR_checkConstraints2(
    TessarySessionHandle *handle,
    TessaryAttributes *attr,
    ZORP_NEW TessaryAttributes **conflict,
    ZORP_NEW_ARRAY(TessaryAttributes, solutions, num_solutions),
    ZORP_OUT int32 *num_solutions,
    ZORP_TICKET);

/* All the pairs that concern a key. Release them with ATTR_freeKeyConstraints. */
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

/* One value of a key. A flag is a whole word of bits, sent as it is; what is given stays the caller's. What becomes of a
 * name that is taken or unknown is for the server to say. */

/* Release the value with ATTR_freeValue. */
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

/* Several values of a key in one request, with a flag word for each. A negative count is refused unsent. */

/* These three replace the key's values: by names, by trees, by trees with flags. */
ZORP_REMOTE TessaryResult ATTR_setValues(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_REQUIRED ZORP_ARRAY(char *, values, num_values),
    int32 num_values,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_setTessaryValues(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_REQUIRED ZORP_ARRAY(TessaryValue *, values, num_values),
    int32 num_values,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_setTessaryValuesEx(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_REQUIRED ZORP_ARRAY(TessaryValue *, values, num_values),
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

/* Carry a key's values to another device or server, as JSON: an object with a member for each value, which holds the
 * value's attributes as strings and then, if it is unpublished, the mark for that. Other flags, sub-keys, locks and nested
 * lists stay behind, and the text doesn't name the key.
 *
 *     {"Poster": {"width": "1190", "height": "1684"}, "Proof": {"unpublish": true}}
 *
 * Both answer TESSARY_RESULT_PROTOCOL_ERROR when the server claims to have read the key and sends none. */

/* The selected values that the key has, or all of them when num_selected is below 1; with custom_flag only those that
 * users have made. Values without a name and attributes without a text are left out. */
ZORP_CLIENT TessaryResult ATTR_exportValues(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_ARRAY(char *, selected_values, num_selected),
    int32 num_selected,
    boolean custom_flag,
    ZORP_NEW char **export_data,
    ZORP_TICKET);

/* Adds the values as custom ones, in order. One whose name X is taken gets the first free name of X_1 to X_999. It is left
 * out, which is no failure, when none is free or when a value with the same attributes has one of the names tried; so
 * importing twice adds nothing twice. A value that has no attribute list at all equals nothing, not even its own export.
 *
 * A text of another form gives TESSARY_RESULT_VALUE_NOT_FOUND. The values before the first fault or refusal stay added, and
 * a cancel doesn't stop the import, although the ticket ends as cancelled. */
ZORP_CLIENT TessaryResult ATTR_importValues(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    const char *import_data,
    ZORP_TICKET);

/* Commands and settings that the server derives. A command is NULL where there is none. */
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

/* Fills the caller's own record, with an empty list if the reply has none; release what it holds as for a solution of
 * ATTR_checkConstraints. Ticket has no effect. */
ZORP_REMOTE TessaryResult ATTR_generatedSettingsWithSelectedAttrs(
    TessarySessionHandle *handle,
    TessaryAttributes *attrs,
    const char *setting,
    ZORP_OUT TessaryAttributes *return_settings,
    TessaryNBTicket *Ticket,
    ZORP_TICKET);

/* The same in a new list. */
ZORP_REMOTE TessaryResult ATTR_generatedSettingsWithSelectedAttrs2(
    TessarySessionHandle *handle,
    TessaryAttributes *attrs,
    const char *setting,
    ZORP_NEW TessaryAttributes **return_settings,
    ZORP_TICKET);

/* Events of all devices, until the ticket is cancelled; without a ticket these never return. The ticket's count is 1 once
 * the subscription listens, and grows by 1 with each event, also when the callback is NULL. Callbacks run on the
 * connection's event thread. A record is only lent to the callback; duplicate it to keep it. */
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
