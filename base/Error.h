#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string_view>

namespace korvo {

// What can go wrong, by name. The names reach clients, logs and people, so they never change their spelling;
// the numbers mean nothing outside the process.
enum class Error : std::uint16_t {
#define KORVO_ERROR(name) name,
#include "base/ErrorNames.inc"
#undef KORVO_ERROR
};

std::string_view errorName(Error error);
std::optional<Error> errorNamed(std::string_view name);

// Lets a failed test show the name.
void PrintTo(Error error, std::ostream* to);

} // namespace korvo
