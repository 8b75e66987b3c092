#pragma once

#include "tests/testing/ProviderApi.h"

namespace korvo::testing {

// An answer in the words of the API that Codex asks ("/v1/responses"). One that isn't whole breaks off within its last
// part.
std::string responseEvents(const std::vector<ProviderApi::Block>& blocks, int number, bool isWhole = true);

} // namespace korvo::testing
