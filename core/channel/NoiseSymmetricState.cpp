/*
 * Keeps the running hash, the chaining key and the current cipher key of a handshake. Each new
 * secret replaces the chaining key and the cipher key and starts the nonce again at 0. Sealing and
 * opening use the hash as associated data and then add the sealed bytes to it, so each tag vouches
 * for all that came before. Both sides therefore have to make the same calls in the same order.
 */
#include "core/channel/NoiseSymmetricState.h"

#include "base/Aead.h"
#include "base/Hash.h"

namespace korvo::core {
namespace {

// The chaining key is the salt and the info is empty; `part` then cuts the result into keys of 32
// bytes.
template <std::size_t count>
Secret<32 * count> noiseHkdf(const Secret<32>& chainingKey, Bytes input)
{
    return hkdfExpand<Sha256, 32 * count>(hkdfExtract<Sha256>(chainingKey, input), {});
}

template <std::size_t index, std::size_t size>
Secret<32> part(const Secret<size>& keys)
{
    return Secret<32>(keys.bytes().template subspan<32 * index, 32>());
}

Secret<32> initialHash(std::string_view protocolName)
{
    Secret<32> hash;
    // The name of plain IK has exactly 32 characters and is used as it is; the one with psk1 has
    // 36 and is hashed.
    if (protocolName.size() > 32)
        hash = Secret<32>(digest<Sha256>(protocolName));
    else
        protocolName.copy(reinterpret_cast<char*>(hash.mutableBytes().data()), protocolName.size());
    return hash;
}

} // namespace

std::array<Byte, 12> noiseNonce(std::uint64_t counter)
{
    std::array<Byte, 12> nonce{};
    // The counter 258, or 0x0102, puts 2 into byte 4 and 1 into byte 5.
    storeLittleEndian(nonce.data() + 4, counter);
    return nonce;
}

NoiseSymmetricState::NoiseSymmetricState(std::string_view protocolName, Bytes prologue)
    : hash_(initialHash(protocolName)), chainingKey_(hash_.copy())
{
    mixHash(prologue);
}

void NoiseSymmetricState::mixHash(Bytes data)
{
    hash_ = Secret<32>(digest<Sha256>(hash_, data));
}

void NoiseSymmetricState::mixKey(Bytes input)
{
    const auto keys = noiseHkdf<2>(chainingKey_, input);
    chainingKey_ = part<0>(keys);
    key_ = part<1>(keys);
    nonce_ = 0;
    hasKey_ = true;
}

void NoiseSymmetricState::mixKeyAndHash(Bytes input)
{
    const auto keys = noiseHkdf<3>(chainingKey_, input);
    chainingKey_ = part<0>(keys);
    mixHash(part<1>(keys));
    key_ = part<2>(keys);
    nonce_ = 0;
    hasKey_ = true;
}

Outcome NoiseSymmetricState::checkKey() const
{
    if (!hasKey_)
        return Error::OutOfOrder;
    // The highest number is never used to seal, so the increment can't wrap round to a nonce
    // already used with this key.
    if (nonce_ == UINT64_MAX)
        return Error::NonceExhausted;
    return {};
}

Result<MutableBytes> NoiseSymmetricState::encryptAndHash(Bytes plain, MutableBytes output)
{
    TRY(checkKey());
    const auto sealed = TRY(ChaCha20Poly1305::seal(key_, noiseNonce(nonce_), hash_, plain, output));
    ++nonce_;
    // The sealed bytes are hashed, not the plain ones, as these are what both sides have seen.
    mixHash(sealed);
    return sealed;
}

Result<MutableBytes> NoiseSymmetricState::decryptAndHash(Bytes sealed, MutableBytes output)
{
    TRY(checkKey());
    if (sealed.size() < ChaCha20Poly1305::tagSize)
        return Error::Malformed;
    // The hash of what was sent comes first: `output` may be the same place.
    Secret<32> next(digest<Sha256>(hash_, sealed));
    const auto plain = TRY(ChaCha20Poly1305::open(key_, noiseNonce(nonce_), hash_, sealed, output));
    ++nonce_;
    // Only now that the tag has held: a refused message leaves hash and nonce as they were.
    hash_ = std::move(next);
    return plain;
}

ChannelKeys NoiseSymmetricState::split(bool isResponder) const
{
    const auto keys = noiseHkdf<2>(chainingKey_, {});
    // The first key is for what the initiator sends, so the responder takes the two the other way
    // round.
    if (isResponder)
        return {.sendKey = part<1>(keys), .receiveKey = part<0>(keys)};
    return {.sendKey = part<0>(keys), .receiveKey = part<1>(keys)};
}

} // namespace korvo::core
