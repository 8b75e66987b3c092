#pragma once

#include "host/provider/Translation.h"
#include "host/provider/codex/Fields.h"
#include "host/provider/codex/State.h"

// One line of Codex on its way to records.
namespace korvo::host::codex {

struct Line {
    const json::Value& message;
    std::string_view method; // empty for an answer
    json::Value params;
    const LineContext& context;
    State& state;
    Arena& arena;
    RecordList& records;

    // Of the session's own thread.
    ProviderRecord record(ProviderRecordKind kind, ProviderRecordScope scope = ProviderRecordScope::Turn) const
    {
        return {.provider = AgentKind::Codex, .kind = kind, .sessionId = context.nativeSession, .scope = scope};
    }

    LineDigest digest() const { return std::bit_cast<LineDigest>(korvo::digest<Sha256>(message.raw())); }
};

// Whose thread a line speaks for, when it isn't the session's own.
struct Speaker {
    std::string_view thread;
    std::string_view turn; // that it is at; may be empty
    std::string_view tool; // the call that started it
    std::string_view command; // the own turn that its work belongs to; empty when none is under way

    void sign(ProviderRecord& record) const
    {
        record.nativeThread = thread;
        record.parentToolId = tool;
        if (!turn.empty())
            record.nativeTurn = turn;
    }
};

// Tells the person once of something that is new to the host.
Outcome tellUnknown(const Line& line, std::string_view what);

} // namespace korvo::host::codex
