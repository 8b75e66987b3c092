#pragma once

#include "base/Curve25519.h"
#include "base/Identifier.h"
#include "base/JsonRecord.h"
#include "base/Random.h"
#include "host/store/StoreKeys.h"

namespace korvo::host {

// A host's public key as a member of a record. Text that can't be one is `InvalidDevice`.
struct HostKeyRecord {
    PublicKey key{};

    friend bool operator==(const HostKeyRecord&, const HostKeyRecord&) = default;
};

inline Outcome readJson(const json::Input& input, HostKeyRecord& into)
{
    const Secret<32> key = TRY(decodeHex32Alt(TRY(input.reader.string())));
    std::ranges::copy(key.bytes(), into.key.begin());
    return {};
}

inline void writeJson(json::Writer& writer, const HostKeyRecord& record)
{
    writer.value(hexText(record.key));
}

} // namespace korvo::host
