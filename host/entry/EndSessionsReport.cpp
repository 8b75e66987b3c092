/*
 * Writes JSON lines to a descriptor that stays the caller's, with each record's members function
 * deciding names and order.
 */
#include "host/entry/EndSessionsReport.h"

#include "base/FileDescriptor.h"
#include "base/JsonRecord.h"

namespace korvo::host {
namespace {

struct Recovered {
    bool recovered = true;
    std::string_view host;
};

constexpr auto members(Record<Recovered>)
{
    return record(required("recovered", &Recovered::recovered), required("host", &Recovered::host));
}

template <class Line>
Outcome writeLine(int output, const Line& line)
{
    // Text and newline go out in one call, and a record that can't become JSON returns its error
    // before anything is written.
    return writeAll(output, asBytes(TRY(json::toText(line)) + '\n'));
}

} // namespace

Outcome writeEndSessionsSummary(int output, const EndSessionsSummary& summary)
{
    return writeLine(output, summary);
}

Outcome writeRecoveredLine(int output, std::string_view host)
{
    return writeLine(output, Recovered{.host = host});
}

} // namespace korvo::host
