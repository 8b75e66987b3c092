#pragma once

#include "base/Result.h"

#include <optional>
#include <string>
#include <string_view>

// How the program that works with an account's credentials tells the host why it failed: as one line on its standard
// output, among whatever the agent program says there.
namespace korvo::host {

std::string credentialErrorLine(Error error); // with its end; errors without a word of their own are of the storage

std::optional<Error> readCredentialError(std::string_view output); // the first such line's, if there is one

} // namespace korvo::host
