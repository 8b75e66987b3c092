#pragma once

#include "base/JsonRecord.h"
#include "core/terminal/TypedLine.h"

// The typed line as a host hands it to its successor. It can hold a password: it is kept sealed and never logged.
namespace korvo::core {

struct TypedLineSnapshot {
    std::string_view line;
    bool unknown = false;
    TypedLineState state = TypedLineState::Ground;
    std::string_view parameters;
    std::uint8_t pasteMatch = 0;
    std::uint64_t canonicalBytes = 0;
};

// Views into `line`.
TypedLineSnapshot snapshotTypedLine(const TypedLine& line, std::uint64_t canonicalBytes);

enum class InputResync : std::uint8_t { Aligned, Probe, Discard };

struct TerminalInputDiagnostic {
    std::uint8_t version = 0;
    std::uint64_t sequence = 0;
    InputResync resync = InputResync::Aligned;
    std::optional<TypedLineSnapshot> terminal;
};

Result<std::string> writeTerminalInputDiagnostic(const TerminalInputDiagnostic& diagnostic,
                                                 const json::WriteOptions& options = {});

constexpr auto names(Enumeration<TypedLineState>)
{
    return enumeration<TypedLineState>({{"ground", TypedLineState::Ground},
                                        {"escape", TypedLineState::Escape},
                                        {"csi", TypedLineState::ControlSequence},
                                        {"paste", TypedLineState::Paste}});
}

constexpr auto names(Enumeration<InputResync>)
{
    return enumeration<InputResync>(
        {{"aligned", InputResync::Aligned}, {"probe", InputResync::Probe}, {"discard", InputResync::Discard}});
}

constexpr auto members(Record<TypedLineSnapshot>)
{
    return record(required("line", &TypedLineSnapshot::line, atMost(4096), accepting(Accept::BytesAsText)),
                  required("unknown", &TypedLineSnapshot::unknown), required("state", &TypedLineSnapshot::state),
                  required("params", &TypedLineSnapshot::parameters, atMost(8)),
                  required("paste_match", &TypedLineSnapshot::pasteMatch),
                  required("canonical_bytes", &TypedLineSnapshot::canonicalBytes));
}

constexpr auto members(Record<TerminalInputDiagnostic>)
{
    return record(required("version", &TerminalInputDiagnostic::version),
                  required("sequence", &TerminalInputDiagnostic::sequence),
                  required("resync", &TerminalInputDiagnostic::resync),
                  optional("terminal", &TerminalInputDiagnostic::terminal));
}

} // namespace korvo::core
