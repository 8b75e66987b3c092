/*
 * Writes the host's events and served requests to its log as lines of JSON, and remembers the
 * latest kinds in memory. Events and requests both pass through `logLine`, which notes the kind,
 * builds the line in a fixed buffer and hands it over. The level of detail decides about routine
 * lines; failures of requests are logged at each level.
 */
#include "host/request/HostEvent.h"

#include "base/JsonRecord.h"
#include "host/platform/Log.h"

#include <mutex>

namespace korvo::host {
namespace {

constexpr std::size_t longestLine = 384;

// A ring of 32 kinds. `noted` counts all that were ever put in, and its remainder by 32 is the
// next place.
struct LogTail {
    std::mutex mutex;
    std::array<HostEventKind, 32> kinds{};
    std::size_t noted = 0;
};

LogTail& logTail()
{
    static LogTail tail;
    return tail;
}

// The members of every line that is about a request. A line that is too long is dropped.
template <class Rest>
void logLine(HostEventKind kind, Rest writeRest)
{
    noteHostEventKind(kind);
    std::array<char, longestLine> line;
    // One byte is held back for the line break, which leaves 383 for the JSON.
    json::Writer writer(MutableBytes(reinterpret_cast<Byte*>(line.data()), line.size() - 1));
    writer.beginObject().member("event", kind);
    writeRest(writer);
    const auto text = writer.endObject().finish();
    if (!text)
        return;
    line[text->size()] = '\n';
    korvo_host_log({line.data(), text->size() + 1});
}

std::uint64_t microseconds(const ServedRequest& request)
{
    // An end before the start counts as zero, since a negative difference would turn into a huge
    // unsigned number. 2'500 becomes 2.
    return static_cast<std::uint64_t>(std::max<std::int64_t>(request.end - request.start, 0)) / 1'000;
}

void logStep(const ServedRequest& request)
{
    const bool isDeferred = request.step == ServedRequest::Step::deferred;
    logLine(HostEventKind::request, [&](json::Writer& writer) {
        writer.member("stage", isDeferred ? "deferred" : "returned").member("operation", methodName(request.method));
        writer.member("correlation", request.correlation).member("micros", microseconds(request));
    });
}

void logFailure(const ServedRequest& request)
{
    logLine(HostEventKind::requestFailure, [&](json::Writer& writer) {
        // A request that couldn't be read has no method to name.
        if (request.step != ServedRequest::Step::unreadable)
            writer.member("operation", methodName(request.method));
        writer.member("correlation", request.correlation);
        writer.member("failure", errorCategory(*request.error)).member("value", 0);
        writer.member("error", errorName(*request.error)).member("micros", microseconds(request));
    });
}

} // namespace

void logHostEvent(const HostEvent& event)
{
    const bool isRoutine = (event.kind == HostEventKind::clientConnect || event.kind == HostEventKind::clientDrop) &&
        event.operation == Method::Hello && event.failure == FailureCategory::none;
    // Returning here also keeps routine connections out of the remembered kinds.
    if (isRoutine && korvo_host_log_detail() != LogDetail::connections)
        return;
    logLine(event.kind, [&](json::Writer& writer) {
        writer.member("operation", methodName(event.operation)).member("correlation", event.correlation);
        writer.member("failure", event.failure).member("value", event.value);
    });
}

void logRequest(const ServedRequest& request)
{
    using Step = ServedRequest::Step;
    // Abandoned and unreadable requests get no line for their step, but one for their error if
    // they have it.
    const bool hasLine = request.step != Step::abandoned && request.step != Step::unreadable;
    if (hasLine && korvo_host_log_detail() != LogDetail::ordinary)
        logStep(request);
    if (request.error)
        logFailure(request);
}

void noteHostEventKind(HostEventKind kind)
{
    LogTail& tail = logTail();
    // Logging doesn't wait for this lock: while another thread holds it, the kind is left out of
    // the ring.
    const std::unique_lock lock(tail.mutex, std::try_to_lock);
    if (lock)
        tail.kinds[tail.noted++ % tail.kinds.size()] = kind;
}

std::vector<HostEventKind> latestHostEventKinds()
{
    LogTail& tail = logTail();
    const std::scoped_lock lock(tail.mutex);
    std::vector<HostEventKind> kinds;
    // Oldest first. After 40 kinds it goes from 8 to 39, after 5 from 0 to 4.
    for (std::size_t place = tail.noted - std::min(tail.noted, tail.kinds.size()); place < tail.noted; ++place)
        kinds.push_back(tail.kinds[place % tail.kinds.size()]);
    return kinds;
}

} // namespace korvo::host
