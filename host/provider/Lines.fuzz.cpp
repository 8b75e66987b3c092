#include "core/records/provider/RecordReader.h"
#include "host/provider/LineScanner.h"
#include "host/provider/LineTranslator.h"

#include <cstdlib>

// Whatever an agent writes becomes records that clients can read, or an error. One input is a session: line after line.
namespace korvo::host {
namespace {

void demand(bool condition)
{
    if (!condition)
        std::abort();
}

void translate(std::string_view line, TranslationState& state, bool screening)
{
    Arena arena;
    const auto translation = translateProviderLine(line, {.nativeSession = "s1", .screening = screening}, state, arena);
    if (!translation)
        return;
    for (const ProviderRecord& record : translation->records)
        demand(core::readProviderRecord(json::toText(record).value(), arena).has_value());
}

// The scanner takes exactly the lines that the reader takes, but for names that an object repeats.
void scan(std::string_view line)
{
    Arena arena;
    const auto read = readJsonObject(line, arena);
    LineScanner scanner;
    demand(scanner.add(line.substr(0, line.size() / 3)).has_value());
    demand(scanner.add(line.substr(line.size() / 3)).has_value());
    const Outcome scanned = scanner.finish();
    if (read)
        demand(scanned && readJsonObject(scanner.copy(), arena).has_value());
    else if (scanned)
        demand(read.error() == Error::DuplicateField);
}

} // namespace
} // namespace korvo::host

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    using namespace korvo::host;
    TranslationState claude{claude::StreamState()};
    TranslationState acp{AcpState()};
    std::string_view lines = korvo::asText({data, size});
    const bool screening = lines.starts_with('\n');
    while (!lines.empty()) {
        const std::string_view line = lines.substr(0, lines.find('\n'));
        lines.remove_prefix(std::min(lines.size(), line.size() + 1));
        translate(line, claude, screening);
        translate(line, acp, screening);
        scan(line);
    }
    return 0;
}
