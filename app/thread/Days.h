#pragma once

#include <cstdint>
#include <optional>
#include <string>

// When something was said, in words, in the person's language and time zone. Times are milliseconds since 1970.
namespace korvo::days {

std::string time(std::int64_t at);                         // 14:05
std::string name(std::int64_t at, std::int64_t now);       // Today, Yesterday, Monday, Mon 13 Oct
std::string stamp(std::int64_t at, std::int64_t now);      // Yesterday 14:05

// The line before something said `at`, if there is one: the day where it changes, with the time after a pause of an hour.
std::string divider(std::optional<std::int64_t> before, std::int64_t at, std::int64_t now);

} // namespace korvo::days
