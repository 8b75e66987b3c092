/*
 * Keeps a small file that begins with one JSON line and may have the bytes of a fatal signal
 * behind it. A start reads what the previous run left and works out whether that run was clean and
 * which crash is the latest. It then writes a record that says not clean and opens it for
 * appending, so that the signal handler can add its mark. An orderly end takes the handler off and
 * writes the record again as clean.
 */
#include "host/state/RunDiagnostics.h"

#include "base/JsonRecord.h"
#include "base/PrivateFile.h"
#include "host/platform/FatalSignals.h"
#include "host/platform/Release.h"

#include <fcntl.h>

namespace korvo::host {
namespace {

constexpr const char* fileName = "host.diagnostics";
constexpr std::size_t longestLine = 512;
constexpr std::size_t longestFile = longestLine + 8 * fatalSignalSize; // several threads can crash at once

struct RunRecord {
    unsigned version = 1;
    std::uint32_t build = 0;
    std::int64_t started = 0; // seconds since 1970
    bool clean = false;
    std::optional<CrashRecord> lastCrash;
};

constexpr auto members(Record<RunRecord>)
{
    return record(required("version", &RunRecord::version), required("build", &RunRecord::build),
                  required("started", &RunRecord::started), required("clean", &RunRecord::clean),
                  optional("last_crash", &RunRecord::lastCrash, omittedWhenAbsent));
}

struct LastRun {
    std::optional<RunRecord> record; // nothing when it can't be read
    std::optional<FatalSignal> signal;

    // A signal behind the line outweighs a record that says clean.
    bool isClean() const { return record && record->clean && !signal; }
};

LastRun readRun(Bytes content)
{
    const std::string_view text = asText(content);
    // Without a newline `find` gives its largest value, and the whole text counts as the line.
    const std::size_t length = std::min(text.find('\n'), text.size());
    LastRun run;
    std::array<Byte, 2'048> scratch;
    Arena arena(scratch);
    if (auto record = json::read<RunRecord>(text.substr(0, length), arena, {.accept = Accept::UnknownMembers}))
        run.record = *record;
    // With a newline at 40 the signal starts at 41. Without one, length + 1 lies past the end, and
    // the clamp leaves nothing behind.
    const Bytes behind = content.subspan(std::min(length + 1, content.size()));
    run.signal = readFatalSignal(behind.first(std::min(behind.size(), fatalSignalSize)));
    return run;
}

CrashRecord crashOf(const LastRun& run, std::int64_t noticed)
{
    CrashRecord crash{.timestamp = noticed};
    if (run.record)
        crash.build = run.record->build;
    if (run.signal) {
        crash.timestamp = static_cast<std::int64_t>(run.signal->unixSeconds);
        crash.fault = CrashFault::fatalSignal;
        crash.signal = static_cast<std::uint8_t>(run.signal->signal);
    }
    return crash;
}

} // namespace

Result<RunDiagnostics> RunDiagnostics::begin(int stateFolder, Clock& clock, RandomSource& random)
{
    RunDiagnostics run(stateFolder);
    run.started_ = clock.hostNowSeconds().value_or(0);
    const auto content = readPrivateStateFile(stateFolder, fileName, longestFile);
    // A failed read gives an empty LastRun, which counts as unclean and tells neither build nor
    // signal.
    if (!content || *content) { // otherwise no host has served here before
        const LastRun last = content ? readRun((*content)->bytes()) : LastRun();
        run.lastRunWasUnclean_ = !last.isClean();
        // A clean run hands on the crash it carried, so this outlives later orderly runs. An
        // unclean run puts its own crash in that place.
        run.lastCrash_ = last.isClean() ? last.record->lastCrash : crashOf(last, run.started_);
    }

    TRY(run.write(false, random));
    // Opened after the write, so that the descriptor belongs to this run's record. Appending puts
    // the signal behind the line.
    run.file_ = openEntry(stateFolder, fileName, O_WRONLY | O_APPEND);
    if (!run.file_)
        return Error::UnsafeStateFile;
    TRY(korvo_host_fault_begin(run.file_.get()));
    return run;
}

RunDiagnostics::~RunDiagnostics()
{
    if (file_)
        (void)korvo_host_fault_end();
}

Outcome RunDiagnostics::end(RandomSource& random)
{
    // The handler must go before its descriptor is closed, or a late signal would write to a
    // closed or reused number.
    TRY(korvo_host_fault_end());
    file_.reset();
    return write(true, random);
}

Outcome RunDiagnostics::write(bool clean, RandomSource& random) const
{
    const RunRecord record{.build = hostBuild, .started = started_, .clean = clean, .lastCrash = lastCrash_};
    // One byte less than the longest line leaves room for the newline.
    const std::string line = TRY(json::toText(record, {.limit = longestLine - 1})) + "\n";
    return writeRecordFile(folder_, fileName, asBytes(line), random);
}

} // namespace korvo::host
