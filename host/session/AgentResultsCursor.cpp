/*
 * Stores a session's cursor as JSON under one key in `meta`. The presence of that row alone tells
 * whether messages are still to be queued, and the hold is changed by reading the cursor, setting
 * one field and writing it back.
 */
#include "host/session/AgentResultsCursor.h"

#include "base/Arena.h"
#include "base/JsonRecord.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

std::string cursorKey(const SessionId& session)
{
    return "a2a/results/v1/" + session.text();
}

} // namespace

Result<std::optional<AgentResultsCursor>> readAgentResultsCursor(Store& store, const SessionId& session)
{
    const auto stored = TRY(readMetaText(store, cursorKey(session)));
    if (!stored)
        return std::optional<AgentResultsCursor>();
    // The cursor has only numbers, so nothing in it points into this arena once it is gone.
    Arena arena;
    return std::optional(TRY(json::read<AgentResultsCursor>(*stored, arena)));
}

Outcome writeAgentResultsCursor(Store& store, const SessionId& session, const AgentResultsCursor& cursor)
{
    return writeMetaText(store, cursorKey(session), TRY(json::toText(cursor)));
}

Outcome setAgentResultsHold(Store& store, const SessionId& session, bool hold)
{
    auto cursor = TRY(readAgentResultsCursor(store, session));
    if (!cursor)
        return {};
    // With `last` at 12, a hold covers the rows up to 12; releasing it sets 0.
    cursor->heldThrough = hold ? cursor->last : 0;
    return writeAgentResultsCursor(store, session, *cursor);
}

Result<bool> hasUnmaterialisedMessages(Store& store, const SessionId& session)
{
    return TRY(readMetaText(store, cursorKey(session))).has_value();
}

} // namespace korvo::host
