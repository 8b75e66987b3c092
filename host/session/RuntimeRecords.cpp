/*
 * Seals runtime values for the store and opens them again. Both directions derive the same context
 * from session, incarnation and purpose, which binds a record to these three. Lengths are checked
 * before a buffer is allocated.
 */
#include "host/session/RuntimeRecords.h"

#include "base/Hash.h"
#include "host/store/SealedValue.h"

namespace korvo::host {
namespace {

std::string context(const core::SessionTarget& target, RuntimePurpose purpose)
{
    return hexText(
        digest<Sha256>("korvo/runtime/v1", target.session.text(), target.incarnation.text(), nameOf(purpose)));
}

} // namespace

Result<ByteVector> sealCheckpointValue(const StoreKeyMaterial& keys, const core::SessionTarget& target,
                                       RuntimePurpose purpose, Bytes value, RandomSource& random)
{
    if (value.size() > longestRuntimeRecord)
        return Error::CheckpointLimit;
    ByteVector record(value.size() + sealOverhead);
    TRY(sealValue(record, keys, context(target, purpose), TRY(random.draw<24>()), value));
    return record;
}

Result<SecretBytes> openRuntimeRecord(const StoreKeyMaterial& keys, const core::SessionTarget& target,
                                      RuntimePurpose purpose, Bytes record)
{
    // The first comparison keeps the unsigned subtraction from wrapping round to a huge size. A
    // record of exactly `sealOverhead` bytes passes as an empty value.
    if (record.size() < sealOverhead || record.size() - sealOverhead > longestRuntimeRecord)
        return Error::CorruptStorage;
    SecretBytes value(record.size() - sealOverhead);
    TRY(openSealedValue(value.mutableBytes(), keys, context(target, purpose), record));
    return value;
}

} // namespace korvo::host
