#pragma once

#include <cstdint>
#include <string_view>

// The scripts in `schema/`, which the build puts into the program. How they are run says Schema.h.
//
// Databases keep the text of the statements that made them, and copies of a database are compared by it: so a statement
// that has once run anywhere keeps every character. Change the schema with a further step.
namespace korvo::host {

inline constexpr std::int64_t currentSchemaVersion = 26;

// Step N makes version N out of version N-1. It leaves behind the version and, in `meta`, the tag of this very schema.
struct SchemaStep {
    std::string_view tag;
    const char* script;
};

const SchemaStep& schemaStep(std::int64_t version); // from 1, which starts with nothing, to the current one

// Some databases of version 7 lack the tables of step 7 and have the column of step 14 already. Their tag tells them.
inline constexpr std::string_view oddSeventhTag = "117a5b96acb95dda";
extern const char* const fourteenthStepAfterOddSeventh;

// Tables, indexes and triggers that are made wherever they are missing.
extern const char* const ensuredTables;
extern const char* const ensuredTrustDevices;

} // namespace korvo::host
