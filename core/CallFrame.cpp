/*
 * Does the checks and answers that exports share: it judges the caller's ranges of memory, turns
 * an error into a status through a table, and copies a result out whole or not at all. The exports
 * at the end tell callers how much memory a state takes and how to align it, so that they can
 * provide it themselves.
 */
#include "core/CallFrame.h"

#include "core/StateSizes.h"

#include <algorithm>
#include <array>

namespace korvo::core {
namespace {

// Several errors share a status, so a caller can't tell a failed authentication from an invalid
// key. An error without a rule, such as `OutOfMemory`, becomes the map's `otherwise`,
// KORVO_INVALID_ARGUMENT.
constexpr auto channelRules = std::to_array<StatusRule>({
    {Error::BufferTooSmall, KORVO_TOO_SHORT},
    {Error::Closed, KORVO_BAD_STATE},
    {Error::OutOfOrder, KORVO_BAD_STATE},
    {Error::StalePlan, KORVO_BAD_STATE},
    {Error::AuthenticationFailed, KORVO_AUTHENTICATION_FAILED},
    {Error::InvalidKey, KORVO_AUTHENTICATION_FAILED},
    {Error::Replay, KORVO_REPLAY},
    {Error::BatchLimit, KORVO_TOO_LARGE},
    {Error::NonceExhausted, KORVO_TOO_LARGE},
    {Error::RevisionExhausted, KORVO_TOO_LARGE},
    {Error::SessionLimit, KORVO_TOO_LARGE},
    {Error::AlreadyBound, KORVO_WRONG_TARGET},
    {Error::UnknownSession, KORVO_WRONG_TARGET},
    {Error::WrongHost, KORVO_WRONG_TARGET},
    {Error::WrongIncarnation, KORVO_WRONG_TARGET},
    {Error::WrongSession, KORVO_WRONG_TARGET},
    {Error::SequenceGap, KORVO_SEQUENCE_GAP},
    {Error::Busy, KORVO_BUSY},
    {Error::Malformed, KORVO_MALFORMED},
    {Error::ControlFrame, KORVO_UNEXPECTED_RECORD},
});

// The end of a range is not part of it: 100 to 110 and 110 to 120 only touch, since 110 < 110 is
// false. The sums can't wrap because areSeparate asks isSound first.
bool overlap(Memory one, Memory other)
{
    const auto oneStart = reinterpret_cast<std::uintptr_t>(one.start);
    const auto otherStart = reinterpret_cast<std::uintptr_t>(other.start);
    return one.length != 0 && other.length != 0 && oneStart < otherStart + other.length &&
           otherStart < oneStart + one.length;
}

} // namespace

constinit const StatusMap channelStatuses{channelRules};

bool isSound(Memory memory)
{
    if (memory.length == 0)
        return true;
    const auto start = reinterpret_cast<std::uintptr_t>(memory.start);
    // Subtracts because start + length could wrap round and look small. With a start 9 below
    // UINTPTR_MAX, a length of 9 passes and 10 is refused.
    return start != 0 && memory.length <= UINTPTR_MAX - start;
}

bool areSeparate(std::initializer_list<Memory> outputs, std::initializer_list<Memory> inputs)
{
    if (!std::ranges::all_of(outputs, isSound) || !std::ranges::all_of(inputs, isSound))
        return false;
    for (auto output = outputs.begin(); output != outputs.end(); ++output) {
        const auto overlapsOutput = [&](Memory other) { return overlap(*output, other); };
        // Earlier outputs were already compared with this one, so only later ones are left. Inputs
        // are never compared with each other: they are only read and may overlap.
        if (std::any_of(output + 1, outputs.end(), overlapsOutput) || std::ranges::any_of(inputs, overlapsOutput))
            return false;
    }
    return true;
}

korvo_status StatusMap::operator()(Error error) const
{
    // The first rule for an error wins, so a second one for the same error would have no effect.
    const auto rule = std::ranges::find(rules, error, &StatusRule::error);
    return rule == rules.end() ? otherwise : rule->status;
}

Outcome copyOut(Bytes result, MutableBytes output, std::size_t& written)
{
    // Judged before the first byte is copied. On refusal `written` keeps its old value too, so an
    // export that promises 0 must set it beforehand.
    if (result.size() > output.size())
        return Error::BufferTooSmall;
    std::ranges::copy(result, output.begin());
    written = result.size();
    return {};
}

} // namespace korvo::core

using namespace korvo::core;

size_t korvo_remote_client_size(void) { return stateSize::remoteClient; }
size_t korvo_relay_egress_size(void) { return stateSize::relayEgress; }
size_t korvo_replica_size(void) { return stateSize::replica; }
size_t korvo_history_size(void) { return stateSize::history; }
size_t korvo_fleet_size(void) { return stateSize::fleet; }
size_t korvo_projection_size(void) { return stateSize::projection; }
size_t korvo_product_size(void) { return stateSize::product; }
size_t korvo_voice_size(void) { return stateSize::voice; }
size_t korvo_voice_turn_size(void) { return stateSize::voiceTurn; }
size_t korvo_voice_updates_size(void) { return stateSize::voiceUpdates; }
size_t korvo_voice_trace_size(void) { return stateSize::voiceTrace; }
size_t korvo_asset_verifier_size(void) { return stateSize::assetVerifier; }

// The caller must place the memory at a multiple of this number. stateAt gives null for an address
// that doesn't suit the state's type.
size_t korvo_channel_alignment(void) { return 8; }
size_t korvo_direct_reassembly_alignment(void) { return 8; }
size_t korvo_fleet_align(void) { return 8; }
size_t korvo_handshake_alignment(void) { return 8; }
size_t korvo_history_alignment(void) { return 8; }
size_t korvo_preview_response_alignment(void) { return 8; }
size_t korvo_product_alignment(void) { return 8; }
size_t korvo_projection_alignment(void) { return 8; }
size_t korvo_relay_egress_alignment(void) { return 8; }
size_t korvo_remote_client_alignment(void) { return 8; }
size_t korvo_replica_alignment(void) { return 8; }
size_t korvo_voice_alignment(void) { return 8; }
size_t korvo_voice_trace_alignment(void) { return 8; }
size_t korvo_voice_turn_alignment(void) { return 8; }
size_t korvo_voice_updates_alignment(void) { return 8; }
// Twice that of the other states, so memory aligned for one of those may not do here.
size_t korvo_asset_verifier_alignment(void) { return 16; }
