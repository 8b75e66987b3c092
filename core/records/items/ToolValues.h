#pragma once

#include "base/JsonValue.h"
#include "core/records/provider/ProviderRecord.h"

namespace korvo::core {

// What a tool did, told alike for every provider. Empty and absent mean that nothing was found.
struct ToolValues {
    std::string_view command; // at most 4,096 bytes
    std::string_view diff;    // unified; at most 65,536 bytes
    std::string_view output;  // its end, at most 16,384 bytes
    std::optional<std::int32_t> exitCode;
    std::optional<std::uint64_t> duration; // milliseconds
};

// Longer data is kept, but doesn't have to be looked into: a list of small numbers takes many times its length as a
// tree.
constexpr std::size_t longestToolData = 262'144;

// Providers describe a tool run each in a shape of its own, in the record's `data`. The texts lie in the arena or where
// `data` has them. Throws std::bad_alloc when the arena is full.
ToolValues readToolValues(const ProviderRecord& record, const json::Value& data, Arena& arena);

// The command alone.
std::string_view readToolCommand(const ProviderRecord& record, const json::Value& data, Arena& arena);

// The first member of one of these names that isn't null: of the object itself, else of the objects in it, two levels
// down. What our own review added isn't looked at.
const json::Value* findNested(const json::Value& value, std::initializer_list<std::string_view> names, int depth = 0);

} // namespace korvo::core
