/*
 * Offers RemoteClient to C callers, who lend the memory that it lives in. Init checks the memory
 * and the options, draws the ephemeral key and builds the client in place; the other calls find it
 * there again, make sure that the caller's buffers don't overlap what it uses, and pass the work
 * on. Results become a status and values behind pointers, with lengths and flags set to zero
 * before the work, so that a failed call leaves none from earlier. Deinit comes last and wipes the
 * memory.
 */
#include "core/CallFrame.h"
#include "core/StateSizes.h"
#include "core/channel/RemoteClient.h"

#include <algorithm>

namespace korvo::core {
namespace {

// Callers may fill in these bytes from another language, so the layout must not shift unnoticed.
// The offsets fix the sizes too: local_secret runs from 8 to 40 and host_key from 40 to 72. The 8
// bytes each for random and its context hold only where pointers have 64 bits.
static_assert(sizeof(korvo_remote_client_options) == 200);
static_assert(offsetof(korvo_remote_client_options, abi) == 0);
static_assert(offsetof(korvo_remote_client_options, reserved) == 4);
static_assert(offsetof(korvo_remote_client_options, flags) == 5);
static_assert(offsetof(korvo_remote_client_options, fixed_one) == 6);
static_assert(offsetof(korvo_remote_client_options, has_psk) == 7);
static_assert(offsetof(korvo_remote_client_options, local_secret) == 8);
static_assert(offsetof(korvo_remote_client_options, host_key) == 40);
static_assert(offsetof(korvo_remote_client_options, psk) == 72);
static_assert(offsetof(korvo_remote_client_options, random) == 104);
static_assert(offsetof(korvo_remote_client_options, random_context) == 112);
static_assert(offsetof(korvo_remote_client_options, host_id) == 120);
static_assert(offsetof(korvo_remote_client_options, session_id) == 136);
static_assert(offsetof(korvo_remote_client_options, invitation_id) == 144);
static_assert(offsetof(korvo_remote_client_options, generation_id) == 160);
static_assert(offsetof(korvo_remote_client_options, generation_serial) == 176);
static_assert(offsetof(korvo_remote_client_options, relay_route) == 180);

// Bits that may be combined: 3 is an invitation used through the relay, and also the largest value
// accepted.
enum Flags : std::uint8_t { WithInvitation = 1, ThroughRelay = 2 };

// What lies in the caller's memory. The header tells a live client from wiped, foreign or copied
// bytes.
struct RemoteClientState {
    static constexpr std::uint64_t tag = stateTag("korvoRC1");

    StateHeader header;
    RemoteClient client;
};
// Callers reserve stateSize::remoteClient bytes without knowing this type, so it may grow up to
// that size but not beyond.
static_assert(sizeof(RemoteClientState) <= stateSize::remoteClient && alignof(RemoteClientState) == 8);

// The whole reserved size and not just sizeof, so a caller's buffer can't lie in the unused rest
// either, which gets wiped.
Memory wholeState(const void* state)
{
    return {state, stateSize::remoteClient};
}

// Finds options that contradict each other, before randomness is drawn. Whether the ids suit the
// credential is left to RemoteClient::check.
bool areConsistent(const korvo_remote_client_options& options)
{
    const bool withInvitation = options.flags & WithInvitation;
    const bool throughRelay = options.flags & ThroughRelay;
    // A zero id or route counts as absent. That is how a route without its flag, or a serial
    // without its id, is noticed.
    const bool hasGeneration = !GenerationId{std::to_array(options.generation_id)}.isZero();
    const bool hasRoute = std::to_array(options.relay_route) != ChannelContext{};
    // has_psk has to be exactly 0 or 1 and agree with the flag: flags of 3 need has_psk of 1 and a
    // route.
    return options.abi == korvo_abi_version() && options.reserved == 0 &&
           options.flags <= (WithInvitation | ThroughRelay) && options.fixed_one == 1 &&
           options.has_psk == (withInvitation ? 1 : 0) && hasGeneration == (options.generation_serial != 0) &&
           hasRoute == throughRelay && options.random != nullptr;
}

// Expects consistent options. The secret keys are passed as views, so the options and the
// ephemeral key have to outlive the config.
RemoteClientConfig configOf(const korvo_remote_client_options& options, const Secret<32>& ephemeral,
                            MutableBytes assembly)
{
    RemoteClientConfig config{.staticPrivate = options.local_secret,
                              .ephemeralPrivate = ephemeral,
                              .hostKey = std::to_array(options.host_key),
                              .host = {std::to_array(options.host_id)},
                              .assembly = assembly};
    // has_psk can stand for the invitation flag here, since areConsistent has found them equal.
    config.opening.kind = options.has_psk ? CredentialKind::Invitation : CredentialKind::Device;
    // Copied for a device too, so that check can refuse an invitation id that comes without an
    // invitation.
    config.opening.credential = {std::to_array(options.invitation_id)};
    config.opening.session = std::to_array(options.session_id);
    if (options.generation_serial != 0)
        config.opening.generation = {options.generation_serial, {std::to_array(options.generation_id)}};
    if (options.has_psk)
        config.preSharedKey = options.psk;
    if (options.flags & ThroughRelay)
        config.relayRoute = std::to_array(options.relay_route);
    return config;
}

// The state, once the ranges are found to be apart from it, from its assembly buffer and from each other.
struct Found {
    // Null exactly when the status isn't success, so callers test this alone.
    RemoteClient* client = nullptr;
    korvo_status status = KORVO_SUCCESS;
};

// Null memory or overlapping ranges give INVALID_ARGUMENT, and memory without a live client
// BAD_STATE. The client is untouched in these cases, so the caller can try again.
Found findClient(void* memory, std::initializer_list<Memory> ranges)
{
    if (memory == nullptr)
        return {.status = KORVO_INVALID_ARGUMENT};
    auto* state = stateAt<RemoteClientState>(memory);
    if (state == nullptr)
        return {.status = KORVO_BAD_STATE};
    // The assembly buffer is known only to the client, so the ranges can't be compared before the
    // state is found.
    const MutableBytes assembly = state->client.assembly();
    if (!areSeparate(ranges, {wholeState(memory), {assembly.data(), assembly.size()}}))
        return {.status = KORVO_INVALID_ARGUMENT};
    return {.client = &state->client};
}

} // namespace
} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

korvo_status korvo_remote_client_init(void* memory, size_t length, const korvo_remote_client_options* options,
                                      uint8_t* assembly, size_t assembly_capacity)
{
    // Comes before any write to the memory. A null pointer with a length fails here as well, which
    // is why the options can be read below.
    if (memory == nullptr || reinterpret_cast<std::uintptr_t>(memory) % alignof(RemoteClientState) != 0 ||
        length < stateSize::remoteClient ||
        !areSeparate({{memory, length}, memoryOf(options), {assembly, assembly_capacity}}))
        return KORVO_INVALID_ARGUMENT;
    // All of it: a client that was never ended may still have its keys here.
    wipe({static_cast<Byte*>(memory), stateSize::remoteClient});
    if (!areConsistent(*options))
        return KORVO_INVALID_ARGUMENT;

    Secret<32> ephemeral;
    // A source that reports success but has written nothing leaves zeros, which are refused like a
    // reported failure.
    if (options->random(options->random_context, ephemeral.mutableBytes().data(), ephemeral.bytes().size()) != 0 ||
        ephemeral.isZero())
        return KORVO_ENTROPY_FAILED;
    const RemoteClientConfig config = configOf(*options, ephemeral, {assembly, assembly_capacity});
    // The constructor relies on a config that has passed this.
    if (const Outcome sound = RemoteClient::check(config); !sound)
        return statusOf(sound);
    // Built directly in the caller's memory, because a RemoteClient can't be copied. The header
    // keeps the address, so the state can't be moved afterwards.
    new (memory) RemoteClientState{.header = {RemoteClientState::tag, memory}, .client = RemoteClient(config)};
    return KORVO_SUCCESS;
}

korvo_status korvo_remote_client_first(void* state, uint8_t* output, size_t capacity, size_t* written)
{
    if (written == nullptr)
        return KORVO_INVALID_ARGUMENT;
    *written = 0;
    // The place for the length is a range like the others: it may not lie in the output or in the
    // state.
    const Found found = findClient(state, {{output, capacity}, memoryOf(written)});
    return found.client ? tell(found.client->first({output, capacity}), written) : found.status;
}

korvo_status korvo_remote_client_accept(void* state, const uint8_t* record, size_t length, uint8_t mailbox_reply[32],
                                        uint32_t* has_reply)
{
    // Both are needed on a direct connection too, where the reply is filled with zeros and
    // has_reply stays 0.
    if (mailbox_reply == nullptr || has_reply == nullptr)
        return KORVO_INVALID_ARGUMENT;
    *has_reply = 0;
    const Found found = findClient(state, {{record, length}, {mailbox_reply, 32}, memoryOf(has_reply)});
    if (!found.client)
        return found.status;
    const auto reply = found.client->accept({record, length});
    if (!reply)
        return channelStatuses(reply.error());
    // Reached only after success; a failed accept leaves mailbox_reply as it was.
    std::ranges::copy(reply->value_or(RemoteClient::MailboxReply{}), mailbox_reply);
    *has_reply = reply->has_value();
    return KORVO_SUCCESS;
}

korvo_status korvo_remote_client_seal(void* state, const uint8_t* envelope, size_t length, uint16_t chunk,
                                      uint8_t* output, size_t capacity, size_t* written)
{
    if (written == nullptr)
        return KORVO_INVALID_ARGUMENT;
    *written = 0;
    // The envelope may not share bytes with the output, nor be read from the client's own assembly
    // buffer.
    const Found found = findClient(state, {{envelope, length}, {output, capacity}, memoryOf(written)});
    return found.client ? tell(found.client->seal({envelope, length}, chunk, {output, capacity}), written)
                        : found.status;
}

korvo_status korvo_remote_client_receive(void* state, const uint8_t* record, size_t length, uint8_t* work,
                                         size_t work_length, uint32_t* has_envelope, size_t* envelope_length,
                                         uint8_t* reply, size_t reply_capacity, size_t* reply_length, uint32_t* event)
{
    if (has_envelope == nullptr || envelope_length == nullptr || reply_length == nullptr || event == nullptr)
        return KORVO_INVALID_ARGUMENT;
    *has_envelope = 0;
    *envelope_length = 0;
    *reply_length = 0;
    *event = KORVO_CHANNEL_OPEN;
    const Found found = findClient(state, {{record, length}, {work, work_length}, {reply, reply_capacity}});
    if (!found.client)
        return found.status;
    // A whole envelope stays in the assembly buffer and only its length goes out, so the caller
    // reads it there and then calls reset. The event's number is passed on as it is: None is 0,
    // the same as KORVO_CHANNEL_OPEN.
    const auto received = found.client->receive({record, length}, {work, work_length}, {reply, reply_capacity});
    if (!received)
        return channelStatuses(received.error());
    *has_envelope = received->envelope.has_value();
    *envelope_length = received->envelope ? received->envelope->size() : 0;
    *reply_length = received->reply.size();
    *event = static_cast<std::uint32_t>(received->event);
    return KORVO_SUCCESS;
}

korvo_status korvo_remote_client_reset(void* state)
{
    // No ranges, as reset takes nothing from the caller but the state.
    const Found found = findClient(state, {});
    return found.client ? statusOf(found.client->reset()) : found.status;
}

korvo_status korvo_remote_client_close(void* state, uint8_t* output, size_t capacity, size_t* written)
{
    if (written == nullptr)
        return KORVO_INVALID_ARGUMENT;
    *written = 0;
    // A refusal here leaves the channel open, so close can be called again with other buffers.
    const Found found = findClient(state, {{output, capacity}, memoryOf(written)});
    return found.client ? tell(found.client->close({output, capacity}), written) : found.status;
}

void korvo_remote_client_deinit(void* memory)
{
    // Memory that was never begun or has already ended holds no state, so a second deinit does
    // nothing.
    auto* state = stateAt<RemoteClientState>(memory);
    if (state == nullptr)
        return;
    // The destructor needs the client's members to end the channel, so it runs before the wipe.
    // The wipe then takes the header too, and later calls get BAD_STATE.
    std::destroy_at(state);
    wipe({static_cast<Byte*>(memory), stateSize::remoteClient});
}
