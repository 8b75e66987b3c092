#pragma once

#include "base/Clock.h"
#include "base/FileDescriptor.h"
#include "base/Random.h"
#include "base/Record.h"

#include <optional>

// "host.diagnostics" in the state directory: whether the host's last run ended in order, and its latest crash.
namespace korvo::host {

enum class CrashFault : std::uint8_t {
    uncleanShutdown, // nobody was left to say why: a power failure, or a signal that can't be caught
    fatalSignal,
};

constexpr auto names(Enumeration<CrashFault>)
{
    return enumeration<CrashFault>(
        {{"unclean_shutdown", CrashFault::uncleanShutdown}, {"fatal_signal", CrashFault::fatalSignal}});
}

enum class CrashSubsystem : std::uint8_t { host };

constexpr auto names(Enumeration<CrashSubsystem>)
{
    return enumeration<CrashSubsystem>({{"host", CrashSubsystem::host}});
}

struct CrashRecord {
    std::int64_t timestamp = 0; // seconds since 1970; of the start that noticed it where nothing else is known
    std::optional<std::uint32_t> build;
    CrashSubsystem subsystem = CrashSubsystem::host;
    CrashFault fault = CrashFault::uncleanShutdown;
    std::optional<std::uint8_t> signal;

    friend bool operator==(const CrashRecord&, const CrashRecord&) = default;
};

constexpr auto members(Record<CrashRecord>)
{
    return record(required("timestamp_seconds", &CrashRecord::timestamp),
                  optional("build", &CrashRecord::build, omittedWhenAbsent),
                  required("subsystem", &CrashRecord::subsystem), required("fault", &CrashRecord::fault),
                  optional("signal", &CrashRecord::signal, omittedWhenAbsent));
}

// This run's record. From `begin` on a fatal signal of the process leaves its mark there, and a run that goes without
// `end` counts as unclean.
class RunDiagnostics {
public:
    // Reads what the last run left, in whatever state that is, and writes this run's record in its place.
    static Result<RunDiagnostics> begin(int stateFolder, Clock& clock, RandomSource& random);
    RunDiagnostics(RunDiagnostics&&) = default;
    RunDiagnostics& operator=(RunDiagnostics&&) = delete;
    ~RunDiagnostics();

    bool lastRunWasUnclean() const { return lastRunWasUnclean_; }
    const std::optional<CrashRecord>& lastCrash() const { return lastCrash_; }

    // The host has served to the end and stopped in order.
    Outcome end(RandomSource& random);

private:
    explicit RunDiagnostics(int stateFolder) : folder_(stateFolder) {}
    Outcome write(bool clean, RandomSource& random) const;

    int folder_;
    std::int64_t started_ = 0;
    bool lastRunWasUnclean_ = false;
    std::optional<CrashRecord> lastCrash_;
    FileDescriptor file_; // for the signal handler
};

} // namespace korvo::host
