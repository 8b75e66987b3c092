#pragma once

#include "host/request/Call.h"

namespace korvo {
class RandomSource;
class Store;
}

// The owner's app proves that it is itself with a key that never leaves this computer's secure store. It asks for a
// challenge, and signs, with ECDSA over P-256 and SHA-256,
//
//     "korvo.owner-app-proof.v2", the host's id (its 32 digits), the challenge,
//     the host's process id, and the lower half of its start in microseconds since the computer started
//     (both 32 bits, big-endian)
//
// so that the answer is good for one connection to one running host.
namespace korvo::host {

class Access;
struct OwnerAppRule;

// Once at the start: whether the app has a key already.
Outcome loadOwnerAppKey(Store& store, OwnerAppRule& rule);

// "owner.app.prove". The first key that comes is the app's. A later one takes its place, which needs the owner's word if
// the host insists on proofs and there are other devices that could have given it.
class OwnerAppProof {
public:
    // All of it outlives this.
    struct Services {
        Store& store;
        const HostId& host;
        RandomSource& random;
        Access& access;
        OwnerAppRule& rule;
    };
    explicit OwnerAppProof(const Services& services) : services_(services) {}

    Result<Answer> prove(Call& call);

private:
    Result<Answer> challenge(Call& call);
    Outcome checkProof(const Call& call) const;
    Outcome mayTakeKey(Call& call);
    Result<std::string_view> takeKey(Call& call);

    const Services services_;
};

} // namespace korvo::host
