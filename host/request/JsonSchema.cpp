/*
 * Writes the JSON Schema of objects, integers and names straight into a writer, piece by piece.
 * Each function leaves exactly one complete value behind, so it can be called wherever a value is
 * due, and describeObject relies on the same from the functions its members point to.
 */
#include "host/request/JsonSchema.h"

namespace korvo::host::schema {

void describeObject(json::Writer& writer, std::span<const Member> members, Others others)
{
    writer.beginObject().member("type", "object").member("additionalProperties", others == Others::Welcome);
    writer.key("properties").beginObject();
    for (const Member& member : members) {
        writer.key(member.name);
        // Without a function the member's own JSON goes in unchecked, so it has to be one whole
        // value.
        if (member.describe)
            member.describe(writer);
        else
            writer.raw(member.json);
    }
    writer.endObject().key("required").beginArray();
    // A second pass, because the writer can't go back to an array once the properties are being
    // written. The array is there even if it stays empty.
    for (const Member& member : members)
        if (member.required)
            writer.value(member.name);
    writer.endArray().endObject();
}

void describeInteger(json::Writer& writer, std::optional<std::uint64_t> minimum, std::optional<std::uint64_t> maximum)
{
    writer.beginObject().member("type", "integer");
    // Tests whether a bound is given, not its value, so a minimum of 0 is written.
    if (minimum)
        writer.member("minimum", *minimum);
    if (maximum)
        writer.member("maximum", *maximum);
    writer.endObject();
}

void describeNames(json::Writer& writer, std::span<const std::string_view> names)
{
    writer.beginObject().member("type", "string").member("enum", names).endObject();
}

} // namespace korvo::host::schema
