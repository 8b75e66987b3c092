/*
 * Runs the two messages of a Noise IK handshake for either side and hands out the channel keys at
 * the end. The public calls check turn and sizes first, then pass to the function for the role and
 * message, which feeds keys and payload into the symmetric state. Each write function has a read
 * function that must mix the same values in the same order, or the next tag fails. The stage moves
 * on only as the last step of a message, and a failure on the way wipes everything.
 */
#include "core/channel/NoiseHandshake.h"

#include <algorithm>

namespace korvo::core {
namespace {

constexpr std::size_t keyLength = 32;
// A sealed key carries its 16-byte tag. Message 1 is thus 32 + 48 + 16 = 96 bytes longer than its
// payload, message 2 only 32 + 16 = 48.
constexpr std::size_t sealedKeyLength = keyLength + 16;

// Needs at least 32 bytes, which the length check in `readMessage` ensures.
PublicKey keyAt(Bytes bytes)
{
    PublicKey key;
    std::ranges::copy(bytes.first(keyLength), key.begin());
    return key;
}

} // namespace

NoiseHandshake::NoiseHandshake(const NoiseHandshakeConfig& config)
    : symmetric_(config.preSharedKey ? "Noise_IKpsk1_25519_ChaChaPoly_SHA256" : "Noise_IK_25519_ChaChaPoly_SHA256",
                 config.prologue),
      staticPrivate_(config.staticPrivate),
      ephemeralPrivate_(config.ephemeralPrivate),
      remoteStatic_(config.remoteStatic.value_or(PublicKey{})),
      isResponder_(!config.remoteStatic),
      hasPreSharedKey_(config.preSharedKey.has_value()),
      stage_(Stage::Start)
{
    if (config.preSharedKey)
        preSharedKey_ = Secret<32>(*config.preSharedKey);
    // Both sides hash the responder's static key before any message: the initiator was given it,
    // the responder derives it from its own private key.
    symmetric_.mixHash(isResponder_ ? x25519PublicKey(staticPrivate_) : remoteStatic_);
}

Result<MutableBytes> NoiseHandshake::writeMessage(Bytes payload, MutableBytes output)
{
    // The initiator writes at the start, the responder once it has read message 1. `readMessage`
    // has the two stages the other way round.
    if (stage_ != (isResponder_ ? Stage::FirstDone : Stage::Start))
        return Error::OutOfOrder;
    // Tested before the output's size, so a payload too long for any message is `Malformed`
    // however small the output is. For message 1 the limit is 65'535 - 96 = 65'439 bytes.
    if (payload.size() > maximumMessage - overhead(stage_))
        return Error::Malformed;
    if (output.size() < payload.size() + overhead(stage_))
        return Error::BufferTooSmall;
    const auto message = isResponder_ ? writeSecond(payload, output) : writeFirst(payload, output);
    if (!message)
        wipe();
    return message;
}

Result<MutableBytes> NoiseHandshake::readMessage(Bytes message, MutableBytes output)
{
    if (stage_ != (isResponder_ ? Stage::Start : Stage::FirstDone))
        return Error::OutOfOrder;
    // The lower bound also keeps the subtraction below from wrapping round. Unlike a small output,
    // a message of impossible length ends the handshake.
    const bool isSound = message.size() >= overhead(stage_) && message.size() <= maximumMessage;
    if (isSound && output.size() < message.size() - overhead(stage_))
        return Error::BufferTooSmall;
    const auto payload = !isSound      ? Result<MutableBytes>(Error::Malformed)
                         : isResponder_ ? readFirst(message, output)
                                        : readSecond(message, output);
    if (!payload) {
        wipe();
        // Clears the whole output, not just the payload's part, so nothing of a refused message is
        // left for the caller.
        korvo::wipe(output);
    }
    return payload;
}

Result<ChannelKeys> NoiseHandshake::split()
{
    if (stage_ != Stage::Complete)
        return Error::OutOfOrder;
    ChannelKeys keys = symmetric_.split(isResponder_);
    // The keys can be had once: a second call finds the handshake finished and gets `OutOfOrder`.
    wipe();
    return keys;
}

// e, es, s, ss and, where there is a pre-shared key, psk.
Result<MutableBytes> NoiseHandshake::writeFirst(Bytes payload, MutableBytes output)
{
    const PublicKey ephemeral = x25519PublicKey(ephemeralPrivate_);
    std::ranges::copy(ephemeral, output.begin());
    mixEphemeral(ephemeral);
    // The first agreement gives the key that hides the static key sent next.
    TRY(mixAgreement(ephemeralPrivate_, remoteStatic_));
    TRY(symmetric_.encryptAndHash(x25519PublicKey(staticPrivate_), output.subspan(keyLength, sealedKeyLength)));
    TRY(mixAgreement(staticPrivate_, remoteStatic_));
    if (hasPreSharedKey_)
        symmetric_.mixKeyAndHash(preSharedKey_);
    TRY(symmetric_.encryptAndHash(payload, output.subspan(keyLength + sealedKeyLength)));
    stage_ = Stage::FirstDone;
    return output.first(payload.size() + firstOverhead);
}

Result<MutableBytes> NoiseHandshake::readFirst(Bytes message, MutableBytes output)
{
    remoteEphemeral_ = keyAt(message);
    mixEphemeral(remoteEphemeral_);
    TRY(mixAgreement(staticPrivate_, remoteEphemeral_));
    // Fills in the initiator's static key, which the next agreement needs. Until the payload has
    // been opened too it is only a claim; a failure there wipes it again.
    TRY(symmetric_.decryptAndHash(message.subspan(keyLength, sealedKeyLength), remoteStatic_));
    TRY(mixAgreement(staticPrivate_, remoteStatic_));
    if (hasPreSharedKey_)
        symmetric_.mixKeyAndHash(preSharedKey_);
    const auto payload = TRY(symmetric_.decryptAndHash(message.subspan(keyLength + sealedKeyLength), output));
    stage_ = Stage::FirstDone;
    return payload;
}

// e, ee, se.
Result<MutableBytes> NoiseHandshake::writeSecond(Bytes payload, MutableBytes output)
{
    const PublicKey ephemeral = x25519PublicKey(ephemeralPrivate_);
    std::ranges::copy(ephemeral, output.begin());
    mixEphemeral(ephemeral);
    TRY(mixAgreement(ephemeralPrivate_, remoteEphemeral_));
    // The responder's ephemeral with the initiator's static key; `readSecond` gets the same secret
    // from its static key and the ephemeral one received.
    TRY(mixAgreement(ephemeralPrivate_, remoteStatic_));
    TRY(symmetric_.encryptAndHash(payload, output.subspan(keyLength)));
    stage_ = Stage::Complete;
    return output.first(payload.size() + secondOverhead);
}

Result<MutableBytes> NoiseHandshake::readSecond(Bytes message, MutableBytes output)
{
    remoteEphemeral_ = keyAt(message);
    mixEphemeral(remoteEphemeral_);
    TRY(mixAgreement(ephemeralPrivate_, remoteEphemeral_));
    TRY(mixAgreement(staticPrivate_, remoteEphemeral_));
    const auto payload = TRY(symmetric_.decryptAndHash(message.subspan(keyLength), output));
    stage_ = Stage::Complete;
    return payload;
}

Outcome NoiseHandshake::mixAgreement(const Secret<32>& own, const PublicKey& other)
{
    // An agreement that `x25519` refuses returns here, before anything is mixed in, and ends the
    // handshake in the caller.
    symmetric_.mixKey(TRY(x25519(own, other)));
    return {};
}

void NoiseHandshake::mixEphemeral(const PublicKey& key)
{
    symmetric_.mixHash(key);
    // Patterns with a pre-shared key need it: otherwise the key of the first payload would be the same each time.
    if (hasPreSharedKey_)
        symmetric_.mixKey(key);
}

} // namespace korvo::core
