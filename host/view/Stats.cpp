/*
 * Answers `stats` with one large JSON report on the host: its resources, connections, sessions,
 * store and latencies. `replyStats` first copies the figures that several parts share into a
 * `Snapshot`, and `writeReport` then goes through the parts in order. The `write` functions share
 * one writer and depend on their order: the caller writes a key, and the next function has to
 * write exactly its value. Some figures come twice, in full for the report and in short under
 * `health`.
 */
#include "host/view/Stats.h"

#include "core/protocol/HostRequest.h"
#include "database/Database.h"
#include "database/SqliteStatus.h"
#include "database/Store.h"
#include "host/platform/Log.h"
#include "host/platform/Release.h"
#include "host/platform/Resources.h"
#include "host/platform/StateEntries.h"
#include "host/request/Reply.h"
#include "host/request/figures/RequestFigures.h"
#include "host/session/SessionSlot.h"
#include "host/view/HotPathReport.h"
#include "host/view/StoreReport.h"

#include <sys/resource.h>
#include <unistd.h>

namespace korvo::host {
namespace {

// Only told here, as `max_processes` and as the `limit` of the sessions. Changing it doesn't
// change how many sessions can run.
constexpr std::uint64_t mostSessions = 256;
constexpr std::uint64_t terminalChunks = 512; // kept of each session

// 50 milliseconds, handed to `summarize` with each of the methods below.
constexpr std::uint64_t latencyBudget = 50'000; // microseconds
// `budgets` has one entry for each of these, in this order, also for a method that was never
// called.
constexpr std::array budgetedMethods = {
    Method::SessionStart,     Method::SessionStop,    Method::SessionKill,
    Method::SessionInterrupt, Method::SessionMessage, Method::SessionList,
    Method::SessionStatus,    Method::CommandReceipt, Method::AgentA2a,
};

// Read once, so that all parts of the report agree.
struct Snapshot {
    ConnectionFigures connections;
    Durability::Figures saves;
    bool savesFailed; // for good: no later save is tried
    std::uint64_t storageErrors;

    // The sum for `queues`. `writeRefusals` tells the two kinds apart.
    std::uint64_t refusals() const { return connections.localRefusals + connections.directRefusals; }
};

// Each failed call of SQLite once: what a statement reports when it's given back is the failure of its last step.
std::uint64_t failuresOf(const StoreStatistics& store)
{
    return store.prepare.failed.count + store.step.failed.count + store.begin.failed.count +
        store.commit.failed.count + store.certify.failed.count;
}

// Gives the soft limit, or 0 if there is none or if it can't be read, so a reader has to take 0 as
// "no limit known". The parameter takes its type from the constant, as that type differs between
// platforms.
std::uint64_t limitOf(decltype(RLIMIT_AS) resource)
{
    rlimit limit{};
    const bool isLimited = ::getrlimit(resource, &limit) == 0 && limit.rlim_cur != RLIM_INFINITY;
    return isLimited ? limit.rlim_cur : 0;
}

// Any value without a name of its own counts as "quiet", so a new level needs a case here to be
// told.
std::string_view nameOf(LogDetail detail)
{
    switch (detail) {
    case LogDetail::requests: return "requests";
    case LogDetail::connections: return "connections";
    default: return "quiet";
    }
}

void writeResources(json::Writer& writer)
{
    // If no sample can be taken, the members stay in the report with the values of an empty
    // sample.
    const ResourceSample sample = korvo_resource_sample().value_or(ResourceSample{});
    writer.beginObject();
    writer.member("rss_bytes", sample.residentBytes).member("peak_rss_bytes", sample.peakResidentBytes);
    writer.member("minor_page_faults", sample.minorFaults).member("major_page_faults", sample.majorFaults);
    writer.member("voluntary_context_switches", sample.voluntarySwitches);
    writer.member("involuntary_context_switches", sample.involuntarySwitches);
    writer.member("user_cpu_ns", sample.userNanoseconds).member("system_cpu_ns", sample.systemNanoseconds);
    writer.member("rss_limit_bytes", limitOf(RLIMIT_RSS)).member("address_space_limit_bytes", limitOf(RLIMIT_AS));
    writer.endObject();
}

// `now` has to be the monotonic time, as the first member says so to the reader. It can be
// compared with other times of this clock but not with a date.
void writeOwnership(json::Writer& writer, const ConnectionFigures& connections, const ServiceFigures& services,
                    std::int64_t now)
{
    const SessionFigures& sessions = services.sessions;
    writer.beginObject().member("clock", "monotonic").member("observed_at_ns", now);
    writer.member("clients", connections.clients);
    writer.member("remote_channels", connections.remoteChannels).member("remote_limit", connections.mostRemoteChannels);
    writer.member("agent_clients", connections.agentClients).member("agent_limit", connections.mostAgentClients);
    writer.member("agent_children", sessions.agentChildren);
    writer.member("agent_notes_pending", services.agentNotes.pending);
    writer.member("running_processes", sessions.runningProcesses);
    writer.member("retained_process_slots", sessions.live());
    writer.member("session_subscriptions", connections.sessionSubscriptions);
    writer.member("terminal_watchers", connections.terminalWatchers).member("fleet_readers", connections.fleetReaders);
    writer.member("pending_commands", connections.pendingCommands);
    writer.member("queued_envelope_bytes", connections.queuedBytes);
    // The size of a single slot, not of all that are retained. What a slot holds outside of itself
    // isn't in it.
    writer.member("process_slot_bytes", sizeof(SessionSlot));
    writer.member("remote_owner_bytes", 0); // no channel from another computer can be opened yet
    writer.endObject();
}

void writeRefusals(json::Writer& writer, const ConnectionFigures& connections)
{
    writer.beginObject().member("local", connections.localRefusals).member("direct", connections.directRefusals);
    writer.member("limit_per_carrier", connections.mostRefusals).endObject();
}

void writeSqlite(json::Writer& writer, Store& store)
{
    writer.beginObject().member("runtime", sqliteRuntime()).member("main_cache", pageCacheStatus(store.handle()));
    writer.member("statements", store.database().statements().counters());
    // Null keeps the member in place without claiming a figure for it.
    writer.member("statement_work", store.statistics().work).key("wal_checkpoint").null().endObject();
}

// Opens no object of its own: its members go straight into the report, between those that the
// caller writes.
void writeSaves(json::Writer& writer, const Snapshot& snapshot)
{
    // The names are bound by position, not by name. If two fields of the same type swapped places
    // in `Durability::Figures`, this would still compile and report them the wrong way round.
    // `waiting` is told by `writeStore`.
    const auto& [current, durable, waiting, flushes, largestLog] = snapshot.saves;
    // The syncs that SQLite makes itself aren't counted, so both are null and not 0, which would
    // read as "none made".
    writer.key("sqlite_sync_calls").null().key("sqlite_sync_nanoseconds").null();
    writer.key("ordered_commits").beginObject();
    writer.member("made", static_cast<std::uint32_t>(current)).member("saved", static_cast<std::uint32_t>(durable));
    // Compares the values themselves, not the 32 bits written above. With 7 made and 5 saved it is
    // false, and it turns true once the save has caught up.
    writer.member("settled", current == durable).member("saved_log_bytes", largestLog);
    writer.member("writeback_lost", snapshot.savesFailed).endObject();
    writer.member("directory_sync_calls", flushes.count).member("directory_sync_nanoseconds", flushes.sumNanoseconds);
    writer.member("directory_sync_kind", "fsync");
}

void writeRelayPageOwners(json::Writer& writer, const RelayPageFigures& pages)
{
    writer.beginObject().member("measurement", "reactor_snapshot_derived_abandonment_no_abandon_duration");
    writer.member("live_pages", pages.livePages).member("abandoned_pages", pages.abandonedPages);
    writer.member("live_continuations", pages.liveContinuations);
    writer.member("abandoned_continuations", pages.abandonedContinuations).endObject();
}

void writeSessions(json::Writer& writer, const SessionFigures& sessions)
{
    writer.beginObject().member("live", sessions.live()).member("starting", sessions.starting);
    writer.member("running", sessions.running).member("stopping", sessions.stopping).member("ending", sessions.ending);
    // Whatever is live and no agent counts as a terminal: 5 live with 3 agents make 2. This holds
    // only as long as `agents` counts none that `live()` leaves out.
    writer.member("agents", sessions.agents).member("terminals", sessions.live() - sessions.agents);
    writer.member("limit", mostSessions).endObject();
}

void writeStore(json::Writer& writer, const Snapshot& snapshot, const std::string& databasePath)
{
    writer.beginObject();
    // Left out if the size can't be read, so a missing member differs from an empty file.
    if (const auto size = korvo_host_file_size(databasePath))
        writer.member("bytes", *size);
    // SQLite keeps its write-ahead log next to the database, under the same path with "-wal" at
    // the end.
    if (const auto size = korvo_host_file_size(databasePath + "-wal"))
        writer.member("wal_bytes", *size);
    const auto waiting = snapshot.saves.waitingNanoseconds;
    // The flag is needed next to the time: a wait of 800 nanoseconds is rounded down to 0
    // microseconds, the same as no wait at all. 2,500,000 nanoseconds are told as 2,500.
    writer.member("save_pending", waiting.has_value()).member("save_pending_micros", waiting.value_or(0) / 1'000);
    // Made from the same flushes that `writeSaves` reports as directory syncs.
    writer.member("save_lag", summarize("journal_save", "save", snapshot.saves.flushes));
    writer.member("save_failed", snapshot.savesFailed).member("storage_errors", snapshot.storageErrors);
    writer.endObject();
}

void writeQueues(json::Writer& writer, const Snapshot& snapshot, const AgentNoteFigures& notes)
{
    const ConnectionFigures& connections = snapshot.connections;
    writer.beginObject();
    writer.member("clients", connections.clients).member("clients_limit", connections.mostClients);
    writer.member("pending_commands", connections.pendingCommands);
    writer.member("queued_reply_bytes", connections.queuedBytes).member("agent_notes_pending", notes.pending);
    writer.member("connection_refusals_pending", snapshot.refusals()).endObject();
}

void writeBudgets(json::Writer& writer, const RequestFigures& requests)
{
    writer.beginArray();
    for (const Method method : budgetedMethods) {
        const LatencyHistogram& answering = requests.answering(method);
        // Once a method has a time from admission to reply, that is what gets judged, as its
        // handling alone would look too fast. With 3 such answers and 10 handlings only the 3
        // count. Without any, the handling is used, and the stage in the entry tells which of the
        // two it was.
        const bool isAnsweredLater = answering.count != 0;
        writer.value(summarize(methodName(method), isAnsweredLater ? "admission_to_reply" : "dispatch",
                               isAnsweredLater ? answering : requests.handling(method), latencyBudget));
    }
    writer.endArray();
}

void writeHealth(json::Writer& writer, const StatsSources& host, const Snapshot& snapshot, std::int64_t now)
{
    writer.beginObject().member("version", hostVersion);
    // There only after a crash, so its absence says that none is known.
    if (host.lastCrash)
        writer.member("last_crash", *host.lastCrash);
    writer.member("pid", ::getpid());
    // Whole seconds: 90.5 seconds are told as 90. A start later than `now` gives 0 instead of a
    // negative time.
    writer.member("uptime_seconds", std::max<std::int64_t>(now - host.started, 0) / 1'000'000'000);
    // The chain ends with a key that still lacks its value. The next call has to write it, so
    // nothing can be put between these two lines.
    writer.member("log_detail", nameOf(korvo_host_log_detail())).key("sessions");
    writeSessions(writer, host.services.sessions);
    writer.member("owned_processes", host.services.sessions.processes).key("store");
    // The path is put together here from the state directory, so it has to keep to the name under
    // which the database is opened.
    writeStore(writer, snapshot, host.stateDirectory + "/host.sqlite");
    writer.key("queues");
    writeQueues(writer, snapshot, host.services.agentNotes);
    writer.member("errors", host.requests.errors());
    // All methods in one summary, without a budget, unlike the entries that follow.
    writer.member("command_latency", summarize("all", "dispatch", host.requests.handlingOfAll())).key("budgets");
    writeBudgets(writer, host.requests);
    writer.endObject();
}

// Adds its members to the object that the reply has already opened, and so neither begins nor ends
// one. A new part can go between two others, but not between a key and the function that writes
// its value.
void writeReport(json::Writer& writer, const StatsSources& host, const Snapshot& snapshot, std::int64_t now)
{
    const ServiceFigures& services = host.services;
    writer.key("resources");
    writeResources(writer);
    // The full histogram. Under `health` a member of the same name holds only its summary.
    writer.member("command_latency", host.requests.handlingOfAll()).member("output_latency", services.outputLatency);
    writer.member("max_clients", snapshot.connections.mostClients).key("ownership");
    writeOwnership(writer, snapshot.connections, services, now);
    writer.key("connection_refusals");
    writeRefusals(writer, snapshot.connections);
    writer.member("max_processes", mostSessions).member("memory_pressure", services.memoryPressure);
    writer.member("terminal_memory", services.terminalMemory).member("storage_errors", snapshot.storageErrors);
    writer.member("journal_failed", snapshot.savesFailed);
    // The error is named only when saving has failed for good, while `journal_failed` is always
    // there to be asked.
    if (snapshot.savesFailed)
        writer.member("journal_error", errorName(Error::StorageFlushFailed));
    writer.member("journal_batches", snapshot.saves.flushes.count).key("sqlite");
    writeSqlite(writer, host.store);
    writer.member("agents", services.agentNotes);
    writer.member("sqlite_sync_measurement", "sqlite_managed_uninstrumented");
    writeSaves(writer, snapshot);
    writer.member("retained_terminal_chunks_per_session", terminalChunks).key("metrics");
    writeHotPath(writer, host.requests, services, host.store.statistics());
    writer.member("reactor_turns", host.loopPasses()).key("relay_page_owners");
    writeRelayPageOwners(writer, services.relayPages);
    writer.member("acp_media", services.media).member("notification_routing", services.notifications).key("health");
    writeHealth(writer, host, snapshot, now);
}

} // namespace

Result<Answer> replyStats(Call& call, const StatsSources& host)
{
    // Refused before any figure is gathered. The call is marked as not dispatched and the method
    // is put into the detail first, as the returned error itself carries neither.
    if (call.request.name == "diagnostic_bundle") {
        call.dispatched = false;
        call.detail.method = methodName(Method::Stats);
        return Error::UnknownOperation; // not in this build
    }
    Durability& durability = host.store.database().durability();
    // Taken before the first member is written. The connections are asked once here, and the parts
    // use this copy, so the clients under `ownership` and those under `queues` are the same
    // number.
    const Snapshot snapshot{.connections = host.connections(),
                            .saves = durability.figures(),
                            .savesFailed = durability.lost(),
                            .storageErrors = failuresOf(host.store.statistics())};
    Reply reply(call);
    // The time of the call, not a new reading, so `observed_at_ns` and the uptime under `health`
    // belong to the same moment.
    writeReport(reply.writer(), host, snapshot, call.now.monotonic);
    return reply.finish();
}

} // namespace korvo::host
