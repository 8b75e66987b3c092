/*
 * Carries a digest through JSON as its raw bytes, and refuses a text that isn't 32 bytes long.
 */
#include "host/session/StoredDigest.h"

#include "base/JsonRecord.h"

namespace korvo::host {

Outcome readJson(const json::Input& input, StoredDigest& into)
{
    json::Input asBytes = input;
    // Widens only this copy; what the caller accepts elsewhere stays as it was.
    asBytes.accept = input.accept | Accept::BytesAsText;
    std::string_view text;
    TRY(json::readJson(asBytes, text));
    if (text.size() != into.value.size())
        return Error::LengthMismatch;
    into = TRY(StoredDigest::from(korvo::asBytes(text)));
    return {};
}

void writeJson(json::Writer& writer, const StoredDigest& digest)
{
    writer.value(asText(digest.bytes()));
}

} // namespace korvo::host
