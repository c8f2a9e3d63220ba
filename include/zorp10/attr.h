/* The settings that the server keeps for each print device. A scope holds keys; a key has values, one of them its current
 * default; a value can hold further keys. The usual course:
 *
 *     ATTR_openSession          on a connected handle
 *     ATTR_getScopes            then ATTR_getAttributeKeys and ATTR_getAttributeValues, to see what there is
 *     ATTR_checkConstraint      whether a value goes with the other settings
 *     ATTR_setDefault
 *     ATTR_closeSession
 *
 * Devices are numbered as in dev.h. For what they don't have, servers answer TESSARY_RESULT_BAD_DEVICE_INDEX,
 * _NO_SUCH_SCOPE, _KEY_NOT_FOUND and _VALUE_NOT_FOUND. What an operation returns outlives the session; common.h tells how
 * to release it. The arrays of one call run in parallel: element i of each belongs to the same key or value.
 *
 * Sections: sessions, what can be set, copying and releasing trees, defaults, defaults as booleans, factory defaults,
 * constraints, one value of a key, several values of a key, export and import, what the server derives, events, versions. */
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

/* What is to be said of a value: bits, in any combination. The lookups know only the single ones. */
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

/* A key with its values, and a value with the keys below it, to any depth. Their attributes describe them, such as the size
 * of a paper. Everything in a tree belongs to its top. In a server's tree any pointer may be NULL, whatever the counts say. */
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

/* --- Sessions. */

/* Logs in as the connection's user. While the connection stands a cancel doesn't stop it: after -103 the session may be open. */
ZORP_CLIENT TessaryResult ATTR_openSession(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_OUT TessarySessionHandle *handle,
    ZORP_TICKET);

ZORP_REMOTE TessaryResult ATTR_closeSession(TessarySessionHandle *handle, ZORP_TICKET);

/* --- What can be set. Outputs that aren't wanted may be NULL, but an array needs its count. */

/* A scope is a category of keys. A key may be in several. Which scopes hold the settings that a job can have is up to the server.
 * The job keeps its own values for them as attributes, under the same keys (jobm.h). */
ZORP_REMOTE TessaryResult ATTR_getScopes(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_NEW_ARRAY(char *, scopes, num_scopes),
    ZORP_OUT int32 *num_scopes,
    ZORP_TICKET);

/* The names of the groups that a scope has. */
ZORP_REMOTE TessaryResult ATTR_getGroups(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *scope,
    ZORP_NEW_ARRAY(char *, groups, num_groups),
    ZORP_OUT int32 *num_groups,
    ZORP_TICKET);

/* The names of a scope's keys. Each text of scopes names all the scopes of its key, in the server's notation. One with
 * "ovurange" in it says that the key takes a range; see ATTR_getKeyDefault. */
ZORP_REMOTE TessaryResult ATTR_getAttributeKeys(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *scope,
    ZORP_NEW_ARRAY(char *, keys, num_keys),
    ZORP_NEW_ARRAY(char *, scopes, num_keys),
    ZORP_NEW_ARRAY(TessaryAttributeType, types, num_keys),
    ZORP_OUT int32 *num_keys,
    ZORP_TICKET);

/* The same with whole trees in place of names. Release each with ATTR_freeKey, then the array with tessary_free. */
ZORP_REMOTE TessaryResult ATTR_getAttributeKeysEx(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *scope,
    ZORP_NEW_ARRAY(TessaryKey *, keys, num_keys),
    ZORP_NEW_ARRAY(char *, scopes, num_keys),
    ZORP_OUT int32 *num_keys,
    ZORP_TICKET);

/* One key's tree, and the text of its scopes. Release the tree with ATTR_freeKey. */
ZORP_REMOTE TessaryResult ATTR_getAttributeKey(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *keyname,
    ZORP_NEW TessaryKey **key,
    ZORP_NEW char **scopes,
    ZORP_TICKET);

/* The names of a key's values. Their flags tell which is the current default and which the factory's. */
ZORP_REMOTE TessaryResult ATTR_getAttributeValues(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_NEW_ARRAY(char *, values, num_values),
    ZORP_NEW_ARRAY(TessaryAttributeFlag, flags, num_values),
    ZORP_OUT int32 *num_values,
    ZORP_TICKET);

/* The same with whole trees in place of names. Release each with ATTR_freeValue, then the array with tessary_free. */
ZORP_REMOTE TessaryResult ATTR_getAttributeValuesEx(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_NEW_ARRAY(TessaryValue *, values, num_values),
    ZORP_NEW_ARRAY(TessaryAttributeFlag, flags, num_values),
    ZORP_OUT int32 *num_values,
    ZORP_TICKET);

/* --- Copying and releasing trees, with everything below them. Pass a NULL server handle: with one whose connection is down
 * these answer -9 and do nothing. After -103 the work is done all the same. A NULL place for a copy is no error here. */

ZORP_COPY ZORP_PLACE_OPTIONAL TessaryResult ATTR_copyKey(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW TessaryKey **key_result,
    TessaryKey *key_source,
    ZORP_TICKET);

ZORP_RELEASE TessaryResult ATTR_freeKey(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ORIGINAL TessaryKey *key,
    ZORP_TICKET);

ZORP_COPY ZORP_PLACE_OPTIONAL TessaryResult ATTR_copyValue(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_NEW TessaryValue **value_result,
    TessaryValue *value_source,
    ZORP_TICKET);

ZORP_RELEASE TessaryResult ATTR_freeValue(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ORIGINAL TessaryValue *value,
    ZORP_TICKET);

/* --- Defaults. A key's default is the name of its current value. */

/* The text may be NULL also after success. */
ZORP_REMOTE TessaryResult ATTR_getDefault(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_NEW char **value,
    ZORP_TICKET);

/* Only the server checks the value. It may refuse one that conflicts with another setting, with
 * TESSARY_RESULT_CONSTRAINTS_VIOLATED; ATTR_checkConstraint tells beforehand, and why. */
ZORP_REMOTE TessaryResult ATTR_setDefault(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    const char *value,
    ZORP_TICKET);

/* Like ATTR_getDefault, but also for a key that takes a range (its scopes contain "ovurange"). The default of such a key
 * may be "*", with the real one in the attribute "default" of the value "*", and that is what this gives. Where there is
 * none, or the key can't be read, the result is success with "*". value is required, and written only on success. */
ZORP_CLIENT TessaryResult ATTR_getKeyDefault(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    ZORP_NEW char **value,
    ZORP_TICKET);

/* A default for each key, in their order and in one request. The count is the server's: compare it with num_keys. */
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

/* Defaults of the keys with a status each. The server decides what that means, and how many entries there are. */
ZORP_REMOTE TessaryResult ATTR_getAvailableDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_ARRAY(char *, keys, num_keys),
    ZORP_NEW_ARRAY(char *, values, num_values),
    ZORP_NEW_ARRAY(boolean, status, num_values),
    int32 num_keys,
    ZORP_OUT int32 *num_values,
    ZORP_TICKET);

/* --- Defaults as booleans, for keys whose default is exactly one of the words below. If that of any key isn't, the result
 * is TESSARY_RESULT_VALUE_NOT_FOUND, and nothing is returned or written. A NULL array or output is -1, and so is a
 * num_keys below 1. */

/* The words, pair by pair, and their number:
 *     tvals   "1"  "yes"  "YES"  "Yes"  "true"   "TRUE"   "True"
 *     fvals   "0"  "no"   "NO"   "No"   "false"  "FALSE"  "False" */
extern const char *const tvals[7];
extern const char *const fvals[7];
extern const int32 nvals;

/* 1 or 0 for each key. A failure leaves *values as it was, with a count of 0, or with your own count when the call couldn't
 * begin (-9, -12). */
ZORP_CLIENT TessaryResult ATTR_getBinaryDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_ARRAY(char *, keys, num_keys),
    ZORP_NEW_ARRAY(boolean, values, num_values),
    int32 num_keys,
    ZORP_OUT int32 *num_values,
    ZORP_TICKET);

/* Reads the keys first, so that each keeps its pair of words: "Yes" becomes "No", "1" becomes "0". A cancel doesn't stop
 * the write, although the result is -103. */
ZORP_CLIENT TessaryResult ATTR_setBinaryDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    ZORP_ARRAY(char *, keys, num_keys),
    ZORP_ARRAY(boolean, values, num_keys),
    int32 num_keys,
    ZORP_TICKET);

/* --- Factory defaults. */

/* The keys of a scope that have a factory default, each with the name of its first factory value. While that value is also
 * the current one and has an attribute "default", that attribute's text comes in place of the name. All outputs are
 * required. Release both arrays also when the count is 0: they are NULL only after a failure, or for a scope without keys. */
ZORP_CLIENT TessaryResult ATTR_getFactoryDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *scope,
    ZORP_NEW_ARRAY(char *, keys, count),
    ZORP_NEW_ARRAY(char *, default_values, count),
    ZORP_OUT int32 *count,
    ZORP_TICKET);

/* Makes those the defaults again, in one write that a cancel doesn't stop. When the server's answer doesn't tell the
 * keys, nothing is written and the result is -10. */
ZORP_CLIENT TessaryResult ATTR_resetFactoryDefaults(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *scope,
    ZORP_TICKET);

/* --- Constraints. A check changes nothing. When a setting conflicts, the check fails with
 * TESSARY_RESULT_CONSTRAINTS_VIOLATED, and with that failure come the other setting and the solutions, which you have to
 * release. For a key without constraints a server may answer TESSARY_RESULT_NO_CONSTRAINTS. One that gives no reply has not
 * agreed: that is -10. */

/* Checks key and value on a device. The solutions are names of values. */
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

/* The same against the settings in attrs, in place of a device's. */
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

/* Checks a list of settings. conflict lists those that conflict, and each solution is a list of settings too. The solutions
 * lie side by side in one block, so freeTessaryAttributes must not get them. Release each solution s like this, and then
 * the block with tessary_free:
 *
 *     for (i = 0; s->subattrs && i < s->num_attributes; ++i) freeTessaryAttributes(s->subattrs[i]);
 *     freeStringList(s->keys, s->num_attributes);
 *     freeStringList(s->values, s->num_attributes);
 *     tessary_free(s->locked);
 *     tessary_free(s->subattrs); */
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

/* Releases the records and the array, the latter whatever the count. The server handle is as for ATTR_freeKey. */
ZORP_RELEASE TessaryResult ATTR_freeKeyConstraints(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_ORIGINAL ZORP_ARRAY(TessaryAttrKeyConstraint *, constraints, num_constraints),
    int32 num_constraints,
    ZORP_TICKET);

/* --- One value of a key. Where value is a text, it is the value's name. A flag may hold several bits, and what you pass
 * stays yours. What becomes of a name that is taken or unknown is for the server to say. */

/* The value's tree and its flags; either output may be NULL. Release the tree with ATTR_freeValue. */
ZORP_REMOTE TessaryResult ATTR_getTessaryValue(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    const char *value,
    ZORP_NEW TessaryValue **hval,
    ZORP_OUT TessaryAttributeFlag *flag,
    ZORP_TICKET);

/* Adding and editing send the whole tree, with its attributes and the keys below it. */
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

/* --- Several values of a key in one request. flags[i] belongs to values[i]. */

/* These three replace all values of the key: by names, by trees, by trees with flags. A count of 0 leaves it none; a
 * positive one without the values is -88. */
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

/* These four do for each value what their namesakes above do for one. */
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

/* --- Export and import carry a key's values to another device or server, as JSON: an object with a member for each value,
 * which holds the value's attributes as strings and then, if it is unpublished, the mark for that.
 *
 *     {"Poster": {"width": "1190", "height": "1684"}, "Proof": {"unpublish": true}}
 *
 * Other flags, the keys below a value, locks and nested lists stay behind, and the text doesn't name the key. Both
 * operations answer -1 without the key or the text, and -10 when the server claims to have read the key and sends none. */

/* The selected values that the key has, or all of them when num_selected is below 1; with custom_flag only those that users
 * have made. Values without a name and attributes without a text are left out. */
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
 * a cancel doesn't stop the import, although the result is -103. */
ZORP_CLIENT TessaryResult ATTR_importValues(
    TessarySessionHandle *handle,
    int32 device_index,
    const char *key,
    const char *import_data,
    ZORP_TICKET);

/* --- What the server derives. The library passes it on, and its meaning is the server's. */

/* The command text of a key, or of one of its values. It is NULL where there is none. */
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

/* The settings that the server generates from attrs for the setting named. They fill a record of yours, which becomes an
 * empty list if the reply has none; release what it holds as for a solution of ATTR_checkConstraints. Ticket has no effect. */
ZORP_REMOTE TessaryResult ATTR_generatedSettingsWithSelectedAttrs(
    TessarySessionHandle *handle,
    TessaryAttributes *attrs,
    const char *setting,
    ZORP_OUT TessaryAttributes *return_settings,
    TessaryNBTicket *Ticket,
    ZORP_TICKET);

/* The same in a new list, for freeTessaryAttributes. This is the easier one. */
ZORP_REMOTE TessaryResult ATTR_generatedSettingsWithSelectedAttrs2(
    TessarySessionHandle *handle,
    TessaryAttributes *attrs,
    const char *setting,
    ZORP_NEW TessaryAttributes **return_settings,
    ZORP_TICKET);

/* --- Events of all devices. They need no session. A subscription runs until its ticket is cancelled, and ends with -103;
 * without a ticket it never returns. The ticket's count is 1 once it listens, and grows by 1 with each event, also when the
 * callback is NULL. The record is only lent to the callback. */

/* Every new value of a setting. The Ex form hands local_state to the callback. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult ATTR_getEvents(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryAttrEvent *),
    ZORP_TICKET);

ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult ATTR_getEventsEx(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryAttrEvent *, void *),
    void * local_state,
    ZORP_TICKET);

/* Every change of scopes, keys and their values. */
ZORP_CLIENT ZORP_SUBSCRIPTION TessaryResult ATTR_getScopeEvents(
    ZORP_INOUT TessaryServerHandle *server_handle,
    void (*callback)(TessaryScopeEvent *, void *),
    void * local_state,
    ZORP_TICKET);

/* A duplicate keeps an event beyond its callback, until the matching release. It shares the event's server_handle, so don't
 * use that field after a disconnect. Better pass NULL as the first argument, as for ATTR_freeKey. */
ZORP_COPY TessaryResult ATTR_duplicateTessaryAttrEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_INOUT TessaryAttrEvent **dest,
    TessaryAttrEvent *source);

ZORP_RELEASE TessaryResult ATTR_freeTessaryAttrEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryAttrEvent *ev);

ZORP_COPY TessaryResult ATTR_duplicateTessaryScopeEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    ZORP_INOUT TessaryScopeEvent **dest,
    TessaryScopeEvent *source);

ZORP_RELEASE TessaryResult ATTR_freeTessaryScopeEvent(
    ZORP_INOUT TessaryServerHandle *server_handle,
    TessaryScopeEvent *ev);

/* --- Versions: the library's and the server's. */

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
