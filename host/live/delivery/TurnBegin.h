#pragma once

#include "host/ingest/Ingestion.h"

namespace korvo::host {

struct LiveServices;
struct LiveSession;

// What the session's memory takes over once the commit behind it has happened.
struct BegunTurn {
    StoredDigest record; // of the turn's beginning, in the ledger
    TranslationState translation;
    ProviderUpdate update;
};

// A prompt begins a turn, which has the id of the prompt's command. Only within the write transaction, or the part of
// one, that the prompt waits for.
Result<BegunTurn> beginProviderTurn(const LiveServices& services, LiveSession& session, std::string_view command,
                                    Moment now, Arena& arena);

void applyBegunTurn(const LiveServices& services, LiveSession& session, BegunTurn turn);

// Puts what ingestion has recorded into the session's memory, and tells those who follow it.
void publishUpdate(const LiveServices& services, LiveSession& session, ProviderUpdate update);

} // namespace korvo::host
