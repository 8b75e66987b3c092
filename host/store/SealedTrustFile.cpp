/*
 * Seals a trust publication into a file of the state directory, and joins a policy's text and its
 * seal in one JSON object of limited length.
 */
#include "host/store/SealedTrustFile.h"

#include "base/JsonWriter.h"
#include "base/PrivateFile.h"
#include "base/Text.h"

namespace korvo::host {

Outcome writeSealedTrustFile(const StateFolder& state, const StoreKeyMaterial& keys,
                             std::span<const Byte, 16> operation, const std::string& name,
                             std::span<const Byte, trustPublicationSize> publication, RandomSource& random)
{
    std::array<Byte, trustPublicationSize + sealOverhead> record;
    TRY(sealValue(record, keys, "trust/" + hexText(operation), TRY(random.draw<24>()), publication));
    // The last step before writing, so that the record doesn't land in a directory put there
    // meanwhile.
    TRY(state.checkUnchanged());
    return writeRecordFile(state.folder(), name, record, random);
}

Result<std::string> encodePolicySeal(std::string_view body, std::string_view seal)
{
    // Limits the whole object, with its names, quotes and escapes, not just the body.
    constexpr std::size_t longest = 2'101'248;
    std::string text;
    json::Writer writer(text, {.limit = longest});
    writer.beginObject().member("body", body).member("seal", seal).endObject();
    TRY(writer.finish());
    return text;
}

} // namespace korvo::host
