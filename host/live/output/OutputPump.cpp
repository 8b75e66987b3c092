/*
 * Moves at most one batch per session from the agents' sockets into the store. Each session is
 * read first; those with something to store become members of one transaction, the others are
 * finished at once. For a member the order is fixed: announce the bytes, store them with their
 * checkpoint, commit, and only then take them off the socket, move the session's state on and
 * publish. If one member is refused, the rest try again without it; if the failure is nobody's,
 * all keep their bytes for another time.
 */
#include "host/live/output/OutputPump.h"

#include "database/Store.h"
#include "host/ingest/records/StoredTurns.h"
#include "host/ingest/requests/RequestJournal.h"
#include "host/ingest/state/TranslationStates.h"
#include "host/live/LiveServices.h"
#include "host/live/LiveSession.h"
#include "host/live/OwnLines.h"
#include "host/live/delivery/ArrivalProof.h"
#include "host/live/delivery/TurnBegin.h"
#include "host/live/output/AgentOutputReader.h"
#include "host/live/output/ProtocolFailure.h"
#include "host/live/output/StorageTrouble.h"
#include "host/request/figures/ServiceFigures.h"
#include "host/session/RuntimeRecords.h"
#include "host/session/StatementTranscript.h"

#include <cassert>

namespace korvo::host {
namespace {

constexpr std::string_view cohortChain = "provider_cohort_witness";
constexpr std::size_t cohortSize = 4;

// An empty codec leaves the stored one, as the state hasn't changed, while `partial` is
// overwritten even with null, so that a finished line clears its beginning. A row of another
// incarnation isn't touched; then no row changes, which `storeBatch` takes for corrupt storage.
constexpr Sql writeCheckpoint =
    "INSERT INTO runtime_checkpoints(session,incarnation,codec,position,partial) VALUES(?,?,?,?,?) ON CONFLICT(session) "
    "DO UPDATE SET codec=COALESCE(excluded.codec,codec),position=excluded.position,partial=excluded.partial WHERE "
    "incarnation=excluded.incarnation";

// Places in `StorePhases`.
constexpr std::size_t cohortPrepare = 4;
constexpr std::size_t cohortCommit = 5;

// Runs the phase and passes its outcome on unchanged. Successes and failures are timed apart, and
// without figures nothing is recorded.
template <class Phase>
Outcome timePhase(const LiveServices& services, std::size_t number, Phase phase)
{
    const std::int64_t begun = services.clock.monotonicNanoseconds();
    const Outcome done = phase();
    if (services.figures) {
        StoreStatistics::Timed& times = services.figures->storePhases.times[number];
        (done ? times.success : times.failed).add(begun, services.clock.monotonicNanoseconds());
    }
    return done;
}

// A view into `seen`, good only until that string changes, so it has to be used before the batch
// is taken.
std::string_view bytesOf(const ProviderBatch& batch)
{
    return std::string_view(batch.seen).substr(0, batch.size);
}

// Whether anything of it has to last. What says nothing may come again after a crash.
bool hasEffect(const ProviderBatch& batch)
{
    const LiveSession& session = *batch.session;
    // A piece matters only while the line's beginning is still kept.
    if (batch.isPiece)
        return !session.output->passesOver();
    // A beginning in the store is reason enough, even if the line says nothing: it must be
    // cleared, or the next daemon would put it before another line.
    return session.output->hasBegun() || !batch.records.empty() || !batch.replies.empty() ||
           batch.state != session.runtime.translation;
}

} // namespace

void OutputPump::pumpProviderOutput(std::span<SessionOutput> sessions)
{
    // Each session uses the batch at its own place in `batches_`, so there can't be more sessions
    // than batches.
    assert(sessions.size() <= mostSessions);
    Members members;
    for (std::size_t place = 0; place < sessions.size(); ++place)
        if (read(sessions[place], batches_[place]))
            members.push_back({&sessions[place], &batches_[place]});
    commitTogether(std::move(members));
}

// True when there is something to store.
bool OutputPump::read(SessionOutput& turn, ProviderBatch& batch)
{
    LiveSession& session = *turn.session;
    const StoredTurns turns(services_.store, session.slot.target);
    turn.outcome = readProviderBatch(session, batch, &turns, services_.loop.now());
    // With nothing read the outcome is still a success; only an error asks for another try.
    if (!turn.outcome || batch.isEmpty())
        return false;
    // A batch fails only on its first line, so no good line before it goes unstored here.
    if (batch.failure) {
        session.startRefusal = batch.opening.refusal;
        turn.outcome = stopOnProtocolFailure(services_, session, *batch.failure);
        return false;
    }
    turn.outcome = settleArrivals(services_, session, batch.records);
    if (!turn.outcome)
        return false;
    // Has to be asked before the batch is taken, while `seen` and `size` still belong together.
    turn.hasMore = session.output->hasMoreThan(batch.size, batch.seen);
    if (hasEffect(batch))
        return true;
    // Nothing of it has to last, so it's taken without a transaction or an announcement.
    take(batch);
    return false;
}

// Each round either returns or leaves one member out, so it ends. Of three members with the second
// refused, the first and third go into a new transaction, where their batches are stored afresh.
void OutputPump::commitTogether(Members members)
{
    while (!members.empty()) {
        const Member* refused = nullptr;
        const Outcome committed = commitProviderBatch(members, refused);
        if (committed)
            return;
        if (refused) {
            // `refused` points into the vector itself, so its place is worked out before anything
            // is erased.
            const auto place = members.begin() + (refused - members.data());
            settleRefused(*place, committed.error());
            members.erase(place);
            continue;
        }
        for (Member& member : members) {
            // The next look must give the same bytes, even if more have arrived since.
            member.turn->session->output->keepTogether(member.batch->size);
            member.turn->outcome = committed;
        }
        return;
    }
}

// `refused` is the one whose fault it was, if it was anyone's.
Outcome OutputPump::commitProviderBatch(Members& members, const Member*& refused)
{
    const Moment now = TRY(momentOf(services_));
    auto change = TRY(Transaction::begin(services_.store));
    ReservationWitness witness;
    TRY(timePhase(services_, cohortPrepare, [&]() -> Outcome {
        for (Member& member : members) {
            auto update = storeBatch(*member.batch, now);
            if (!update) {
                refused = &member;
                return update.error();
            }
            // Held back until the commit: nobody may hear of an update that could still be undone.
            // Another round overwrites it.
            member.update = std::move(*update);
        }
        witness = TRY(witnessCohorts(members));
        return {};
    }));
    // Forgotten before the commit, because after a failed one nobody can be certain which link the
    // store ends with. The next round then accepts the link it finds there.
    witness_.reset();
    TRY(timePhase(services_, cohortCommit, [&] { return change.commit(); }));
    witness_ = witness;
    for (Member& member : members) {
        LiveSession& session = *member.batch->session;
        session.hasRefusals |= member.update.hasRefusals;
        // If the daemon dies between the commit and this, the bytes are still on the socket, but
        // the stored bit tells the next one that they are done with.
        take(*member.batch);
        publishUpdate(services_, session, std::move(member.update));
    }
    return {};
}

Result<ProviderUpdate> OutputPump::storeBatch(ProviderBatch& batch, Moment now)
{
    LiveSession& session = *batch.session;
    // Comes before `checkpoint()`, which is stored with the bit of this announcement.
    session.output->announce(session.connection.get(), batch.size);
    const core::SessionTarget& target = session.slot.target;
    const auto seal = [&](RuntimePurpose purpose, Bytes value) {
        return sealCheckpointValue(services_.ingestion.services().keys, target, purpose, value, services_.random);
    };
    ByteVector state;
    // Left empty when the state is the same; it then goes in as null, and the stored state stays.
    if (batch.state != session.runtime.translation)
        state = TRY(seal(RuntimePurpose::Parser, encodeTranslationState(batch.state)));
    // Whole lines need no bytes here. A piece does, as it becomes part of the line's stored
    // beginning.
    const auto checkpoint = session.output->checkpoint(batch.isPiece ? bytesOf(batch) : std::string_view());
    ByteVector begun;
    if (!checkpoint.begun.empty())
        begun = TRY(seal(RuntimePurpose::Partial, asBytes(checkpoint.begun)));

    const auto unlessEmpty = [](const ByteVector& value) { return value.empty() ? Argument(std::nullopt) : value; };
    if (TRY(services_.store.execute(writeCheckpoint, target.session.text(), target.incarnation.text(),
                                    unlessEmpty(state), checkpoint.position, unlessEmpty(begun))) != 1)
        return Error::CorruptStorage;
    // In the same transaction as the answer that led to this request, so neither is stored without
    // the other.
    TRY(journalRequests(services_.store, target, session.runtime.kind, batch.opening.line));
    // True for a piece, and for lines that only clear a beginning or change the state: the
    // checkpoint says all there is.
    if (batch.records.empty() && batch.replies.empty())
        return ProviderUpdate();
    return enterProviderIngestion(services_.ingestion, session.ingested(),
                                  {.bytes = bytesOf(batch), .records = batch.records, .reply = batch.replies}, now,
                                  batch.arena);
}

// Each cohort of a few sessions adds a link to a chain in the store. Where the chain doesn't end with the last one,
// somebody else has written to the store, or an old copy of it has been put back: then nothing more is taken from agents.
Result<ReservationWitness> OutputPump::witnessCohorts(std::span<const Member> members)
{
    auto last = TRY(readWitness(services_.store, cohortChain));
    // Compared only when the last link is known for certain, so not in the first round of a
    // daemon, nor after a failed commit.
    if (witness_ && last != witness_)
        return Error::CorruptStorage;
    // Ten members make cohorts of 4, 4 and 2. The count goes up by 3, and only the third link is
    // written, which contains the digests of the two before it.
    for (; !members.empty(); members = members.subspan(std::min(members.size(), cohortSize)))
        last = nextLink(last, members.first(std::min(members.size(), cohortSize)));
    TRY(writeWitness(services_.store, cohortChain, *last));
    return *last;
}

// Binds the cohort to everything before it: the count and the previous digest go in first, then
// for each member who it is, where it stands and a digest of its bytes. The first link has count
// 1. The order of the members matters, so the same ones in another order give another digest.
ReservationWitness OutputPump::nextLink(const std::optional<ReservationWitness>& last, std::span<const Member> cohort)
{
    const std::uint64_t count = last ? last->count + 1 : 1;
    Sha256 hash;
    hash.add("korvo.provider.cohort.v1");
    addNumber(hash, count);
    hash.add(Bytes(last ? last->digest : std::array<Byte, 32>()));
    addNumber(hash, cohort.size());
    for (const Member& member : cohort) {
        const LiveSession& session = *member.batch->session;
        hash.add(session.slot.target.session.text());
        hash.add(session.slot.target.incarnation.text());
        addNumber(hash, session.slot.generation);
        addNumber(hash, static_cast<std::uint64_t>(session.slot.lastSequence));
        addSized(hash, asBytes(session.runtime.turn));
        addNumber(hash, member.batch->size);
        hash.add(Bytes(digest<Sha256>(bytesOf(*member.batch))));
        addNumber(hash, 0); // none is settled apart from its output
    }
    return {.count = count, .digest = hash.finish()};
}

void OutputPump::settleRefused(Member& member, Error error)
{
    LiveSession& session = *member.batch->session;
    // The store's trouble says nothing about the agent, so the same bytes are simply tried again.
    if (isStorageTrouble(error)) {
        session.output->keepTogether(member.batch->size);
        member.turn->outcome = error;
    } else if (member.batch->lines > 1) {
        // With five lines, one of them bad, they come again one to a batch. The good ones get
        // stored, and the bad one arrives here alone and ends the agent.
        session.output->keepSingle(member.batch->lines); // only one of them is to blame
        member.turn->hasMore = true;
    } else {
        const std::string_view line = bytesOf(*member.batch);
        member.turn->outcome = stopOnProtocolFailure(services_, session, describeFailedLine(error, line));
        member.turn->hasMore = false;
    }
}

// From here on it's ours alone.
void OutputPump::take(ProviderBatch& batch)
{
    LiveSession& session = *batch.session;
    const int connection = session.connection.get();
    if (services_.figures)
        services_.figures->bytes.agentRead += batch.size;
    // A piece holds no finished line, so it brings neither a new translation state nor an opening
    // step.
    if (batch.isPiece)
        return session.output->takePiece(connection, batch.seen);
    session.output->take(connection, batch.seen, batch.size);
    session.runtime.translation = batch.state;
    // An opening line comes from an answer among the records, and records always go through a
    // commit. So the request is passed on only once it's in the journal.
    if (!batch.opening.line.empty())
        addOwnLine(session, batch.opening.line, services_.durability.current());
    // The first follow-up request already shows that the greeting was answered; prompts have to
    // wait until the opening is complete. Neither flag is ever set back here.
    session.hasGreeted |= !batch.opening.line.empty() || batch.opening.isComplete;
    session.runtime.isReady |= batch.opening.isComplete;
}

} // namespace korvo::host
