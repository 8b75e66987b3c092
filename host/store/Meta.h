#pragma once

#include "database/Store.h"

#include <optional>
#include <string>

// The table `meta`: one text for each key. Keys of a family share a prefix and go on with "/" and a name or number.
namespace korvo::host {

Result<std::optional<std::string>> readMetaText(Store& store, std::string_view key);
Outcome writeMetaText(Store& store, std::string_view key, std::string_view value);

Result<bool> hasMetaFamily(Store& store, std::string_view prefix);
Outcome deleteMetaFamily(Store& store, std::string_view prefix);

// The value whose key ends with the greatest decimal number.
Result<std::optional<std::string>> latestMetaText(Store& store, std::string_view prefix);

} // namespace korvo::host
