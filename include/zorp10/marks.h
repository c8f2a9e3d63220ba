/* The marks in this library's declarations. They say what a C prototype can't, and an application never writes one. To the
 * compiler nearly all of them are nothing, so
 *
 *     ZORP_REMOTE TessaryResult FEAT_getFeatureList(
 *         ZORP_INOUT TessaryServerHandle *server_handle,
 *         ZORP_NEW_ARRAY(char *, features, num_features),
 *         ZORP_NEW_ARRAY(char *, values, num_features),
 *         ZORP_OUT int32 *num_features,
 *         ZORP_TICKET);
 *
 * asks the server, hands out two new arrays of one length, and is called like this:
 *
 *     char **features = NULL, **values = NULL;
 *     int32 count = 0;
 *     TessaryResult result = FEAT_getFeatureList(server, &features, &values, &count, NULL);
 *
 * Results are given here by their numbers; common.h has their names. */
#ifndef ZORP10_MARKS_H
#define ZORP10_MARKS_H

/* --- Parameters. One without a mark is an input: it stays yours, and may be released once the call has ended. */

/* The call writes where it points; the room is yours. */
#define ZORP_OUT

/* Read, then written. As the count of an array that the call fills it is the room there, then the number of entries that came.
 * On a server handle it asks nothing of you. */
#define ZORP_INOUT

/* Pass the address of a pointer: it gets something that the library allocates and you release. */
#define ZORP_NEW

/* An array, and the name of the parameter or field that counts its elements. ZORP_ARRAY as a parameter is an array of yours,
 * an input unless marked otherwise. ZORP_NEW_ARRAY is one that the library allocates and you release: pass the address of a
 * pointer to type. Arrays with one count are parallel: element i of each belongs to the same thing. */
#define ZORP_ARRAY(type, name, count) type *name
#define ZORP_NEW_ARRAY(type, name, count) type **name

/* The room that your text buffer must have, or each one in an array of them, with the NUL. A longer text is cut to fit. */
#define ZORP_SIZE(bytes)

/* Such a buffer's text is never cut, since it would name something else then. One that doesn't fit gives -10: all buffers and
 * their count are as they were, and what the library allocates is NULL. */
#define ZORP_WHOLE

/* What must not be missing.
 *   a callback, or the ticket     NULL is refused with -1
 *   an array of yours             NULL beside a positive count is refused with -88, and nothing is sent
 *   any other output              it is set after result 0: a reply that lacks it is -10. A boolean is 0 until the server
 *                                 says otherwise
 *   an array in a record          it is there whenever the record counts entries: a reply that lacks it is -10, and the output
 *                                 NULL. This holds for a record that is an output by itself, not for one inside another */
#define ZORP_REQUIRED

/* Never copied: INIT_copyNBInputBuffers leaves such a parameter out, and the copy of a record shares such a field. */
#define ZORP_ORIGINAL

#define ZORP_CREDENTIAL /* travels enciphered on every connection; INIT_encrypt tells what that protects from */
#define ZORP_CARRIER    /* of two sessions, the one whose connection carries the call */

/* The last parameter of an operation that can run in the background. With NULL the call returns when its work is done; nb.h
 * tells the other way. */
#define ZORP_TICKET TessaryNBTicket *nbticket

/* --- What an operation is. */

#define ZORP_REMOTE  /* one request to the server, which judges the arguments and decides the result */
#define ZORP_CLIENT  /* the library does work of its own, with any number of requests or none */
#define ZORP_LOCAL   /* takes no ticket, and runs on the calling thread */
#define ZORP_PLAIN   /* the same, and doesn't show in the call trace */

/* Gives these two numbers, the version of the family's interface in this library. */
#define ZORP_VERSION(major, minor)

/* Operations that only copy or release a record, with everything that it owns. common.h tells their rules; the last four
 * marks are departures from them. */
#define ZORP_COPY
#define ZORP_RELEASE
#define ZORP_PLACE_OPTIONAL /* NULL as the place for the copy is no error */
#define ZORP_KEEPS_PLACE    /* a NULL source leaves the place as it is */
#define ZORP_ONE_NODE       /* copies a list's node without those that follow it */
#define ZORP_KEEPS_ARRAY    /* releases the records of an array, but not the array */

/* --- How a call goes. */

/* An automatic connection doesn't repeat it once its request may have reached the server. After -9 you don't know whether it
 * took effect. Some operations without the mark aren't repeated either, from a certain step on. */
#define ZORP_ONCE

#define ZORP_SUBSCRIPTION /* watches or hands events to a callback until its ticket is cancelled; see nb.h */
#define ZORP_VERDICT      /* asks whether something is allowed or valid: a reply without an answer is -10, never a yes */
#define ZORP_ROOM         /* fills arrays of yours: -88 without their count; a reply with neither count nor array is -10 */
#define ZORP_UNCHECKED    /* takes a server handle whose connection is down, which other operations refuse */
#define ZORP_WORKER       /* runs on a thread of the library, even without a ticket */

/* --- What the call trace (common.h) shows of a parameter. */

#define ZORP_MASKED        /* nothing: it is a secret */
#define ZORP_BOUND(length) /* no more than the parameter length says that there is */
#define ZORP_WIDE          /* these bytes hold 32-bit characters: up to the one that is 0 */

/* --- Enumerations. */

/* The description of a value, for people. */
#define ZORP_MEANS(text)

/* Declares two functions that give a value's name and its description, such as trpc_enum_TessaryResult_get_name(result). Their
 * texts are constants: don't release them. A value without a name gives NULL, and so does a combination of bits. */
#define ZORP_LOOKUPS(type)                                    \
    char *trpc_enum_##type##_get_name(enum type enum_value); \
    char *trpc_enum_##type##_get_description(enum type enum_value)

/* --- For those who work on the library.
 *
 * The build reads the marks, and writes every layer, call format, trace line and record table from them. ZORP_REMOTE,
 * ZORP_VERSION, ZORP_COPY and ZORP_RELEASE need no body; the departures of a copy or release follow its mark directly. Keep
 * formatters away from these headers: the call trace prints each declaration's text as it stands, less a leading const.
 *
 * Once a remote call has been released, its declaration stays as it is, with its marks, its records and their values. Servers in
 * use know it only so: a changed one gives -99 there, or means something else. What has to differ becomes a new operation. */

#define ZORP_PHYSICAL /* a remote call for bodies written by hand; jobm.h offers one to applications */
#define ZORP_PUSH     /* sent one way: no reply is waited for */

/* What a remote call does to a print job (dl.h): opens, pushes, adds, checks, submits or discards. It is the last mark. */
#define ZORP_JOB(step)

#ifdef __cplusplus
#define ZORP_BEGIN _Pragma("GCC visibility push(default)") extern "C" {
#define ZORP_END } _Pragma("GCC visibility pop")
#define ZORP_INT32_ENUM : int32
#else
#define ZORP_BEGIN _Pragma("GCC visibility push(default)")
#define ZORP_END _Pragma("GCC visibility pop")
#define ZORP_INT32_ENUM
#endif

#endif
