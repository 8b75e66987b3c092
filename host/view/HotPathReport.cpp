/*
 * Writes the measurements of requests, services and the store as one JSON object, without changing
 * any of them. writeHotPath opens the object and calls the helpers in turn: most write one value
 * behind a key that was just set, while writeOperations and writeStoreStages add members to the
 * object that is already open. Many figures are arrays without names of their own, matched by
 * position to a list of names written beside them, so names and figures must be walked in the same
 * order.
 */
#include "host/view/HotPathReport.h"

#include "host/request/figures/RequestFigures.h"
#include "host/request/figures/ServiceFigures.h"
#include "host/view/StoreReport.h"

namespace korvo::host {
namespace {

// Serves both as the list of names and as the order of the latencies in writeStoreStages, so one
// change here keeps the two in step.
constexpr std::array storeStages = {Stage::reserve, Stage::write, Stage::settle, Stage::journalCommit,
                                    Stage::syncEncode};

// Writes the names in the order of the enumeration's table, which is also the order in which
// writeDistributions walks stages and outcomes.
template <class Enum>
void writeNames(json::Writer& writer)
{
    writer.beginArray();
    for (const auto& named : names(Enumeration<Enum>{}))
        writer.value(named.name);
    writer.endArray();
}

// Either part may be missing, and with neither the result is an empty object, not null.
void writeContext(json::Writer& writer, const RequestContext& context)
{
    writer.beginObject();
    if (context.correlation)
        writer.member("correlation", *context.correlation);
    if (context.operation)
        writer.member("operation", methodName(*context.operation));
    writer.endObject();
}

// The store times its statements itself, as they would push everything else out of the latest outcomes.
const StoreStatistics::Timed* timedByStore(Stage stage, const StoreStatistics& store)
{
    switch (stage) {
    case Stage::sqlitePrepare: return &store.prepare;
    case Stage::sqliteStep: return &store.step;
    case Stage::sqliteFinalize: return &store.finalize;
    // Tells timesOf that the store doesn't time this stage and that the figures are to come from
    // StageTimes.
    default: return nullptr;
    }
}

// For the three SQLite stages, success and failure come from the store's own figures. Other
// outcomes of these stages, and all outcomes of other stages, are taken from StageTimes.
TimedAttempts timesOf(const StageTimes& stages, const StoreStatistics& store, Stage stage, StageOutcome outcome)
{
    const StoreStatistics::Timed* const calls = timedByStore(stage, store);
    if (calls && outcome == StageOutcome::success)
        return TimedAttempts(calls->success);
    if (calls && outcome == StageOutcome::failure)
        return TimedAttempts(calls->failed);
    return stages.times(stage, outcome);
}

// One inner array for each stage, with one object for each outcome. The objects carry no names:
// the third object in the second array belongs to the third of `outcome_names` and the second of
// `stage_names`.
void writeDistributions(json::Writer& writer, const StageTimes& stages, const StoreStatistics& store)
{
    writer.beginArray();
    for (const auto& stage : names(Enumeration<Stage>{})) {
        writer.beginArray();
        for (const auto& outcome : names(Enumeration<StageOutcome>{})) {
            const TimedAttempts times = timesOf(stages, store, stage.value, outcome.value);
            writer.beginObject().member("attempts", times.attempts).member("unavailable", times.unavailable);
            writer.member("elapsed", times.elapsed).endObject();
        }
        writer.endArray();
    }
    writer.endArray();
}

void writeLatest(json::Writer& writer, const StageTimes& stages)
{
    writer.beginArray();
    for (const auto& timed : stages.latest()) {
        // An empty place is written as null and not skipped, so the array is as long as the list
        // of latest outcomes.
        if (!timed) {
            writer.null();
            continue;
        }
        writer.beginObject().member("sequence", timed->sequence).member("stage", timed->stage);
        writer.member("outcome", timed->outcome).key("context");
        writeContext(writer, timed->context);
        writer.member("start_ns", timed->start).member("end_ns", timed->end).endObject();
    }
    writer.endArray();
}

void writeStages(json::Writer& writer, const StageTimes& stages, const ServiceFigures& services,
                 const StoreStatistics& store)
{
    // Each `key` must be followed by exactly one value, which the helper called next writes. The
    // object opened here is closed at the end of the last chain.
    writer.beginObject().member("terminal", services.terminalEncoder).key("context");
    writeContext(writer, stages.context());
    writer.key("stage_names");
    writeNames<Stage>(writer);
    writer.key("outcome_names");
    writeNames<StageOutcome>(writer);
    writer.key("distributions");
    writeDistributions(writer, stages, store);
    // Puts the members of the byte figures straight into the open object, without a key of their
    // own, so their names must differ from the ones written here.
    json::writeMembers(writer, services.bytes);
    writer.key("records");
    writeLatest(writer, stages);
    writer.member("sequence", stages.sequence()).member("overwritten", stages.overwritten());
    writer.member("unavailable", stages.unavailable()).endObject();
}

void writeRelayPages(json::Writer& writer, const RelayPageFigures& pages)
{
    // Takes only the first phaseCount names, whereas writeAttribution writes the whole list.
    const auto phaseNames = std::span(StorePhases::names).first<phaseCount>();
    writer.beginObject();
    writer.member("measurement", "relay_page_main_ownership_v1");
    writer.member("admission_boundary", "successful_worker_enqueue_start_not_remote_ack");
    writer.member("phase_delta_scope", "nested_completed_main_phases_overlapping_across_owners");
    writer.member("phase_names", std::span<const std::string_view>(phaseNames));
    writer.member("arithmetic", "exact_counts_until_u64_saturation");
    writer.member("queued", pages.queued).member("queued_bytes", pages.queuedBytes);
    writer.member("admitted_bytes", pages.admittedBytes).member("marker_unavailable", pages.markerUnavailable);
    writer.member("queue_to_admit", pages.queueToAdmission);
    writer.member("continuation_started", pages.continuationsStarted);
    writer.member("continuation_to_queue", pages.continuationToQueue);
    writer.member("continuation_end_names", RelayPageFigures::endNames);
    writer.member("continuation_ended", pages.continuationsEnded);
    writer.member("turn_names", RelayPageFigures::turnNames).member("admitted_by_turn", pages.admittedByTurn);
    writer.member("service_attempts", pages.serviceAttempts);
    writer.member("full_turns", pages.fullTurns).member("extra_turns", pages.extraTurns);
    writer.member("veto_names", RelayPageFigures::vetoNames).member("first_veto", pages.firstVeto);
    // The flag serves as an index, false as 0 and true as 1, so the name of the extra turn has to
    // stand second in turnNames.
    writer.member("current_turn", RelayPageFigures::turnNames[pages.isExtraTurn]);
    writer.endObject();
}

// Joins two sources: the counts and the time of answers that were promised for later come from the
// requests, reservation and settlement from the services.
void writeCommandOwners(json::Writer& writer, const RequestFigures::AnswersLater& answers,
                        const ServiceFigures& services)
{
    writer.beginObject().member("measurement", "owned_admission_to_reply_queued_or_detach_v1");
    writer.member("admitted", answers.promised).member("replies", answers.given);
    writer.member("detached", answers.abandoned).member("owner_wall", answers.elapsed);
    writer.member("reservation", services.reservations).member("settlement", services.settlements);
    writer.endObject();
}

void writeAttribution(json::Writer& writer, const StorePhases& phases)
{
    writer.beginObject().member("measurement", "reactor_durable_ownership_v1");
    // The last of the names is told as the nested stage, so a new phase must be added before it,
    // not behind it.
    writer.member("nested_stage", StorePhases::names.back());
    writer.member("stage_names", StorePhases::names).member("stages", phases.times).endObject();
}

void writeStorage(json::Writer& writer, const StoreStatistics& store)
{
    writer.beginObject().member("measurement", "store_transaction_boundaries_v1");
    writer.member("histogram_upper_bounds_ns", LatencyHistogram::bounds);
    writer.member("journal_sampling", "completed_attempts_only").member("journal_publication_pending", false);
    writer.key("main");
    writeConnection(writer, store, true);
    writer.key("journal");
    // An empty set of statistics keeps the shape of the report the same for both connections.
    writeConnection(writer, {}, false); // terminal output has no connection of its own yet
    writer.endObject();
}

// Opens no object of its own: the caller's must be open, and between members, when this is called.
void writeOperations(json::Writer& writer, const RequestFigures& requests)
{
    writer.member("operation_measurement", "synchronous_dispatch_body_excludes_owned_messages");
    writer.key("operation_names").beginArray();
    // Both loops go from 0 to methodCount - 1, so the latency at place 3 belongs to the name at
    // place 3. The casts need the values of Method to run from 0 without gaps.
    for (std::size_t method = 0; method < methodCount; ++method)
        writer.value(methodName(static_cast<Method>(method)));
    writer.endArray().key("operation_latency").beginArray();
    for (std::size_t method = 0; method < methodCount; ++method)
        writer.value(requests.handling(static_cast<Method>(method)));
    writer.endArray();
}

// Adds to the caller's open object as well. Its `stage_names` doesn't clash with those under
// `hot_path` and `attribution`, as they belong to nested objects.
void writeStoreStages(json::Writer& writer, const StageTimes& stages)
{
    writer.member("stage_names", storeStages).key("stage_latency").beginArray();
    for (const Stage stage : storeStages)
        writer.value(stages.latency(stage));
    writer.endArray();
}

} // namespace

void writeHotPath(json::Writer& writer, const RequestFigures& requests, const ServiceFigures& services,
                  const StoreStatistics& store)
{
    writer.beginObject().key("hot_path");
    writeStages(writer, requests.stages(), services, store);
    writer.key("relay_pages");
    writeRelayPages(writer, services.relayPages);
    writer.key("command_owners");
    writeCommandOwners(writer, requests.answersLater(), services);
    writer.key("attribution");
    writeAttribution(writer, services.storePhases);
    writer.key("storage");
    writeStorage(writer, store);
    // From here on members go into the outermost object again, so no key is written before these
    // two calls.
    writeOperations(writer, requests);
    writeStoreStages(writer, requests.stages());
    writer.member("health", requests.errors()).endObject();
}

} // namespace korvo::host
