#pragma once

#include "core/redaction/SecretFinder.h"

// What secrets look like, each rule by itself. `place` is where the secret's sign would begin.
namespace korvo::core {

// 32 or more hexadecimal digits, but not the 40 of a commit. 0 for anything else.
std::size_t hexNumberEnd(std::string_view text, std::size_t begin);

// -----BEGIN … KEY----- to -----END … KEY-----, or to the end of the text.
std::optional<Secret> findKeyBlock(std::string_view text, std::size_t place);

// ://name:password@host
std::optional<Secret> findLinkCredentials(std::string_view text, std::size_t place);

// The others begin a word.

// `Bearer …` and `Basic …`
std::optional<Secret> findAuthorization(std::string_view text, std::size_t place);

// Tokens that services mark with a beginning of their own.
std::optional<Secret> findKnownToken(std::string_view text, std::size_t place);

// `password=…`, `"apiKey": "…"`, `--token …` and the like.
std::optional<Secret> findNamedValue(std::string_view text, std::size_t place);

} // namespace korvo::core
