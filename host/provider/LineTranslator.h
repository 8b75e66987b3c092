#pragma once

#include "host/provider/Translation.h"
#include "host/provider/claude/StreamState.h"
#include "host/provider/codex/State.h"
#include "host/provider/opencode/State.h"

// The one way from a line of an agent's output to records.
//
//     const Translation translation = TRY(translateProviderLine(line, context, state, arena));
namespace korvo::host {

class LineScanner;

struct AcpState { // nothing is remembered: ids and records hold all that links lines
    friend bool operator==(const AcpState&, const AcpState&) = default;
};

// In the order of `AgentKind`.
using TranslationState = std::variant<claude::StreamState, AcpState, codex::State, opencode::State>;

// The alternative of `state` says which agent wrote the line. A request that can't be served comes back as its refusal,
// and that is no failure. Values that are nested too deep are cut as in a long line. Otherwise an error ends that agent:
// `ProviderLineLimit`, `InvalidUtf8`, `InvalidRequest`, `DuplicateField`, `SyntaxError` and the like for what can't be
// parsed, those of Members.h and the translators for the rest. `state` then is as it was.
Result<Translation> translateProviderLine(std::string_view line, const LineContext& context, TranslationState& state,
                                          Arena& arena);

// The same for a line beyond 1 MiB, of which the scanner kept a copy; its records say what was cut. They live as long
// as the scanner does. A request that was cut is refused: nobody could judge what they don't see.
Result<Translation> translateLongLine(LineScanner& line, const LineContext& context, TranslationState& state,
                                      Arena& arena);

} // namespace korvo::host
