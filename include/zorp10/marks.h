/* The marks with which the headers of this library say what a C prototype can't. Most of them mean nothing to the
 * compiler; the build reads them from the same headers and writes every layer, call format, trace line and record table
 * from them. A parameter without a mark is an input. Keep formatters away from these headers: the call trace prints
 * each declaration's text as it stands, less a leading const. */
#ifndef ZORP10_MARKS_H
#define ZORP10_MARKS_H

#ifdef __cplusplus
#define ZORP_BEGIN _Pragma("GCC visibility push(default)") extern "C" {
#define ZORP_END } _Pragma("GCC visibility pop")
#define ZORP_INT32_ENUM : int32
#else
#define ZORP_BEGIN _Pragma("GCC visibility push(default)")
#define ZORP_END _Pragma("GCC visibility pop")
#define ZORP_INT32_ENUM
#endif

/* What stands behind an operation. */
#define ZORP_REMOTE               /* one remote call of the same name */
#define ZORP_CLIENT               /* a body written by hand, run on a ticket */
#define ZORP_LOCAL                /* a body written by hand, run on the caller's thread: no ticket */
#define ZORP_PLAIN                /* an exported function without trace, checks or layers */
#define ZORP_VERSION(major, minor) /* answers the family's interface version, which also goes out with its remote calls */
#define ZORP_PHYSICAL             /* a remote call that only bodies written by hand make */

/* Operations that only copy or release a record, with everything it owns; common.h tells what they answer. They run on
 * a ticket if they take one, and may be ZORP_PLAIN. The last four marks follow the first two directly. */
#define ZORP_COPY                 /* takes a place for the copy, and the source */
#define ZORP_RELEASE              /* takes a record, or an array of records and its count */
#define ZORP_PLACE_OPTIONAL       /* a NULL place is no error */
#define ZORP_KEEPS_PLACE          /* a NULL source leaves the place as it is */
#define ZORP_ONE_NODE             /* copies a list's node without those that follow it */
#define ZORP_KEEPS_ARRAY          /* releases the records, but not their array */

/* How an operation is called. */
#define ZORP_UNCHECKED            /* takes a server handle in any state */
#define ZORP_ONCE                 /* must not be repeated once its request went out */
#define ZORP_PUSH                 /* sent one way: no reply is waited for */
#define ZORP_VERDICT              /* asks whether something is allowed or valid: no reply is -10, never a yes */
#define ZORP_ROOM                 /* its count tells the room in the caller's arrays: -88 without it, and no reply is -10 */
#define ZORP_SUBSCRIPTION         /* runs until its ticket is cancelled, and no call of it runs on the server */
#define ZORP_WORKER               /* always gets a worker thread, even when its caller waits */

/* Which way a parameter goes. */
#define ZORP_OUT
#define ZORP_INOUT
#define ZORP_NEW                  /* an output that the library allocates; the caller releases it */

/* Arrays with their count. The first is an array of the caller's, the second one that the library allocates. */
#define ZORP_ARRAY(type, name, count) type *name
#define ZORP_NEW_ARRAY(type, name, count) type **name

/* What else is to be known of a parameter. */
#define ZORP_SIZE(bytes)          /* the size of the caller's text buffer, or of each one in an array of them */
#define ZORP_BOUND(length)        /* the parameter that bounds how much of the text is traced */
#define ZORP_WIDE                 /* an array of bytes that holds 32-bit characters: the trace stops after the one that is 0 */
#define ZORP_CREDENTIAL           /* enciphered on the wire */
#define ZORP_MASKED               /* never shown in the trace */
#define ZORP_ORIGINAL             /* the caller's own: the body gets no private copy of it, and a copied record shares it */
#define ZORP_CARRIER              /* with two sessions: the one whose connection carries the call */

/* A caller's text buffer, or an array of them, whose text is never cut, since it would name something else then. One that
 * doesn't fit gives -10: all buffers and their count are as on entry, and what the library allocates is NULL. */
#define ZORP_WHOLE

/* What must not be missing; without this mark it may be.
 *   a callback, or the ticket        the call is refused with -1
 *   an input or caller's array       -88 when it is NULL although its count is positive; nothing is sent
 *   any other output, or IN,OUT      a reply with result 0 that lacks it is -10; a boolean is 0 until the server says otherwise
 *   an array in a record             a reply with result 0 whose record counts entries but lacks it is -10, and the output NULL;
 *                                    this holds for a record that is an output by itself, not for one inside another */
#define ZORP_REQUIRED

/* The trailing ticket of every operation that can run in the background. */
#define ZORP_TICKET TessaryNBTicket *nbticket

/* An enumerator's description for people. */
#define ZORP_MEANS(text)

/* The lookups of an enumeration: the name and the description of a value, or NULL for a value that has none. The texts
 * are constants. */
#define ZORP_LOOKUPS(type)                                    \
    char *trpc_enum_##type##_get_name(enum type enum_value); \
    char *trpc_enum_##type##_get_description(enum type enum_value)

#endif
