#pragma once

#include "core/records/provider/ProviderRecord.h"
#include "host/session/TurnTracker.h"

// How a turn moves by what is said of it: by the agent, and by the host about the agent.
namespace korvo::host {

// The records by which the host itself says something of a turn.
inline constexpr std::string_view interruptRecordName = "interrupt_requested"; // and it has reached the agent
inline constexpr std::string_view outputLostRecordName = "stream_gap";

// The record tells that the agent program is gone, so it isn't part of a turn.
bool endsSession(const ProviderRecord& record);

// It ends the turn that the person began.
bool endsTurn(const ProviderRecord& record);

// It closes what Claude Code has done by itself after its turn.
bool endsWake(const ProviderRecord& record);

// A turn has begun and isn't over.
bool isTurnOpen(const TurnTracker& tracker);

// Names a turn in the tracker: the command that began it.
StoredDigest turnDigest(std::string_view turn);

void beginTurn(TurnTracker& tracker, std::string_view turn);

// `wasStopped`: somebody asked the host to end the agent, so that its end is no failure.
void followRecord(TurnTracker& tracker, const ProviderRecord& record, bool wasStopped);

// The agent waits for its provider.
bool isProviderWait(const ProviderRecord& record);

// Whether anything but the host's book-keeping is in it: the agent goes on.
bool isWork(const ProviderRecord& record);

// The agent's requests. One that is there already keeps its slot; false when all are taken.
bool takeRequestSlot(TurnTracker& tracker, const AttentionKey& request, bool blocks, bool outlivesTurn);
bool hasBeenSettled(const TurnTracker& tracker, const AttentionKey& request); // not long ago
void settleRequest(TurnTracker& tracker, const AttentionKey& request);

} // namespace korvo::host
