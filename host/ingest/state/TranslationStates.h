#pragma once

#include "base/Secret.h"
#include "host/provider/LineTranslator.h"

// How the memory of a translator is stored with its session, so that a new daemon goes on in the middle of a sentence.
// The form is that of earlier daemons, too: it only ever grows.
namespace korvo::host {

SecretBytes encodeTranslationState(const TranslationState& state);

// `CorruptStorage` for whatever isn't the state of an agent that this build translates.
Result<TranslationState> decodeTranslationState(std::string_view text);

} // namespace korvo::host
