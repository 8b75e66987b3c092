#include "core/terminal/TerminalInputDiagnostic.h"

#include <algorithm>

namespace korvo::core {

TypedLineSnapshot snapshotTypedLine(const TypedLine& line, std::uint64_t canonicalBytes)
{
    return {.line = line.view(),
            .unknown = line.unknown,
            .state = line.state,
            .parameters = {line.parameters.data(), std::min<std::size_t>(line.parameterCount, line.parameters.size())},
            .pasteMatch = line.pasteMatch,
            .canonicalBytes = canonicalBytes};
}

Result<std::string> writeTerminalInputDiagnostic(const TerminalInputDiagnostic& diagnostic,
                                                 const json::WriteOptions& options)
{
    return json::toText(diagnostic, options);
}

} // namespace korvo::core
