#pragma once

#include "base/JsonValue.h"

#include <string>
#include <vector>

namespace korvo::host::testing {

// Values made from nothing but a published JSON Schema, as JSON: what a client that knows no more may send, and what it
// may not. Each unfitting one is wrong in a single place.
struct SchemaSamples {
    std::vector<std::string> fitting;
    std::vector<std::string> unfitting;
};

SchemaSamples samplesOf(const json::Value& schema);

} // namespace korvo::host::testing
