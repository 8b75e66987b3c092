/*
 * Answers what state the computer and its host are in, and carries out the owner's commands to
 * rename or pause it. For the status, replyHostStatus gathers facts from the platform, settings
 * and sizes from the store and the rest from the caller's HostStanding, and puts them into one
 * Status record, whose `members` overloads give the names in the reply. The two commands go
 * through CommandJournal::run, and their lambdas check the request before they write to the store
 * they are handed.
 */
#include "host/view/HostStatus.h"

#include "core/protocol/HostRequest.h"
#include "database/Store.h"
#include "host/platform/Release.h"
#include "host/request/CommandJournal.h"
#include "host/request/ComputerName.h"
#include "host/request/HostSettings.h"
#include "host/request/Reply.h"

namespace korvo::host {
namespace {

// Pages times page size, so free pages within the database count too: 100 pages of 4096 bytes give
// 409600.
constexpr Sql countDatabase =
    "SELECT (SELECT page_count FROM pragma_page_count)*(SELECT page_size FROM pragma_page_size)";
// Adds up two totals that are kept in rows of their own, so no history has to be scanned. If
// either row were missing, the sum would be NULL.
constexpr Sql countHistory =
    "SELECT (SELECT bytes FROM provider_retention WHERE id=1)+(SELECT bytes FROM terminal_retention_total WHERE id=1)";
// SUM over no rows is NULL, which COALESCE turns into 0 for a store without assets.
constexpr Sql countFiles = "SELECT COALESCE(SUM(size),0) FROM assets";

struct System {
    std::string_view name;
    std::string_view version;
};

constexpr auto members(Record<System>)
{
    return record(required("name", &System::name), required("version", &System::version));
}

struct Hardware {
    ComputerKind kind;
    std::string_view model;
};

constexpr auto members(Record<Hardware>)
{
    return record(required("kind", &Hardware::kind), required("model", &Hardware::model));
}

// The person brings a new version to this computer themselves.
struct Update {
    // replyHostStatus doesn't set these, so each status carries the defaults given here.
    bool canSelfUpdate = false;
    std::string_view method = "copy_command";
};

constexpr auto members(Record<Update>)
{
    return record(required("can_self_update", &Update::canSelfUpdate), required("method", &Update::method));
}

struct Storage {
    std::int64_t database;
    std::int64_t history;
    std::int64_t files;
    // Set together with `total` or not at all, depending on whether the disk could be read.
    std::optional<std::uint64_t> free;
    std::optional<std::uint64_t> total;
};

constexpr auto members(Record<Storage>)
{
    return record(required("database_bytes", &Storage::database), required("history_bytes", &Storage::history),
                  required("file_bytes", &Storage::files), optional("disk_free_bytes", &Storage::free),
                  optional("disk_total_bytes", &Storage::total));
}

// The texts are views, so whatever they point to must outlive the writing of the reply. Members
// with a default are those that replyHostStatus leaves alone; the others have to be given there.
struct Status {
    std::string_view host;
    std::string_view name;
    std::string_view version = hostVersion;
    std::uint32_t build = hostBuild;
    std::uint32_t protocol = 1;
    System system;
    Hardware hardware;
    bool paused;
    std::optional<std::int64_t> resetAt;
    std::optional<std::string_view> replaces;
    Update update = {};
    std::size_t runningSessions;
    StoreKeyStatus storeKey;
    Storage storage;
};

constexpr auto members(Record<Status>)
{
    return record(
        required("host", &Status::host), required("name", &Status::name), required("version", &Status::version),
        required("build", &Status::build), required("protocol", &Status::protocol), required("os", &Status::system),
        required("hardware", &Status::hardware), required("paused", &Status::paused),
        optional("reset_at", &Status::resetAt), optional("replaces", &Status::replaces),
        required("update", &Status::update), required("running_sessions", &Status::runningSessions, quotedWhenLarge),
        required("store_key", &Status::storeKey), required("storage", &Status::storage));
}

// A negative number from the store is told as 0; an error is passed on and not counted as 0.
Result<std::int64_t> count(Store& store, Sql sql)
{
    return std::max<std::int64_t>(TRY(store.queryInteger(sql)), 0);
}

Result<Storage> readStorage(Store& store, const std::string& stateDirectory)
{
    Storage storage{.database = TRY(count(store, countDatabase)),
                    .history = TRY(count(store, countHistory)),
                    .files = TRY(count(store, countFiles)),
                    .free = {},
                    .total = {}};
    // A disk that can't be read leaves both figures empty and the status is still answered,
    // whereas a failing query above fails the whole reply.
    if (const auto disk = korvo_host_disk(stateDirectory)) {
        storage.free = disk->available;
        storage.total = disk->total;
    }
    return storage;
}

} // namespace

ComputerKind computerKind(const HostFacts& facts)
{
    // Gives only LinuxDesktop, MiniPc, Server or Other; the kinds of Mac aren't told from a
    // chassis number. A number not listed, such as 0 or 9, becomes Other.
    switch (facts.chassisType) {
    case 3: // desktops and towers of all sizes
    case 4:
    case 5:
    case 6:
    case 7:
    case 13: // all in one
    case 15: // space-saving
    case 24: // sealed
        return ComputerKind::LinuxDesktop;
    case 35: // mini PC
    case 36: // stick PC
        return ComputerKind::MiniPc;
    case 17: // main server chassis
    case 23: // rack mount
    case 28: // blade
        return ComputerKind::Server;
    default:
        return ComputerKind::Other;
    }
}

Result<Answer> replyHostStatus(const Call& call, Store& store, const HostStanding& standing)
{
    // The facts and the name are kept in locals because the record below only views the name,
    // which must live until finish() is done.
    const HostFacts facts = korvo_host_facts();
    const std::string name = TRY(readComputerName(store));
    return Reply(call)
        .members(Status{.host = standing.host,
                        .name = name,
                        .system = {facts.systemName, facts.systemVersion},
                        .hardware = {computerKind(facts), facts.model},
                        .paused = TRY(isHostPaused(store)),
                        .resetAt = standing.resetAt,
                        .replaces = standing.replaces,
                        .runningSessions = standing.runningSessions,
                        .storeKey = standing.storeKey,
                        .storage = TRY(readStorage(store, standing.stateDirectory))})
        .finish();
}

Result<Answer> renameHost(Call& call, CommandJournal& commands)
{
    return commands.run(call, [&](Store& store) -> Outcome {
        // A missing name and an unacceptable one give the same error, and nothing is written. The
        // check sees the name as it was sent; the spaces around it are dropped only for storing.
        const auto name = call.request.name;
        if (!name || !isAcceptableComputerName(*name))
            return Error::InvalidComputerName;
        return writeComputerName(store, withoutOuterSpaces(*name));
    });
}

Result<Answer> pauseHost(Call& call, CommandJournal& commands)
{
    return commands.run(call, [&](Store& store) -> Outcome {
        // Asks whether the value was sent at all, not whether it is true: `false` is a valid
        // request and ends the pause.
        if (!call.request.paused)
            return Error::InvalidRequest;
        return writeHostPaused(store, *call.request.paused);
    });
}

} // namespace korvo::host
