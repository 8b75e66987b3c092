#pragma once

#include "host/provider/Translation.h"
#include "host/provider/opencode/State.h"

namespace korvo::host::opencode {

// One event of an OpenCode server on its way to records.
struct Event {
    std::string_view type;
    json::Value properties;
    std::string_view session; // the conversation that it must be of; may be empty
    State& state;
    Arena& arena;
    RecordList& records;

    ProviderRecord record(ProviderRecordKind kind, ProviderRecordScope scope = ProviderRecordScope::Turn) const
    {
        return {.provider = AgentKind::OpenCode, .kind = kind, .sessionId = session, .scope = scope};
    }

    json::Value member(std::string_view name) const // null when there is none
    {
        const json::Value* const found = properties.find(name);
        return found ? *found : json::Value();
    }
};

// `MissingProviderContext` for a part whose message nobody has told of.
Outcome readEvent(Event event);

} // namespace korvo::host::opencode
