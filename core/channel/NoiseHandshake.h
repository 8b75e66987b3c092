#pragma once

#include "base/Curve25519.h"
#include "core/channel/NoiseSymmetricState.h"

#include <optional>

namespace korvo::core {

// The keys are copied; the prologue is read once.
struct NoiseHandshakeConfig {
    Bytes prologue; // both sides must begin with the same
    SecretKeyView staticPrivate;
    SecretKeyView ephemeralPrivate;            // fresh random bytes for each handshake
    std::optional<PublicKey> remoteStatic; // the initiator knows the responder's key; the responder learns the other
    std::optional<SecretKeyView> preSharedKey; // with one, both sides must have the same
};

// The handshake of every encrypted channel: Noise IK, or IKpsk1 with a pre-shared key, over X25519, ChaCha20-Poly1305
// and SHA-256. The initiator writes message 1 and reads message 2, the responder the other way round; then both split.
//
// A call out of turn is `OutOfOrder`, too small an output `BufferTooSmall`, too long a payload `Malformed`: none of
// these changes anything. Every other failure wipes the handshake, after which all calls are `OutOfOrder`.
class NoiseHandshake {
public:
    static constexpr std::size_t firstOverhead = 96;   // what message 1 is longer than its payload
    static constexpr std::size_t secondOverhead = 48;  // and message 2
    static constexpr std::size_t maximumMessage = 65'535;

    NoiseHandshake() = default; // as if wiped
    explicit NoiseHandshake(const NoiseHandshakeConfig& config);

    Result<MutableBytes> writeMessage(Bytes payload, MutableBytes output); // the message, inside `output`
    Result<MutableBytes> readMessage(Bytes message, MutableBytes output);  // its payload, inside `output`

    bool isComplete() const { return stage_ == Stage::Complete; }

    // The other side's static key: for the responder, only once message 1 was read.
    const PublicKey& remoteStatic() const { return remoteStatic_; }

    // The channel's keys. Wipes the handshake.
    Result<ChannelKeys> split();

    void wipe() { *this = NoiseHandshake(); }

private:
    enum class Stage : std::uint8_t { Start, FirstDone, Complete, Finished };

    std::size_t overhead(Stage stage) const { return stage == Stage::Start ? firstOverhead : secondOverhead; }
    Outcome mixAgreement(const Secret<32>& own, const PublicKey& other);
    void mixEphemeral(const PublicKey& key);
    Result<MutableBytes> writeFirst(Bytes payload, MutableBytes output);
    Result<MutableBytes> writeSecond(Bytes payload, MutableBytes output);
    Result<MutableBytes> readFirst(Bytes message, MutableBytes output);
    Result<MutableBytes> readSecond(Bytes message, MutableBytes output);

    NoiseSymmetricState symmetric_;
    Secret<32> staticPrivate_;
    Secret<32> ephemeralPrivate_;
    Secret<32> preSharedKey_;
    PublicKey remoteStatic_{};
    PublicKey remoteEphemeral_{};
    bool isResponder_ = false;
    bool hasPreSharedKey_ = false;
    Stage stage_ = Stage::Finished;
};

} // namespace korvo::core
