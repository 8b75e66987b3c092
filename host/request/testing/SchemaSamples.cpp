/*
 * Makes sample JSON texts from a schema, sorted into fitting and unfitting. samplesOf() picks a
 * maker by the schema's keywords, and the makers for arrays and objects call it again for what
 * they hold. Each nested sample is then put into surroundings that fit otherwise, so that a
 * refusal can be traced to that one value.
 */
#include "host/request/testing/SchemaSamples.h"

#include <algorithm>

namespace korvo::host::testing {
namespace {

// A member that is missing and one that isn't a string both give an empty text.
std::string_view textOf(const json::Value& schema, std::string_view name)
{
    const json::Value* member = schema.find(name);
    return member ? member->string().value_or("") : "";
}

SchemaSamples integers(const json::Value& schema)
{
    const json::Value* minimum = schema.find("minimum");
    const json::Value* maximum = schema.find("maximum");
    // 7 is taken to fit every integer schema, so its range has to include it. The last two
    // unfitting ones are too large for a double and one above the largest unsigned 64-bit number.
    SchemaSamples samples{{"7"}, {"0.5", "true", "null", "[]", R"("x")", "1e400", "18446744073709551616"}};
    // A minimum marks an unsigned number: -1 is then too small, and without a maximum the 64-bit
    // unsigned limit is the largest that fits. Without a minimum the limits are those of a signed
    // 64-bit number.
    if (minimum) {
        samples.fitting.push_back(std::string(minimum->raw()));
        samples.unfitting.push_back("-1");
        samples.fitting.push_back(maximum ? std::string(maximum->raw()) : "18446744073709551615");
    } else {
        samples.fitting.insert(samples.fitting.end(), {"-9223372036854775808", "9223372036854775807"});
        samples.unfitting.insert(samples.unfitting.end(), {"9223372036854775808", "-9223372036854775809"});
    }
    // A maximum of 100 gives 101 as the first number too large. It has to be readable as an
    // unsigned integer.
    if (maximum)
        samples.unfitting.push_back(std::to_string(*maximum->unsignedInteger() + 1));
    return samples;
}

SchemaSamples names(const json::Value& schema)
{
    SchemaSamples samples{{}, {R"("no such name")", R"("")", "200", "-1", "0.5", "true", "null", "{}"}};
    // The raw text keeps its quotes, so each name is a JSON value as it stands.
    for (const json::Value& name : schema.find("enum")->elements())
        samples.fitting.push_back(std::string(name.raw()));
    return samples;
}

std::string arrayOf(std::string_view item, std::size_t count)
{
    std::string array = "[";
    for (std::size_t index = 0; index < count; ++index)
        array.append(index ? "," : "").append(item);
    return array + "]";
}

SchemaSamples arrays(const json::Value& schema)
{
    const SchemaSamples items = samplesOf(*schema.find("items"));
    // minItems is read as the exact length and must be at least 1: with 3, arrays of three fit,
    // and those of two and four don't. Without it any length will do, shown by none, one and 20.
    const json::Value* exactly = schema.find("minItems");
    const std::size_t count = exactly ? *exactly->unsignedInteger() : 1;
    SchemaSamples samples{{}, {"{}", "7", "true", "null", R"("x")"}};
    for (const std::string& item : items.fitting)
        samples.fitting.push_back(arrayOf(item, count));
    for (const std::string& item : items.unfitting)
        samples.unfitting.push_back(arrayOf(item, count));
    if (exactly)
        samples.unfitting.insert(samples.unfitting.end(), {arrayOf("7", count - 1), arrayOf("7", count + 1)});
    else
        samples.fitting.insert(samples.fitting.end(), {"[]", arrayOf(items.fitting.front(), 20)});
    return samples;
}

struct Property {
    std::string name;
    bool required;
    SchemaSamples samples;

    // The name goes in unescaped, so it must not need escaping in JSON.
    std::string with(std::string_view value) const { return "\"" + name + "\":" + std::string(value); }
};

std::string objectOf(const std::vector<std::string>& members)
{
    std::string object = "{";
    for (const std::string& member : members)
        object.append(object.size() > 1 ? "," : "").append(member);
    return object + "}";
}

// The required members besides one, and perhaps others.
std::string smallestBut(const Property& left, const std::vector<Property>& properties, std::vector<std::string> others)
{
    // Each required property needs at least one fitting sample, as the first is taken unasked.
    for (const Property& property : properties)
        if (property.required && property.name != left.name)
            others.push_back(property.with(property.samples.fitting.front()));
    return objectOf(others);
}

SchemaSamples objects(const json::Value& schema)
{
    std::vector<Property> properties;
    const auto required = schema.find("required")->elements();
    for (const json::Member& member : schema.find("properties")->members()) {
        const bool isRequired =
            std::ranges::any_of(required, [&](const json::Value& name) { return name.string() == member.name; });
        properties.push_back({std::string(member.name), isRequired, samplesOf(member.value)});
    }

    // Its empty name matches no ordinary property, so nothing required is left out for it.
    const Property none{};
    SchemaSamples samples{{smallestBut(none, properties, {})}, {"[]", "7", "true", "null", R"("x")"}};
    samples.unfitting.push_back(smallestBut(none, properties, {R"("no such member":null)"}));
    std::vector<std::string> everything;
    // With a required "a" and an optional "b", each value v of "b" gives {"b":v,"a":…}, where "a"
    // has its first fitting sample.
    for (const Property& property : properties) {
        for (const std::string& value : property.samples.fitting)
            samples.fitting.push_back(smallestBut(property, properties, {property.with(value)}));
        for (const std::string& value : property.samples.unfitting)
            samples.unfitting.push_back(smallestBut(property, properties, {property.with(value)}));
        // The same member twice has to be refused even though its value fits, so this uses a
        // fitting one.
        const std::string member = property.with(property.samples.fitting.back());
        samples.unfitting.push_back(smallestBut(property, properties, {member, member}));
        if (property.required)
            samples.unfitting.push_back(smallestBut(property, properties, {}));
        everything.push_back(member);
    }
    samples.fitting.push_back(objectOf(everything));
    return samples;
}

} // namespace

SchemaSamples samplesOf(const json::Value& schema)
{
    // Only the first alternative is looked at, and the other is taken to be null. Null must leave
    // the unfitting ones, or it would stand on both sides.
    if (const json::Value* either = schema.find("anyOf")) {
        SchemaSamples samples = samplesOf(either->elements().front());
        std::erase(samples.unfitting, "null");
        samples.fitting.push_back("null");
        return samples;
    }
    const std::string_view type = textOf(schema, "type");
    // Comes before the types, since a schema with an enum may name its type as well, and general
    // strings wouldn't fit it.
    if (schema.find("enum"))
        return names(schema);
    if (type == "integer")
        return integers(schema);
    if (type == "array")
        return arrays(schema);
    if (type == "object")
        return objects(schema);
    if (type == "boolean")
        return {{"true", "false"}, {"0", R"("true")", "null", "[]", "{}"}};
    // The last two unfitting ones are half of a surrogate pair and a UTF-8 lead byte with nothing
    // after it.
    if (type == "string")
        return {{R"("some text")", R"("")", R"("\"\\\u00e9\ud83d\ude00 é")"},
                {"7", "true", "null", "{}", R"(["x"])", R"("\ud83d")", "\"\xc3\""}};
    if (const json::Value* constant = schema.find("const"))
        return {{std::string(constant->raw())}, {}};
    return {{}, {}}; // described in words only
}

} // namespace korvo::host::testing
