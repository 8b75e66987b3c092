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

/* ---- Terminal input review --------------------------------------------------------------------------------------- */

/* ---- Redaction of secrets in text -------------------------------------------------------------------------------- */

#ifdef __cplusplus
}
#endif

#endif
