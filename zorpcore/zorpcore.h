/* The core library beneath zorp10: heap, traces, threads, tickets, call formats, connections and events.
 *
 * Most applications need nothing of this header. Two things are meant for them: switching the traces while they run
 * (trpc_tessary_global_set_dumpfile, tessary_core_set_dumpfile_detail_level, trpc_tessary_global_set_debug_bitmask), and, for one
 * that is a print server itself, trpc_lpc_register.
 *
 * zorp10 reaches it through these C operations alone, so that either library can be replaced without the other. What it includes
 * beside this header (pipe_signal.h, standard_descriptors.h) is inline.
 * Core failures are negative numbers. A connection is known by its connection number, an int32 above 0 that is never
 * used twice in a process; -1 stands for none. Every block handed out comes from the core's heap. */
#ifndef ZORPCORE_H
#define ZORPCORE_H

#include <sys/socket.h>

#include <zorp10/common.h>

ZORP_BEGIN

typedef struct tshx tshx; /* the record behind a connected server handle, below */

/* --- Heap. A size that is negative or can't be had gives NULL; freeing NULL and copying NULL are harmless. */
void *tessary_core_malloc(int32 size);
void *tessary_core_calloc(int32 count, int32 size);
void *tessary_core_realloc(void *block, int32 size);
char *tessary_core_strdup(const char *text);
void tessary_core_free(void *block);

/* --- Load and version. */
#define ZORPCORE_VERSION_SIZE 64 /* no version text is longer, its NUL included */
/* Non-zero when this core is the expected version. */
int32 tessary_core_check_lib_version(const char *expected_version, const char *tag);
const char *tessary_core_report_version(void);
int32 _tessary_initialize(void);
int32 _tessary_uninitialize(void);

/* --- Time and text. */
int64 tessary_core_time(int64 *seconds);
char tessary_printable_char(uint8 byte);
void tessary_perror(const char *text);

/* --- Debug trace: lines for developers. Without a hook they go to standard error. */
void tessary_trace1(const char *source, int32 line, const char *format, ...) __attribute__((format(printf, 3, 4)));
void tessary_trpc_trace_set_hook(void (*hook)(char *line, void *state), void *state);
int32 trpc_tessary_global_get_debug_bitmask(void);
void trpc_tessary_global_set_debug_bitmask(int32 mask); /* 1: the steps of connects and the like; at first ZORP_DEBUG */
void tessary_core_set_assert_callback(void (*callback)(char *expression, char *source, int line));
void tessary_core_do_assert(const char *expression, const char *source, int32 line);

/* --- Call trace: where it goes, how much it shows, and the lock that keeps its blocks whole. */
const char *trpc_tessary_global_get_dumpfile(void); /* NULL: off. The text stays valid for the life of the process. */
/* "stdout" or "-", "stderr", a file to append to, or NULL; at first ZORP_TRACE. Connections that exist keep their own target. */
void trpc_tessary_global_set_dumpfile(const char *target);
int32 tessary_core_get_dumpfile_counter(void); /* a new call id, never 0 */
int32 tessary_core_get_dumpfile_detail_level(void);
/* The sum of 8 (the POSIX thread id) and 16 (records field by field); at first ZORP_TRACE_DETAIL. */
void tessary_core_set_dumpfile_detail_level(int32 bits);
void tessary_core_take_dumpfile_mutex(void);
void tessary_core_give_dumpfile_mutex(void);
/* Marks the outputs of a call as written; gives the id back when they were already. */
int32 tessary_core_set_dumpfile_exit_flag(int32 call_id, int32 same_call_id);

/* --- Signals: taken and given by different threads, so semaphores rather than mutexes. Created free, whatever the kind. */
typedef struct osa_mutex osa_mutex;
osa_mutex *osa_mutex_create(int32 kind);
int32 osa_mutex_take(osa_mutex *mutex);
int32 osa_mutex_trytake(osa_mutex *mutex);                                       /* 0: taken */
int32 osa_mutex_take_timed(osa_mutex *mutex, int32 seconds, int32 microseconds); /* 0: taken */
int32 osa_mutex_give(osa_mutex *mutex);                                          /* giving a free one changes nothing */
void osa_mutex_destroy(osa_mutex *mutex);

/* --- Threads. */
typedef struct nb_thread nb_thread;
int32 nb_spawn_thread2(nb_thread **thread, int32 (*function)(void *argument), void *argument); /* 0: started */
int32 nb_wait_thread(nb_thread *thread); /* joins the thread and releases it */

/* --- Red-black trees of payloads. The empty tree and every missing child is the sentinel. */
typedef struct rbt_node rbt_node;
struct rbt_node {
    void *payload;
    rbt_node *parent;
    rbt_node *left;
    rbt_node *right;
    int32 red;
};
typedef int32 (*rbt_compare)(const void *left, const void *right);
rbt_node *rbt_get_NIL(void);
/* Gives the payload, or with replace the earlier payload with an equal key whose place it took. Without replace an
 * equal payload stays and is given back. NULL: no memory. */
void *rbt_insert(rbt_node **root, void *payload, rbt_compare compare, int32 replace);
void *rbt_find(rbt_node *root, const void *probe, rbt_compare compare); /* NULL: none */
void rbt_freenode(rbt_node *node);                                      /* one node, not its payload or children */

/* --- Tickets: calls on worker threads. All take the ticket's record; what they know of it goes by its ID.
 *
 * trpc_nb_spawn2 starts layer(block) and gives the ticket its ID. 0: started, and the layer now owns the block; otherwise
 * the caller keeps it. A ticket whose ID is 0 belongs to a caller that waits for it at once, with
 * nb_wait_check_progress_and_destroy: that thread then runs the layer itself, which saves two thread changes a call.
 * Every other ticket gets a worker. A ticket still in use is refused with -61. */
int32 trpc_nb_spawn2(TessaryNBTicket *ticket, TessaryResult (*layer)(void *block), void *block, int32 work, const char *name,
                     int32 uid);
enum zorpcore_work { ZORPCORE_NO_WORK = -1, ZORPCORE_REMOTE_CALL, ZORPCORE_CLIENT_BODY, ZORPCORE_SUBSCRIPTION };
int32 nb_running_work(const TessaryNBTicket *ticket); /* as it was started; ZORPCORE_NO_WORK once the layer has returned */
int32 nb_on_dedicated_thread(const TessaryNBTicket *ticket); /* non-zero: it runs on a handle with that field set */
int32 nb_wait_check_progress_and_destroy(TessaryNBTicket *ticket, float32 *percent, int32 *count, TessaryResult *result);
/* Both wait for the call's end and its callbacks. In the call's own work they fail, and in a callback they wait for nothing. */
int32 nb_wait(TessaryNBTicket *ticket);
int32 nb_destroy(TessaryNBTicket *ticket);
/* Released when its call ends, after its callbacks; the record may be used again at once. */
int32 nb_abandon(TessaryNBTicket *ticket);
/* For the call's own work, which may outlive the record of a caller that has abandoned it. */
int64 nb_ticket_id(const TessaryNBTicket *ticket);
TessaryServerHandle *nb_ticket_handle(const TessaryNBTicket *ticket); /* as it was when the call started */
/* Runs release(left) when the ticket is released: for what the call leaves to threads that may still look at it. */
int32 nb_leave(TessaryNBTicket *ticket, void (*release)(void *left), void *left);
int32 nb_cancel(TessaryNBTicket *ticket);
int32 nb_is_canceled(TessaryNBTicket *ticket);
int32 nb_check_canceled_oneshot(TessaryNBTicket *ticket);
int32 nb_block_until_canceled(TessaryNBTicket *ticket); /* 0: cancelled */
int32 nb_check_progress(TessaryNBTicket *ticket, float32 *percent, int32 *count, TessaryResult *result);
int32 nb_update_progress(TessaryNBTicket *ticket, int32 count_increment, float32 percent); /* 1: cancelled */
/* 0: one of the increments reached (0 = not watched), 3: the call ended first, 2: cancelled. */
int32 nb_wait_for_progress(TessaryNBTicket *ticket, int32 count_increment, int32 unused, float32 percent_increment);
/* The awaited call's result when it ended first, else non-zero. own may be NULL; 0 seconds: no limit. */
int32 nb_wait_on_nbt_or_cancel_or_timeout(TessaryNBTicket *awaited, TessaryNBTicket *own, int32 seconds);
/* Callbacks of one ticket run one at a time, on whichever thread brings them about, and may use their ticket freely. Those
 * for the end run once, at once if it has passed. A progress callback runs when one of its steps is reached, counted from
 * its last run, the first from the call's start, and once more after the end. A new callback takes the old one's place. */
int32 nb_register_callback(TessaryNBTicket *ticket, void (*callback)(char *state), void *state);
int32 nb_register_aux_callback(TessaryNBTicket *ticket, void (*callback)(char *state), void *state);
int32 nb_register_progress_callback(TessaryNBTicket *ticket, void (*callback)(char *state), void *state, int32 count_step,
                                    float32 percent_step);
/* For a call that others wait for, perhaps in its own callback. After the first its callbacks run on a thread of their own, so
 * that the call goes on, and so does a thread that registers one when it is due already. The second waits until no callback runs;
 * once the ticket is cancelled, none begins before the call's end. */
int32 nb_call_back_aside(TessaryNBTicket *ticket);
int32 nb_wait_for_callback(TessaryNBTicket *ticket);
/* How many tickets run calls on the handle, less the caller's own; never below 0. */
int32 nb_server_handle_in_use(TessaryServerHandle *handle, int32 own_tickets);

/* --- Call formats: from a format and its arguments to bytes and back. The bytes carry their own length. */
typedef struct zorpcore_cipher {
    char *buffer; /* a position in a stream cipher; ours seals whole messages and has none */
    int32 offset;
} zorpcore_cipher;
/* A connection's cipher states, valid until the same thread asks for another connection's. NULL: no such connection. */
zorpcore_cipher *tessary_get_fish_state_out(int32 uid);
zorpcore_cipher *tessary_get_fish_state_in(int32 uid);
/* The length, 0 or more, with the bytes in a new block; a negative value is a failure. */
int32 trpc_client_trpc_sprintf(int32 version, int32 encrypted, zorpcore_cipher *out, char **buffer, const char *format, ...);
/* 0, or negative for bytes that don't fit the format: then the result (a first "%n") is TESSARY_RESULT_PROTOCOL_ERROR,
 * outputs in new storage are NULL and everything else is as it was. */
int32 trpc_client_trpc_sscanf(int32 version, int32 encrypted, zorpcore_cipher *in, const char *buffer, const char *format, ...);
/* Non-zero when the bytes of this thread's latest success lacked a number or flag that had a place. A count is lacking unless it
 * or one of its arrays has come; it is 0 then. */
int32 trpc_client_trpc_sscanf_lacked_number(void);
int32 trpc_client_trpc_sscanf_lacked_count(void); /* the same for counts alone */
/* As trpc_client_trpc_sscanf, recording each allocation in a list that starts as NULL. */
int32 trpc_client_trpc_sscanf_with_alloc_tail(void **allocations, int32 version, int32 encrypted, zorpcore_cipher *in,
                                              const char *buffer, const char *format, ...);
void trpc_client_trpc_sscanf_free_allocs(void **allocations);

/* --- Remote calls. */
enum {
    ZORPCORE_NO_CONNECTION = -16,   /* the request never went out */
    ZORPCORE_CONNECTION_LOST = -17, /* it may have reached the server */
    ZORPCORE_ONE_WAY = -60,         /* sent, and no reply is to come */
    ZORPCORE_BAD_COUNT = -88,
    ZORPCORE_NO_REPLY = -90,      /* none in time */
    ZORPCORE_NOT_SENT = -91,      /* its time was up before it could go out; service calls say ZORPCORE_NO_REPLY */
    ZORPCORE_UNKNOWN_CALL = -100, /* the server doesn't have it */
    ZORPCORE_MALFORMED = -101,    /* it can't be read, or can't be sent */
    ZORPCORE_CANCELLED = -1027
};
/* 0 or more: done, with the reply, if there is one, in a new block. A call without a fingerprint is one of the core's
 * own service calls: its request is a plain text, and the server answers most of them in the return code.
 * Timeouts are in seconds, 0 or less for none; the idle one counts from the server's last sign of life, or from when its host
 * last got more of what was sent. A percentage in a sign of life goes to the ticket, whose progress callback runs in here.
 * A pushed call is one way. ZORPCORE_UNLESS_SILENT is for what the server only has to be told: the reply is awaited, but for 8
 * seconds of silence at most, and while the server keeps silent (trpc_keeps_silent) such calls are pushed. */
enum zorpcore_bulk { ZORPCORE_AWAITED, ZORPCORE_PUSHED, ZORPCORE_UNLESS_SILENT };
int32 trpc_call(int32 uid, const char *name, const char *request, int32 length, const char *cipher_position, char **reply,
                int32 version, int32 major, int32 minor, int32 total_timeout, int32 idle_timeout, int32 bulk,
                const char *fingerprint, TessaryNBTicket *ticket, const char *tag);
/* Non-zero from when a call has waited in vain through 3 seconds of the server's silence or more, until the server is heard. Only
 * waits that have ended after that moment count: in nanoseconds of CLOCK_MONOTONIC, 0 for all. */
int32 trpc_keeps_silent(int32 uid, int64 since);
TessaryResult tessary_client_trpc_map_return_codes(int32 code, TessaryServerHandle *handle, const char *name);
/* 1: the server has the call with this interface, 0: with another, -2: not known. */
int32 trpc_client_fingerprint_lookup(TessaryServerHandle *handle, const char *call, const char *interface);
void trpc_client_add_fingerprints(TessaryServerHandle *handle, const char *reply);

/* --- Calls served in this process: a host that is a server itself fills the register, and INIT_useLPC turns to it. The function
 * for an operation is registered as "trpc_actual_" and the operation's name. It gets the operation's arguments without server
 * handle and ticket, a session as its ID, and one more NULL at the end; what it hands out must come from the core's heap. */
typedef void (*trpc_lpc_function)(void);
trpc_lpc_function trpc_lpc_lookup(const char *name);
void trpc_lpc_register(const char *name, trpc_lpc_function function); /* NULL takes it out again */
/* What the served function "trpc_server_lpc_test", a char *(void), answers. */
#define TRPC_SERVER_LPC_ANSWER "yes, this is the server in the same process"
int32 init_he_is_me(TessaryServerHandle *handle); /* non-zero: the server runs on this host */
void tessary_core_heap_enable_lpc(void);

/* --- Connections. */
/* A connection number, or why there is none: one of these, ZORPCORE_NO_CONNECTION, or 0 for any other failure. A version of 0 or
 * less leaves the choice to the two cores; the agreed one is written back. */
enum {
    ZORPCORE_HOST_NOT_FOUND = -2,
    ZORPCORE_SYSTEM_ERROR = -4, /* no memory, threads or descriptors */
    ZORPCORE_VERSION_NOT_AGREED = -28,
    ZORPCORE_REFUSED = -73 /* by the server */
};
int32 tessary_trpc_io_initialize(const char *host, int32 port, int32 *version, int32 timeout, int32 io_flags, int32 tls_mode);
void tessary_trpc_io_disconnect(int32 uid);
/* Gives a handle the number of a new connection. A call that reads it there finds the handle's interests and callbacks by it,
 * also before the connection is bound. */
void tessary_set_connection(TessaryServerHandle *handle, int32 uid);
/* Binds a connection to its handle, and with it the interests and callbacks that the handle's last connection had, unless
 * that one was given up with killpack. When the core finds the connection broken, it gives the record's fbsignal, once. */
void tessary_init_packager(TessaryServerHandle *handle, tshx *record);
/* Tells the new connection's server of those interests. It comes last: the server pushes events from that moment on, in the
 * encoding that has been agreed until then. */
void tessary_renew_interests(TessaryServerHandle *handle);
/* After it with killpack none of the handle's callbacks runs, unless one of them is calling. */
void tessary_uninit_packager(TessaryServerHandle *handle, tshx *record, int32 killpack);
int32 tessary_check_for_existing_server_handle(TessaryServerHandle *handle); /* non-zero: in use */
void tessary_core_redirect_localhost(const char **host, int32 *port);
int32 tessary_get_server_status_event(TessaryServerHandle *handle, int32 seconds); /* 0: it arrived in time */
int32 check_monitor_host_status(int32 uid); /* non-zero: the server sleeps, and the connection stands */
int32 tessary_get_connection_address(int32 uid, struct sockaddr **address, socklen_t *length);
int32 tessary_is_pipe(TessaryServerHandle *handle);
int32 tessary_is_tls(TessaryServerHandle *handle);
/* A copy of a server handle for an event that outlives its callback, and its release. It has the number, the version and the
 * encryption of its original's present connection, but no record: the library makes its calls on the original (common.h). A
 * copy of a copy has the same original. */
int32 tessary_duplicateTessaryServerHandle(TessaryServerHandle **destination, TessaryServerHandle *source);
void tessary_freeTessaryServerHandle(TessaryServerHandle *handle);
/* The handle itself unless it is a copy; NULL for a copy that is cut off. Only the address is looked at. */
TessaryServerHandle *tessary_original_of(TessaryServerHandle *handle);
/* For good, whatever becomes of the handle. Giving its connection up with killpack does so too. */
void tessary_cut_off_copies(TessaryServerHandle *handle);
/* Sets the field of that name in a handle and in all its copies, whichever of them is given. */
void tessary_set_encrypted(TessaryServerHandle *handle, int32 encrypted);
/* The texts with which a handle logs in, copied and replaced in one piece: calls read them while they are revised. Without
 * memory the result is TESSARY_RESULT_SYSTEM_ERROR: both copies are NULL, or the handle keeps the texts that it had. */
int32 tessary_copy_credentials(TessaryServerHandle *handle, char **username, char **password);
int32 tessary_replace_credentials(TessaryServerHandle *handle, const char *username, const char *password);

/* --- Events that a server pushes. Callbacks of one connection run one at a time, on a thread of their own. */
typedef struct zorpcore_report { /* what is reported into an event channel: 56 bytes */
    int32 reserved;
    int32 code; /* the event class */
    int32 sub_state;
    int32 value;
    int32 index;
    int32 unused[5];
    void *data;
    int32 data_length;
} zorpcore_report;
typedef struct zorpcore_event { /* what a callback gets, valid during the call; a NUL stands behind the data */
    int32 connection;
    int32 reserved;
    int32 code;
    int32 sub_state;
    int32 value;
    int32 index;
    int32 unused[6];
    void *data;
    int32 data_length;
} zorpcore_event;
typedef void (*zorpcore_event_callback)(zorpcore_event *event, void *state);
int32 trpc_get_con_handle(int32 uid); /* the connection's event channel, 0 or more; negative: none */
int32 tessary_lookup_con_handle(TessaryServerHandle *handle);
/* After a result of 0 with sealed, the handle's events arrive sealed: those of every interest, and over its later connections
 * too. So the interests have no use for their own flag. Reports are always sealed. */
int32 con_seal_events(int32 uid, int32 sealed);
int32 con_set_interest(TessaryServerHandle *handle, int32 uid, int32 code, int32 on, int32 unused, int32 encrypted);
int32 con_unset_interest(TessaryServerHandle *handle, int32 uid, int32 code, int32 on, int32 unused, int32 encrypted);
/* Sets or withdraws several in their order, for a subscription that began at that moment. While the server has kept silent since
 * (trpc_keeps_silent), it is told of them but isn't waited for; for a withdrawal any silence will do. Negative: it may have missed
 * one. That is set again with the next subscription to it, and after a reconnection. */
int32 con_change_interests(int32 uid, const int32 *codes, int32 count, int32 wanted, int64 begun);
/* The same callback with the same state is called once for each event that arrives from now on, however often it was added. */
int32 con_add_callback(int32 uid, zorpcore_event_callback callback, void *state);
/* When it returns, the callback neither runs nor will run with this state, unless the callback itself is calling. */
int32 con_delete_callback(int32 uid, zorpcore_event_callback callback, void *state);
int32 trpc_blocking_CON_report_event(TessaryServerHandle *handle, int32 con_handle, zorpcore_report *report, int32 unused);

/* --- The record behind a connected server handle. The library makes and owns it; the core finds it through the link
 * behind the handle's host text. */
struct tshx {
    char *protocol;
    int32 push_allowed;
    int32 idle_timeout_secs;
    char **core_names;
    char **core_values;
    int32 core_count;
    int32 fubar; /* 0 connected, 1 given up by force, 2222 new, 3333 disconnected */
    int32 custom_impose;
    int32 ostrel_codebase;
    int32 rip_hold_new_job;
    osa_mutex *fbsignal;
    TessaryNBTicket *reconnect_ticket;
    TessaryResult reconnect_ended; /* not 0: why that ticket's call makes no further connection, and is about to end */
    int32 copy_nb_inputs;
    boolean no_password_login;
    char *application_name;
    char *application_key;
    int32 utf8_connection;
    int32 utf8_requested;
    char *client_key;
    char *client_version;
    int32 event_con_handle;
    int32 event_channel_ready;
    osa_mutex *event_channel_signal;
    char *dump_file;
    int32 port;
    int32 archive_workaround;
};
tshx *tessary_get_tshx(TessaryServerHandle *handle); /* NULL: none */

ZORP_END

#endif
