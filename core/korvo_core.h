/*
 * The C interface of Korvo's core library.
 *
 * - Every function that can fail answers a korvo_status; the number means the same class of failure everywhere.
 * - A range of bytes is a pointer and a length. Null with length 0 is the empty range; null with any other length is
 *   KORVO_INVALID_ARGUMENT, and so are a range that runs past the end of the address space and an output that overlaps
 *   an input, a state or another output. Values of a fixed size are bare pointers and never null, unless said so.
 * - A state lives in memory of the caller: ask the family's size and alignment, allocate, call its init. A state never
 *   moves: one that was copied elsewhere is refused. One thread at a time uses it. Its deinit wipes it.
 * - The library allocates nothing for its caller and keeps no pointer beyond a call, unless a function says so.
 */
#ifndef KORVO_CORE_H
#define KORVO_CORE_H

#include <stddef.h>
#include <stdint.h>

#define KORVO_EXPORT __attribute__((visibility("default")))

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Statuses ------------------------------------------------------------------------------------------------- */

typedef uint32_t korvo_status;

enum {
    KORVO_SUCCESS = 0,
    KORVO_INVALID_ARGUMENT = 1,
    KORVO_TOO_SHORT = 2, /* the input lacks its fixed header, or the output has no room */
    KORVO_BAD_STATE = 3, /* no such state, not in this phase, or closed */
    KORVO_AUTHENTICATION_FAILED = 4,
    KORVO_REPLAY = 5,
    KORVO_TOO_LARGE = 6,
    KORVO_WRONG_TARGET = 7,
    KORVO_SEQUENCE_GAP = 8,
    KORVO_ENTROPY_FAILED = 9,
    KORVO_BUSY = 10,
    KORVO_MALFORMED = 11,
    KORVO_UNEXPECTED_RECORD = 12,
    KORVO_EXPIRED = 15,
    KORVO_CONTEXT_CHANGED = 16,
    KORVO_NOT_PERMITTED = 17,
    KORVO_STALE_TICKET = 18,
    KORVO_HISTORY_NEEDED = 19,
    KORVO_INCOMPATIBLE = 20
};

/* ---- The interface itself, and the memory that each family's state needs --------------------------------------- */

KORVO_EXPORT uint32_t korvo_abi_version(void); /* 1 */

KORVO_EXPORT size_t korvo_remote_client_size(void);
KORVO_EXPORT size_t korvo_relay_egress_size(void);
KORVO_EXPORT size_t korvo_replica_size(void);
KORVO_EXPORT size_t korvo_history_size(void);
KORVO_EXPORT size_t korvo_fleet_size(void);
KORVO_EXPORT size_t korvo_projection_size(void);
KORVO_EXPORT size_t korvo_product_size(void);
KORVO_EXPORT size_t korvo_voice_size(void);
KORVO_EXPORT size_t korvo_voice_turn_size(void);
KORVO_EXPORT size_t korvo_voice_updates_size(void);
KORVO_EXPORT size_t korvo_voice_trace_size(void);
KORVO_EXPORT size_t korvo_asset_verifier_size(void);

KORVO_EXPORT size_t korvo_channel_alignment(void);
KORVO_EXPORT size_t korvo_direct_reassembly_alignment(void);
KORVO_EXPORT size_t korvo_fleet_align(void);
KORVO_EXPORT size_t korvo_handshake_alignment(void);
KORVO_EXPORT size_t korvo_history_alignment(void);
KORVO_EXPORT size_t korvo_preview_response_alignment(void);
KORVO_EXPORT size_t korvo_product_alignment(void);
KORVO_EXPORT size_t korvo_projection_alignment(void);
KORVO_EXPORT size_t korvo_relay_egress_alignment(void);
KORVO_EXPORT size_t korvo_remote_client_alignment(void);
KORVO_EXPORT size_t korvo_replica_alignment(void);
KORVO_EXPORT size_t korvo_voice_alignment(void);
KORVO_EXPORT size_t korvo_voice_trace_alignment(void);
KORVO_EXPORT size_t korvo_voice_turn_alignment(void);
KORVO_EXPORT size_t korvo_voice_updates_alignment(void);
KORVO_EXPORT size_t korvo_asset_verifier_alignment(void);

/* ---- Types that several families share ------------------------------------------------------------------------- */

/* One run of one session on one computer. Equal when all 48 bytes are. */
typedef struct {
    uint8_t host[16];
    uint8_t session[16];
    uint8_t incarnation[16];
} korvo_target;

/* UTF-8 that ends with its length. */
typedef struct {
    const char *bytes; /* never null */
    size_t length;
} korvo_text;

/* Names a plan or a queued item of one state. */
typedef struct {
    uint64_t owner;
    uint64_t id;
} korvo_plan_token;

/* ---- Envelopes: what app and host say to each other ------------------------------------------------------------ */

typedef struct {
    uint32_t kind; /* 1 to 8 */
    uint8_t correlation[16];
    const uint8_t *body;
    size_t body_length;
} korvo_envelope;

KORVO_EXPORT korvo_status korvo_envelope_encode(const korvo_envelope *envelope, uint8_t *output, size_t capacity,
                                                size_t *written);

/* The envelope's body stays where it is, inside `bytes`. */
KORVO_EXPORT korvo_status korvo_envelope_decode(const uint8_t *bytes, size_t length, korvo_envelope *envelope);

/* How long the whole envelope is that begins with these 32 bytes or more. */
KORVO_EXPORT korvo_status korvo_envelope_size(const uint8_t *bytes, size_t length, size_t *total);

/* ---- Hello: do client and host speak the same versions? --------------------------------------------------------- */

KORVO_EXPORT korvo_status korvo_hello_request(const uint8_t *id, size_t id_length, uint8_t *output, size_t capacity,
                                              size_t *written);

/* KORVO_INCOMPATIBLE when the host speaks other versions. The scratch holds the reply while it is read. */
KORVO_EXPORT korvo_status korvo_hello_validate(const uint8_t *reply, size_t length, uint8_t *scratch,
                                               size_t scratch_length);

/* ---- The remote client: the app's end of the encrypted channel to a host on another computer -------------------- */

/* X25519. */
KORVO_EXPORT korvo_status korvo_public_key(const uint8_t secret[32], uint8_t public_key[32]);

typedef struct {
    uint32_t abi;         /* korvo_abi_version() */
    uint8_t reserved;     /* 0 */
    uint8_t flags;        /* 1: with an invitation, 2: through the relay */
    uint8_t fixed_one;    /* 1 */
    uint8_t has_psk;      /* 1 with an invitation, else 0 */
    uint8_t local_secret[32];
    uint8_t host_key[32];
    uint8_t psk[32];      /* the invitation's secret */
    int32_t (*random)(void *context, uint8_t *buffer, size_t length); /* 0 on success */
    void *random_context;
    uint8_t host_id[16];
    uint8_t session_id[8]; /* fresh for each channel, not zero */
    uint8_t invitation_id[16];
    uint8_t generation_id[16];
    uint32_t generation_serial;
    uint8_t relay_route[16];
} korvo_remote_client_options;

enum {
    KORVO_CHANNEL_OPEN = 0,
    KORVO_CHANNEL_REPLY = 1,  /* send the reply record to the host before anything else */
    KORVO_CHANNEL_BUSY = 2,   /* the host has no room now; this channel is over */
    KORVO_CHANNEL_CLOSED = 3  /* the host closed the channel */
};

/* Keeps `assembly` (32 to 2,101,280 bytes) until deinit: envelopes from the host are put together in it. */
KORVO_EXPORT korvo_status korvo_remote_client_init(void *state, size_t length,
                                                   const korvo_remote_client_options *options, uint8_t *assembly,
                                                   size_t assembly_capacity);

/* The first record for the host: 193 bytes, or 273 with a generation. */
KORVO_EXPORT korvo_status korvo_remote_client_first(void *state, uint8_t *output, size_t capacity, size_t *written);

/* The host's answer to it. Through the relay it brings a mailbox reply, and `has_reply` is 1. */
KORVO_EXPORT korvo_status korvo_remote_client_accept(void *state, const uint8_t *record, size_t length,
                                                     uint8_t mailbox_reply[32], uint32_t *has_reply);

/* The record with one chunk of an envelope; korvo_direct_chunk_count says how many there are. Seal them in order. */
KORVO_EXPORT korvo_status korvo_remote_client_seal(void *state, const uint8_t *envelope, size_t length, uint16_t chunk,
                                                   uint8_t *output, size_t capacity, size_t *written);

/*
 * A record from the host. `has_envelope` is 1 when it completed an envelope, which then lies at the start of the
 * assembly buffer until korvo_remote_client_reset. `reply` has room for 289 bytes or more. `event` is one of
 * KORVO_CHANNEL_OPEN to KORVO_CHANNEL_CLOSED.
 */
KORVO_EXPORT korvo_status korvo_remote_client_receive(void *state, const uint8_t *record, size_t length, uint8_t *work,
                                                      size_t work_length, uint32_t *has_envelope,
                                                      size_t *envelope_length, uint8_t *reply, size_t reply_capacity,
                                                      size_t *reply_length, uint32_t *event);

/* Makes room for the next envelope. */
KORVO_EXPORT korvo_status korvo_remote_client_reset(void *state);

/* The closing record, 289 bytes. */
KORVO_EXPORT korvo_status korvo_remote_client_close(void *state, uint8_t *output, size_t capacity, size_t *written);

KORVO_EXPORT void korvo_remote_client_deinit(void *state);

KORVO_EXPORT korvo_status korvo_direct_chunk_count(const uint8_t *envelope, size_t length, uint16_t *count);

/* ---- The wire: records over a direct connection and through the relay ------------------------------------------- */

/* On a direct connection each record follows 4 bytes that tell its length. */
KORVO_EXPORT korvo_status korvo_direct_record_length(const uint8_t prefix[4], size_t *length);

KORVO_EXPORT korvo_status korvo_relay_batch_encode(const uint8_t *record, size_t length, uint8_t *output,
                                                   size_t capacity, size_t *written);

/* Copies record number `index` out of a batch. Success with nothing written is the end of the batch. */
KORVO_EXPORT korvo_status korvo_relay_batch_frame(const uint8_t *batch, size_t length, uint32_t index, uint8_t *output,
                                                  size_t capacity, size_t *written);

KORVO_EXPORT korvo_status korvo_relay_route_v2(const uint8_t public_key[32], uint32_t epoch, uint8_t route[16]);

KORVO_EXPORT korvo_status korvo_relay_ticket(const uint8_t secret[32], uint8_t ticket[32]);

/* ---- The relay egress planner: which records go to the relay together, and when --------------------------------- */

enum { KORVO_EGRESS_WEBSOCKET = 1, KORVO_EGRESS_HTTP = 2 };

enum {
    KORVO_EGRESS_IDLE = 0,
    KORVO_EGRESS_WAIT = 1,    /* until the deadline */
    KORVO_EGRESS_READY = 2,   /* a batch could go now */
    KORVO_EGRESS_SEND = 3,    /* send the tickets' records, in this order, as one batch */
    KORVO_EGRESS_BLOCKED = 4  /* a batch is still under way */
};

typedef struct {
    korvo_plan_token batch;
    uint64_t deadline;
    korvo_plan_token tickets[32];
    uint32_t count;
    uint32_t bytes;
    uint32_t action; /* KORVO_EGRESS_IDLE to KORVO_EGRESS_BLOCKED */
} korvo_relay_egress_plan_record;

/* Times are nanoseconds of a clock that never goes back. */
KORVO_EXPORT korvo_status korvo_relay_egress_init(void *state, size_t length, uint64_t now, uint32_t mode);
KORVO_EXPORT korvo_status korvo_relay_egress_offer(void *state, size_t length, const uint8_t session[8],
                                                   const uint8_t *record, size_t record_length,
                                                   korvo_plan_token *ticket);
KORVO_EXPORT korvo_status korvo_relay_egress_plan(void *state, size_t length, uint64_t now, uint32_t dispatch,
                                                  korvo_relay_egress_plan_record *plan);
KORVO_EXPORT korvo_status korvo_relay_egress_complete(void *state, size_t length, uint64_t owner, uint64_t batch);
KORVO_EXPORT korvo_status korvo_relay_egress_cancel(void *state, size_t length, uint64_t owner, uint64_t id,
                                                    uint8_t *cancelled);
KORVO_EXPORT korvo_status korvo_relay_egress_http(void *state, size_t length, uint64_t now, uint64_t *start);
KORVO_EXPORT korvo_status korvo_relay_egress_deinit(void *state, size_t length);

/* ---- Keys that host and client each derive from their own secret ------------------------------------------------ */

enum { KORVO_ROLE_HOST = 0, KORVO_ROLE_CLIENT = 1 };

KORVO_EXPORT korvo_status korvo_generation_key_context(const uint8_t host[16], const uint8_t generation[16],
                                                       uint32_t serial, const uint8_t host_key[32],
                                                       uint8_t context[68]);

KORVO_EXPORT korvo_status korvo_generation_push_key(uint32_t role, const uint8_t secret[32], const uint8_t remote[32],
                                                    const uint8_t context[68], const uint8_t key_id[16],
                                                    uint8_t key[32]);

enum {
    KORVO_MAILBOX_KEYS_ONLY = 0,
    KORVO_MAILBOX_STORE_TOKEN = 1,
    KORVO_MAILBOX_KEEP_TOKEN = 2,
    KORVO_MAILBOX_HOST_CHANGED = 3
};

/* What the 32 bytes of the host's relay handshake are. `context` and `stored` may be null. */
KORVO_EXPORT korvo_status korvo_relay_mailbox_reply(const uint8_t secret[32], const uint8_t host_key[32],
                                                    const uint8_t context[68], const uint8_t reply[32],
                                                    const uint8_t stored[32], uint32_t *kind);

/* The text that opens a mailbox at the relay. `context` may be null; `issued_at` is in milliseconds since 1970. */
KORVO_EXPORT korvo_status korvo_relay_mailbox_proof(const uint8_t secret[32], const uint8_t host_key[32],
                                                    const uint8_t context[68], uint32_t version,
                                                    const uint8_t route[16], uint64_t issued_at, char proof[139]);

/* How many milliseconds the relay's clock, read from its Date header, is ahead of the local one. */
KORVO_EXPORT korvo_status korvo_relay_mailbox_clock_offset(const uint8_t *date, size_t length,
                                                           uint64_t local_milliseconds, int64_t *offset);

/* ---- Small decisions that every client makes alike -------------------------------------------------------------- */

/* Does this session take typed input now? An empty phase is none. */
KORVO_EXPORT korvo_status korvo_native_input_available(const uint8_t *provider, size_t provider_length,
                                                       const uint8_t *state, size_t state_length, const uint8_t *phase,
                                                       size_t phase_length, uint32_t *available);

enum {
    KORVO_OVERVIEW_REJECT = 0,
    KORVO_OVERVIEW_BEGIN = 1,
    KORVO_OVERVIEW_APPEND = 2,
    KORVO_OVERVIEW_REVALIDATE = 3
};

/* What to do with a page of a computer's overview. Never fails. */
KORVO_EXPORT uint32_t korvo_overview_page_plan(uint64_t previous_revision, uint64_t previous_next, uint64_t revision,
                                               uint64_t after, uint64_t next);

/* ---- Commands for provider accounts ------------------------------------------------------------------------------ */

/* `scratch` is the working memory: 512 KiB always do. */
KORVO_EXPORT korvo_status korvo_native_account_cancel_for_attempt(
    const uint8_t *id, size_t id_length, const uint8_t *account, size_t account_length, const uint8_t *attempt,
    size_t attempt_length, uint8_t *scratch, size_t scratch_length, uint8_t *output, size_t capacity, size_t *written);

/* ---- Session records: batches, replica, projection, history, fleet ----------------------------------------------- */

/* What a host tells about a session, one step at a time. `data` stays inside the batch that it was decoded from. */
typedef struct {
    korvo_target target;
    uint64_t sequence;
    uint8_t message[16];
    uint32_t kind; /* 1 to 5; 5 brings the records of what the agent did */
    const uint8_t *data;
    size_t length;
} korvo_event;

/* Fills at most 32 events. */
KORVO_EXPORT korvo_status korvo_stream_decode(const uint8_t *batch, size_t length, korvo_event *events,
                                              size_t capacity, size_t *count);

typedef struct {
    uint32_t kind; /* 0: data, 1: handshake, 2: reset */
    uint8_t session[8];
    uint32_t reserved;
    uint64_t counter;
    const uint8_t *body;
    size_t length;
} korvo_frame_info;

KORVO_EXPORT korvo_status korvo_frame_parse(const uint8_t *frame, size_t length, korvo_frame_info *info);

/*
 * The replica follows up to 32 sessions. Prepare a batch, extend the plan by more of them, store the new events, then
 * commit; or discard. Bit i of `mask` says that event i of the batch is new. Each extension renews the token.
 */
typedef struct {
    uint64_t events;
    uint64_t comparisons;
} korvo_replica_work;

KORVO_EXPORT korvo_status korvo_replica_init(void *state, size_t length);
KORVO_EXPORT void korvo_replica_deinit(void *state);
KORVO_EXPORT korvo_status korvo_replica_bind(void *state, const korvo_target *target, uint64_t cursor);
KORVO_EXPORT korvo_status korvo_replica_unbind(void *state, const korvo_target *target);
KORVO_EXPORT korvo_status korvo_replica_prepare(void *state, const uint8_t source_host[16], const uint8_t *batch,
                                                size_t length, uint32_t *mask, korvo_plan_token *token);
KORVO_EXPORT korvo_status korvo_replica_prepare_observed(void *state, const uint8_t source_host[16],
                                                         const uint8_t *batch, size_t length, uint32_t *mask,
                                                         korvo_plan_token *token, korvo_replica_work *work);
/* `work` may be null. */
KORVO_EXPORT korvo_status korvo_replica_extend(void *state, const uint8_t source_host[16], const uint8_t *batch,
                                               size_t length, uint32_t *mask, korvo_plan_token *token,
                                               korvo_replica_work *work);
/* Without a token the committed cursor, with it the planned one. */
KORVO_EXPORT korvo_status korvo_replica_cursor(void *state, const korvo_target *target, const korvo_plan_token *token,
                                               uint64_t *cursor);
KORVO_EXPORT korvo_status korvo_replica_commit(void *state, const korvo_plan_token *token);
KORVO_EXPORT korvo_status korvo_replica_discard(void *state, const korvo_plan_token *token);

/* Catching up on many computers: the heads of a host's sessions, one page of one session, and which page comes next. */
typedef struct {
    korvo_target target;
    uint64_t cursor;
} korvo_fleet_head;

/* `capacity` is at most 128, which always does. */
KORVO_EXPORT korvo_status korvo_fleet_heads_read(const uint8_t *list, size_t length, const uint8_t host[16],
                                                 korvo_fleet_head *heads, size_t capacity, size_t *count);

typedef struct {
    uint64_t cursor;
    uint64_t length;
    uint32_t pruned;  /* 1: the host has no events up to `cursor` any more; go on from there */
    uint32_t retired; /* 1: the host doesn't know this session any more */
} korvo_fleet_page_result;

/* Checks a host's answer and copies its batch out. 131,072 bytes of scratch and 16,384 of output always do. */
KORVO_EXPORT korvo_status korvo_fleet_page(const uint8_t *answer, size_t length, const uint8_t *request,
                                           size_t request_length, const korvo_target *target, uint64_t after,
                                           uint8_t *scratch, size_t scratch_length, uint8_t *batch, size_t capacity,
                                           korvo_fleet_page_result *result);

typedef struct {
    uint64_t lifetime;
    uint64_t serial;
} korvo_fleet_ticket;

typedef struct {
    korvo_fleet_ticket ticket;
    korvo_target target;
    uint64_t after;
    uint64_t through;
} korvo_fleet_work;

typedef struct {
    uint32_t pending;
    uint32_t in_flight;
    uint32_t paused;
    uint32_t never_served;
    uint64_t oldest_wait;
    uint32_t without_clock;
    uint32_t eligible;
} korvo_fleet_host_observation;

typedef struct {
    uint32_t queued;
    uint32_t in_flight;
    uint32_t queued_peak;
    uint32_t hosts;
    uint64_t longest_residence;
    uint64_t residences_missing;
    uint64_t tickets_issued;
    korvo_fleet_host_observation host[128];
} korvo_fleet_observation_record;

enum { KORVO_FLEET_FAILED = 0, KORVO_FLEET_COMMITTED = 1, KORVO_FLEET_RETIRED = 2 };

/* `lifetime` is any number but 0 that earlier schedules didn't have: their tickets are refused. There is no deinit. */
KORVO_EXPORT korvo_status korvo_fleet_init(void *state, size_t length, uint64_t lifetime);
KORVO_EXPORT korvo_status korvo_fleet_offer(void *state, const korvo_target *target, uint64_t after, uint64_t through);
KORVO_EXPORT korvo_status korvo_fleet_next(void *state, korvo_fleet_work *work, uint32_t *found);
KORVO_EXPORT korvo_status korvo_fleet_complete(void *state, uint64_t lifetime, uint64_t serial, uint64_t committed,
                                               uint32_t ending);
KORVO_EXPORT korvo_status korvo_fleet_resume(void *state, const uint8_t host[16]);
KORVO_EXPORT korvo_status korvo_fleet_path(void *state, uint32_t available, uint32_t constrained);
KORVO_EXPORT korvo_status korvo_fleet_observation_clock(void *state, uint64_t now); /* 0: no clock */
KORVO_EXPORT korvo_status korvo_fleet_observation(void *state, korvo_fleet_observation_record *record);
/* Does a client of this profile (0: full, 1: glance) fetch history in the background? */
KORVO_EXPORT korvo_status korvo_fleet_background_history(uint32_t profile, uint32_t *fetch);

/*
 * One item of a conversation. Times are in milliseconds since 1970, 0 when absent; codes are -1 when absent, and the
 * places of the words in their lists (provider: claude, acp, codex, opencode, terminal; and so on).
 */
typedef struct {
    uint32_t position;
    uint8_t id[32];
    uint32_t turn; /* all bits set: none */
    uint64_t sequence;
    int32_t provider;
    uint32_t kind;
    int32_t role;
    int32_t phase;
    int32_t tool_status;
    int32_t origin;
    uint32_t server_side;
    uint32_t pending;
    uint32_t has_exit_status;
    int32_t exit_status;
    korvo_text turn_id;
    korvo_text name;
    korvo_text detail; /* JSON */
    korvo_text request_id;
    korvo_text tool_id;
    korvo_text parent_tool_id;
    uint64_t text_length; /* the text itself comes apart */
    uint32_t text_incomplete;
    int32_t outcome;
    uint64_t admitted_at;
    uint64_t decided_at;
    korvo_text decided_by;
    korvo_text answer;
    uint32_t decided_locally;
    int32_t can_approve;
    int32_t risk;
    korvo_text review_reason;
    korvo_text risk_reason;
    int32_t step_state; /* running, succeeded, failed, stopped, denied, waiting */
    int32_t exit_code;
    uint32_t has_exit_code;
    uint32_t has_duration;
    uint64_t duration; /* milliseconds */
    korvo_text risk_action;
    korvo_text path;
    korvo_text command;
    korvo_text diff;
    korvo_text output;
    int32_t request_state; /* waiting, answer sent, answer rejected, decided, withdrawn, closed */
    int32_t notice_reason;
    int32_t notice_recovery;
    int64_t notice_resets_at;
    int64_t notice_retry_at;
} korvo_projection_item;

/*
 * The projection makes the conversation's items out of one session's events. It takes memory from its caller, never more
 * than its limit. Init, then reset or restore, then feed the events in order and visit what changed.
 */
typedef struct {
    void *context;
    void *(*allocate)(void *context, size_t size, size_t alignment); /* null when there is none */
    void (*release)(void *context, void *memory, size_t size, size_t alignment);
    uint64_t memory_limit; /* 4,096 to 67,108,864 bytes */
    uint64_t item_limit;   /* 1 to 512 */
} korvo_projection_config;

typedef struct {
    korvo_target target; /* zeros when not bound */
    uint64_t cursor;
    uint64_t items;
    uint64_t memory_used;
    uint64_t memory_peak;
    uint32_t bound;
    uint32_t truncated; /* older items or the beginnings of texts were left out */
    uint32_t partial;   /* a record has arrived only in part */
} korvo_projection_info_record;

typedef struct {
    uint64_t lifetime;
    uint64_t revision;
} korvo_projection_revision;

typedef struct {
    uint64_t position;
    korvo_text id;
    int32_t phase;
    int32_t origin;
    uint64_t started_at;
    uint64_t ended_at;
    uint32_t active;
} korvo_projection_turn;

/* First comes every turn, then every item in order: as a whole, with its text in pieces, or as reused. */
typedef struct {
    void *context;
    void (*turn)(void *context, const korvo_projection_turn *turn);
    void (*item)(void *context, const korvo_projection_item *item);
    void (*text)(void *context, uint32_t position, const uint8_t *bytes, size_t length);
} korvo_projection_visitor;

/* The item stands unchanged at place `previous` of the view that the base revision belongs to. */
typedef void (*korvo_projection_reuse)(void *context, uint32_t position, uint64_t previous, uint32_t turn);

typedef struct {
    korvo_projection_revision base; /* zeros when full */
    korvo_projection_revision revision; /* the base of the next visit */
    uint32_t full; /* 1: forget the view before */
    uint32_t copied;
    uint32_t reused;
    uint32_t reserved;
    uint64_t copied_text;
} korvo_projection_changes;

KORVO_EXPORT korvo_status korvo_projection_init(void *state, size_t length, const korvo_projection_config *config);
KORVO_EXPORT void korvo_projection_deinit(void *state);
/* Starts empty, behind event number `after`. */
KORVO_EXPORT korvo_status korvo_projection_reset(void *state, const korvo_target *target, uint64_t after);
KORVO_EXPORT korvo_status korvo_projection_feed(void *state, const korvo_event *event);
KORVO_EXPORT korvo_status korvo_projection_info(void *state, korvo_projection_info_record *info);
KORVO_EXPORT korvo_status korvo_projection_visit_changes(void *state, korvo_projection_revision base,
                                                         const korvo_projection_visitor *visitor,
                                                         korvo_projection_reuse reused,
                                                         korvo_projection_changes *changes);
/* With too little room KORVO_TOO_SHORT, and `written` tells how much is needed. */
KORVO_EXPORT korvo_status korvo_projection_checkpoint(void *state, uint8_t *output, size_t capacity, size_t *written);
/* `accepted` is the last event that the caller has stored. After KORVO_MALFORMED, KORVO_CONTEXT_CHANGED and
 * KORVO_INCOMPATIBLE build the projection anew from the events. */
KORVO_EXPORT korvo_status korvo_projection_restore(void *state, const korvo_target *target, uint64_t accepted,
                                                   const uint8_t *checkpoint, size_t length);

/*
 * The history makes the same items for the caller's own database, page by page. Prepare a page or a gap, store what the
 * sink was given and the prepared checkpoint in one transaction, then resolve with its outcome.
 */
typedef struct {
    uint32_t version; /* 1 */
    uint32_t reserved;
    void *context;
    void *(*allocate)(void *context, size_t size, size_t alignment);
    void (*release)(void *context, void *memory, size_t size, size_t alignment);
    uint64_t memory_limit; /* 4,096 to 33,554,432 bytes */
} korvo_history_config;

typedef struct {
    korvo_target target;
    uint64_t cursor;
    uint64_t prepared_cursor;
    uint64_t segment_after;
    uint64_t omitted_from;
    uint64_t omitted_through;
    uint64_t memory_used;
    uint64_t memory_peak;
    uint32_t prepared;
    uint32_t partial;
    uint8_t plan_digest[32];
} korvo_history_progress;

/* An item as it is stored: where it began, was last changed, and where its present text began. */
typedef struct {
    korvo_target target;
    uint8_t id[32];
    uint64_t first_sequence;
    uint64_t revision_sequence;
    uint64_t text_bytes;
    uint64_t epoch_sequence;
    uint32_t first_line;
    uint32_t revision_line;
    uint32_t epoch_line;
    uint32_t pending;
    uint32_t incomplete;
} korvo_history_entry;

enum { KORVO_HISTORY_ITEM_ID = 0, KORVO_HISTORY_PENDING_REQUEST = 1 };
enum {
    KORVO_TEXT_UNCHANGED = 0,
    KORVO_TEXT_APPEND = 1,
    KORVO_TEXT_REPLACE = 2,
    KORVO_TEXT_APPEND_AFTER_GAP = 3
};

typedef struct {
    void *context;
    /* 0: found, 1: not found. Fills the entry and the metadata's length; copies the metadata when `capacity` is that. */
    uint32_t (*lookup)(void *context, const korvo_target *target, uint32_t key_kind, const uint8_t *key,
                       size_t key_length, korvo_history_entry *entry, uint8_t *metadata, size_t capacity,
                       uint64_t *metadata_length);
    /* 0: stored. The metadata is for later lookups. */
    uint32_t (*store)(void *context, const korvo_history_entry *entry, const korvo_projection_item *fields,
                      const uint8_t *metadata, size_t metadata_length, int32_t text_change, const uint8_t *text,
                      size_t text_length);
} korvo_history_sink;

/* Where a page failed, and why: the name of the error, which lives as long as the library. */
typedef struct {
    uint64_t sequence;
    uint32_t line;
    const char *reason;
} korvo_history_report;

enum { KORVO_STORAGE_COMMITTED = 0, KORVO_STORAGE_ROLLED_BACK = 1, KORVO_STORAGE_UNCERTAIN = 2 };

/* Without a checkpoint (length 0) a new history begins. */
KORVO_EXPORT korvo_status korvo_history_init(void *state, size_t length, const korvo_history_config *config,
                                             const korvo_target *target, const uint8_t *checkpoint,
                                             size_t checkpoint_length);
KORVO_EXPORT void korvo_history_deinit(void *state);
KORVO_EXPORT korvo_status korvo_history_info(void *state, korvo_history_progress *progress);
/* 1 to 32 events. `report` may be null. */
KORVO_EXPORT korvo_status korvo_history_prepare_reporting(void *state, const korvo_event *events, size_t count,
                                                          const korvo_history_sink *sink,
                                                          korvo_history_report *report);
/* The events up to `after` can't be had any more. */
KORVO_EXPORT korvo_status korvo_history_prepare_gap(void *state, const korvo_target *target, uint64_t after);
/* `which` is 0 for the committed state, 1 for the prepared one. */
KORVO_EXPORT korvo_status korvo_history_checkpoint(void *state, uint32_t which, uint8_t *output, size_t capacity,
                                                   size_t *written);
KORVO_EXPORT korvo_status korvo_history_resolve(void *state, uint32_t outcome);

typedef struct {
    korvo_target target;
    uint64_t after;
    uint64_t through;
} korvo_retention_range;

typedef struct {
    void *context;
    uint32_t (*next)(void *context, korvo_retention_range *range); /* 0: here it is, 1: there is no more */
} korvo_retention_source;

/* Do the ranges, which come in order, cover every event after `after` through `through`? */
KORVO_EXPORT korvo_status korvo_retention_covers(const korvo_target *target, uint64_t after, uint64_t through,
                                                 const korvo_retention_source *source, uint32_t *covered);

/* ---- Terminals: the screen that a host sends --------------------------------------------------------------------- */

enum {
    KORVO_MODE_APPLICATION_CURSOR = 1,
    KORVO_MODE_APPLICATION_KEYPAD = 2,
    KORVO_MODE_BRACKETED_PASTE = 4,
    KORVO_MODE_ALTERNATE_SCREEN = 8 /* only in a frame */
};

/* A colour is 0 for the default, 0x01000000 + an index into the palette, or 0x02RRGGBB. */
typedef struct {
    uint64_t sequence;
    uint64_t first_line;
    uint16_t columns;
    uint16_t rows;
    uint16_t cursor_row;
    uint16_t cursor_column;
    uint32_t cursor_visible;
    uint32_t modes;
    uint32_t full;      /* 1: a whole screen, 0: what changed */
    uint32_t row_count; /* rows in this frame */
    uint32_t history;
    uint32_t epoch;
    uint32_t cursor_shape; /* 0 block, 1 bar, 2 underline */
    uint32_t cursor_blinks;
    uint32_t foreground;
    uint32_t background;
    uint32_t cursor_color;
    uint32_t palette_present;
    uint32_t palette_count;
    uint32_t link_count; /* UINT32_MAX when the frame says nothing about links */
} korvo_terminal_frame_header;

typedef struct {
    uint8_t text[32]; /* UTF-8 */
    uint8_t text_length;
    uint8_t width; /* 2 is followed by a cell of width 0 */
    uint16_t attributes;
    uint32_t foreground;
    uint32_t background;
} korvo_terminal_cell;

typedef struct {
    uint32_t index;
    uint32_t rgb; /* 0x00RRGGBB */
} korvo_terminal_palette_entry;

typedef struct {
    uint16_t row;
    uint16_t start_column;
    uint16_t end_column; /* the first one behind the link */
    uint16_t uri_length;
    uint8_t uri[512];
} korvo_terminal_link;

typedef void (*korvo_terminal_row)(void *context, uint32_t row, uint32_t wrapped, const korvo_terminal_cell *cells,
                                   size_t count);

/* Hands over the header and then each row, once the whole frame has proved sound. */
KORVO_EXPORT korvo_status korvo_terminal_frame_read(const uint8_t *frame, size_t length,
                                                    korvo_terminal_frame_header *header, void *context,
                                                    korvo_terminal_row row);

/* With KORVO_TOO_SHORT, `count` tells how many entries there are. */
KORVO_EXPORT korvo_status korvo_terminal_frame_palette(const uint8_t *frame, size_t length,
                                                       korvo_terminal_palette_entry *entries, size_t capacity,
                                                       size_t *count);
KORVO_EXPORT korvo_status korvo_terminal_frame_links(const uint8_t *frame, size_t length, korvo_terminal_link *links,
                                                     size_t capacity, size_t *count);

/* ---- Terminals: keys, pastes, and what a typed line would do ------------------------------------------------------ */

enum {
    KORVO_KEY_TEXT = 0,
    KORVO_KEY_ENTER = 1,
    KORVO_KEY_TAB = 2,
    KORVO_KEY_BACKSPACE = 3,
    KORVO_KEY_ESCAPE = 4,
    KORVO_KEY_UP = 5,
    KORVO_KEY_DOWN = 6,
    KORVO_KEY_RIGHT = 7,
    KORVO_KEY_LEFT = 8,
    KORVO_KEY_HOME = 9,
    KORVO_KEY_END = 10,
    KORVO_KEY_PAGE_UP = 11,
    KORVO_KEY_PAGE_DOWN = 12,
    KORVO_KEY_INSERT = 13,
    KORVO_KEY_DELETE = 14,
    KORVO_KEY_F1 = 15,       /* to F12 = 26 */
    KORVO_KEY_KEYPAD_0 = 27, /* to 9 = 36 */
    KORVO_KEY_KEYPAD_DECIMAL = 37,
    KORVO_KEY_KEYPAD_DIVIDE = 38,
    KORVO_KEY_KEYPAD_MULTIPLY = 39,
    KORVO_KEY_KEYPAD_MINUS = 40,
    KORVO_KEY_KEYPAD_PLUS = 41,
    KORVO_KEY_KEYPAD_ENTER = 42,
    KORVO_KEY_KEYPAD_EQUAL = 43
};

enum { KORVO_MODIFIER_SHIFT = 1, KORVO_MODIFIER_OPTION = 2, KORVO_MODIFIER_CONTROL = 4 };

/*
 * What a terminal program expects for a key press. `text` is what a KORVO_KEY_TEXT typed, `physical` the USB usage code
 * of the key, for control keys on layouts without Latin letters.
 */
KORVO_EXPORT korvo_status korvo_terminal_key(uint32_t key, const uint8_t *text, size_t text_length, uint32_t modifiers,
                                             uint32_t modes, uint32_t option_as_meta, uint32_t physical,
                                             uint8_t output[64], size_t *written);

typedef struct {
    uint32_t kind;    /* 0 plain, 1 several lines, 2 control characters, 3 both */
    uint32_t lines;
    uint32_t removed; /* control characters */
    uint32_t reserved;
} korvo_terminal_paste_result;

/* Pasted text (at most 65,536 bytes) as a terminal may have it. Room for the text, and 12 more when bracketed, always does. */
KORVO_EXPORT korvo_status korvo_terminal_paste(const uint8_t *text, size_t text_length, uint32_t bracketed,
                                               uint8_t *output, size_t capacity, size_t *written,
                                               korvo_terminal_paste_result *result);

typedef struct {
    uint32_t destructive;
    korvo_text reason; /* a sentence */
    korvo_text action; /* for the button that goes ahead; may lie in the scratch memory */
} korvo_review_verdict;

/*
 * Would these bytes (at most 4,096), sent to a shell in `project`, run something that the person should confirm?
 * `scratch` has 64 bytes or more.
 */
KORVO_EXPORT korvo_status korvo_terminal_input_review(const uint8_t *input, size_t length, const uint8_t *project,
                                                      size_t project_length, uint8_t *scratch, size_t scratch_length,
                                                      korvo_review_verdict *verdict);

/* ---- Redaction of secrets in text -------------------------------------------------------------------------------- */

/* The text with "[redacted]" in place of every secret that it seems to hold. */
KORVO_EXPORT korvo_status korvo_voice_trace_redact(const uint8_t *text, size_t length, uint8_t *output, size_t capacity,
                                                   size_t *written);

#ifdef __cplusplus
}
#endif

#endif
