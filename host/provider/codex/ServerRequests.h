#pragma once

#include "host/provider/codex/Line.h"

// What Codex asks the host for and waits for: approvals, and answers to questions.
namespace korvo::host::codex {

// The record of a request that a person can decide; it belongs to the own turn under way, or to that of the speaker.
// `UnsupportedProviderVariant` for a request that nobody serves, `InvalidProviderQuestion`, and those of Fields.h.
Result<ProviderRecord> readServerRequest(const Line& line, const Speaker* speaker);

// Answers the request of a thread that can't ask anybody, and tells the person.
Outcome declineServerRequest(const Line& line, std::string_view why);

} // namespace korvo::host::codex
