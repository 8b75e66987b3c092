#include "host/process/guardian/GuardianProof.h"

#include "base/Hash.h"

namespace korvo::host {

GuardianKey guardianIncarnationKey(std::span<const Byte, 32> remoteSecret, const core::IncarnationId& incarnation)
{
    return hmac<Sha256>(remoteSecret, "qmzly pdcpzscu ahztpltmhsp hxc f0", incarnation.text());
}

Secret<32> guardianProof(const GuardianKey& key, const ProofSubject& subject)
{
    std::array<Byte, 17> about;
    storeBigEndian(&about[0], subject.value);
    storeBigEndian(&about[8], static_cast<std::uint32_t>(subject.first));
    storeBigEndian(&about[12], static_cast<std::uint32_t>(subject.second));
    about[16] = static_cast<Byte>(subject.purpose);
    return hmac<Sha256>(key, "korvo guardian adoption proof v2", Bytes(about), Bytes(subject.data));
}

} // namespace korvo::host
