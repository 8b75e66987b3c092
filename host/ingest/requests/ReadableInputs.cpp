/*
 * Shares a fixed allowance of bytes among a session's waiting inputs in row order, so whether one
 * is readable depends on those before it; the lookup by id replays that sharing from the first
 * row.
 */
#include "host/ingest/requests/ReadableInputs.h"

#include "base/JsonReader.h"
#include "database/Store.h"

namespace korvo::host {
namespace {

// The index holds the states: nobody has to walk through the long inputs of settled requests.
constexpr Sql selectWaiting =
    "SELECT id,input FROM provider_requests INDEXED BY tool_denials WHERE session=? AND incarnation=? AND state IN "
    "('pending','uncertain') ORDER BY rowid LIMIT 16";

} // namespace

Result<bool> ReadableInputs::take(std::string_view input)
{
    // A refused input takes nothing from `left_`, so a smaller one after it may still fit.
    if (input.size() > left_)
        return false;
    Arena arena;
    json::Reader reader(input, arena, {.nesting = deepest});
    const auto value = reader.skip();
    // Too deep is no corruption: such an input is merely not shown whole.
    if (!value && value.error() == Error::NestingLimit)
        return false;
    if (!value || !reader.finish())
        return Error::CorruptStorage;
    left_ -= input.size();
    return true;
}

Result<bool> isInputReadable(Store& store, const core::SessionTarget& session, std::string_view request)
{
    const std::string id = session.session.text();
    const std::string run = session.incarnation.text();
    auto waiting = TRY(store.prepare(selectWaiting, id, run));
    ReadableInputs inputs;
    // A request beyond the 16 selected rows is never reached and counts as unreadable.
    while (TRY(waiting.step())) {
        const bool isReadable = TRY(inputs.take(waiting.columnText(1)));
        if (waiting.columnText(0) == request)
            return isReadable;
    }
    return false;
}

} // namespace korvo::host
