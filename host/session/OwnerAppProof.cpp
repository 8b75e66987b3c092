/*
 * Lets a local connection show that it holds the owner's key, in two calls of prove. The first,
 * without a key, leaves a random challenge in the connection's memory; the second brings key and
 * signature, which are checked before the key is compared with the stored one or stored. The
 * revision in the shared rule rises with each stored key, and a proven connection remembers the
 * revision that it proved.
 */
#include "host/session/OwnerAppProof.h"

#include "base/P256.h"
#include "base/Random.h"
#include "base/Text.h"
#include "core/protocol/HostRequest.h"
#include "database/Store.h"
#include "host/platform/Peers.h"
#include "host/request/Reply.h"
#include "host/request/Requester.h"
#include "host/request/TrustedDevices.h"
#include "host/session/Access.h"

namespace korvo::host {
namespace {

// Two for each of the 65 bytes that checkProof decodes.
constexpr std::size_t keyDigits = 130;

constexpr Sql selectKey = "SELECT key FROM owner_app_key WHERE id=1";
constexpr Sql storeKey = "INSERT INTO owner_app_key(id,key,enrolled_at) VALUES(1,?1,?2) ON CONFLICT(id) DO UPDATE SET "
                         "key=excluded.key,enrolled_at=excluded.enrolled_at";

Result<std::optional<std::string>> readKey(Store& store)
{
    auto row = TRY(store.prepare(selectKey));
    if (!TRY(row.step()))
        return std::optional<std::string>();
    // Taken for a missing key, a damaged one would let the next key in as the first.
    if (row.columnText(0).size() != keyDigits)
        return Error::CorruptStorage;
    return std::optional(std::string(row.columnText(0)));
}

template <std::size_t size>
Result<std::array<Byte, size>> readLowerHex(OptionalText text)
{
    std::array<Byte, size> bytes;
    // Encoding the bytes again admits just one spelling. takeKey compares keys as text, so another
    // spelling would count as another key.
    if (!text || !readHex(*text, bytes) || hexText(bytes) != *text)
        return Error::InvalidRequest;
    return bytes;
}

ByteVector proofMessage(const HostId& host, Bytes challenge, const ProcessIdentity& self)
{
    // Exactly filled: 24 bytes of label, 32 of host id, 32 of challenge and twice 4 for the
    // process. A change to any part changes this size and what the app has to sign.
    ByteVector message(96);
    ByteWriter writer(message);
    writer.bytes(asBytes("korvo.owner-app-proof.v2"));
    writer.bytes(asBytes(host.text()));
    writer.bytes(challenge);
    writer.bigEndian(static_cast<std::uint32_t>(self.id));
    writer.bigEndian(static_cast<std::uint32_t>(self.started));
    return message;
}

} // namespace

Outcome loadOwnerAppKey(Store& store, OwnerAppRule& rule)
{
    rule.hasKey = TRY(readKey(store)).has_value();
    ++rule.keyRevision;
    return {};
}

Result<Answer> OwnerAppProof::prove(Call& call)
{
    call.dispatched = false;
    const Requester& requester = call.requester;
    // Comes before all else, so such a requester gets no challenge and reaches no key.
    if (requester.agent || requester.limited || requester.road != Requester::Road::local)
        return requester.originDetached ? Error::DetachedPeerOrigin : Error::OwnerProofRequired;
    if (!call.request.appKey)
        return challenge(call);
    // The signature is checked first, since takeKey may store the key. If either step fails, the
    // connection's memory stays as it was.
    TRY(checkProof(call));
    const std::string_view state = TRY(takeKey(call));
    requester.memory.challenge.reset();
    // Read after takeKey, which raises the revision when it stores a key; an earlier reading would
    // already be out of date.
    requester.memory.provenKey = services_.rule.keyRevision;
    requester.memory.isOwnerApp.reset(); // whatever it was refused before
    return Reply(call).member("state", state).finish();
}

Result<Answer> OwnerAppProof::challenge(Call& call)
{
    const auto challenge = TRY(services_.random.draw<32>());
    // Replaces one that was asked for before, so only the last challenge counts.
    call.requester.memory.challenge = challenge;
    return Reply(call).member("challenge", hexText(challenge)).finish();
}

Outcome OwnerAppProof::checkProof(const Call& call) const
{
    const auto key = TRY(readLowerHex<65>(call.request.appKey));
    const auto signature = TRY(readLowerHex<64>(call.request.appSignature));
    const auto& challenge = call.requester.memory.challenge;
    const auto self = korvo_host_self_identity();
    // The challenge and the identity are tested before they are used. Whichever part fails, the
    // error is the same.
    const bool isGenuine = challenge && self &&
                           checkP256(key, proofMessage(services_.host, *challenge, *self), signature) &&
                           services_.rule.isOwnerApp(call.requester);
    return isGenuine ? Outcome() : Error::OwnerProofRequired;
}

Outcome OwnerAppProof::mayTakeKey(Call& call)
{
    // The devices are looked up only if the rule is enforced. Without an approved one the key is
    // free to take, be it the first or a later one.
    const bool isFree = !services_.rule.isEnforced || !TRY(hasApprovedDevice(services_.store));
    return isFree ? Outcome() : services_.access.askOwner(call);
}

Result<std::string_view> OwnerAppProof::takeKey(Call& call)
{
    const std::string_view key = *call.request.appKey;
    const auto known = TRY(readKey(services_.store));
    // No stored key equals none that comes, so a first key goes on to be stored. A known one needs
    // no question and leaves the revision alone.
    if (known == key)
        return "proven";
    TRY(mayTakeKey(call));
    TRY(services_.store.execute(storeKey, key, call.now.seconds()));
    services_.rule.hasKey = true;
    ++services_.rule.keyRevision;
    return known ? "replaced" : "enrolled";
}

} // namespace korvo::host
