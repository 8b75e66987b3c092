/*
 * Runs agent programs under a deadline, in two ways. runProviderCommand captures the output of one
 * short command; ProviderChannel keeps a program running and exchanges lines with it over a
 * socket. Each wait of a channel goes through waitDescriptorReady, which asks timeLeft anew in
 * every round, so the deadline and the host's stop end reads and writes alike. Incoming bytes
 * gather in buffer_, readLine cuts lines from it, and readMessage parses them into the arena that
 * the next message reuses.
 */
#include "host/provider/programs/ProgramRun.h"

#include "base/Text.h"
#include "host/platform/Signals.h"
#include "host/process/Capture.h"
#include "host/process/ProcessControl.h"
#include "host/provider/Members.h"
#include "host/provider/programs/ProgramPath.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>

namespace korvo::host {
namespace {

using std::chrono::milliseconds;
using SteadyClock = std::chrono::steady_clock;

constexpr std::size_t longestBufferedLine = 262'144;
constexpr int mostLines = 128;

Result<milliseconds> timeLeft(ProviderDeadline deadline)
{
    // Rounded up, so that 0.3 ms left becomes 1 ms; rounding down would report a timeout too
    // early.
    const auto left = std::chrono::ceil<milliseconds>(deadline - SteadyClock::now());
    if (left <= milliseconds(0) || korvo_host_stopping())
        return Error::ProviderProbeTimeout;
    return left;
}

// The program's name first, as programs expect it.
std::vector<std::string> withName(const ProgramRun& run)
{
    std::vector<std::string> arguments{std::string(lastPart(run.program))};
    std::ranges::copy(run.arguments, std::back_inserter(arguments));
    return arguments;
}

Result<json::Value> resultOf(const json::Value& answer)
{
    const json::Value* const result = answer.find("result");
    // An answer that carries an "error" counts as failed even if it has a "result" too.
    if (!result || answer.find("error"))
        return Error::InvalidModelCatalog;
    return *result;
}

// Nothing when the line isn't the answer.
Result<std::optional<json::Value>> replyIn(const json::Value& line, std::string_view id, ProviderChannel::Reply kind)
{
    if (kind == ProviderChannel::Reply::JsonRpc) {
        const json::Value* const answered = line.find("id");
        // Notifications have no "id", and answers to other requests have another one; both are
        // passed over.
        if (!answered || answered->string() != id)
            return std::nullopt;
        return std::optional(TRY(resultOf(line)));
    }
    const json::Value* const type = line.find("type");
    const json::Value* const response = line.find("response");
    // Here the id stands inside "response", not at the top level as with JSON-RPC.
    const json::Value* const answered = response ? response->find("request_id") : nullptr;
    if (!type || type->string() != "control_response" || !answered || answered->string() != id)
        return std::nullopt;
    return std::optional(*response);
}

} // namespace

ProviderDeadline after(std::chrono::nanoseconds time)
{
    return SteadyClock::now() + std::chrono::duration_cast<SteadyClock::duration>(time);
}

Result<ProgramOutput> runProviderCommand(const ProgramRun& run, ProviderDeadline deadline, std::size_t outputLimit)
{
    const milliseconds left = TRY(timeLeft(deadline));
    // The request carries only the descriptor's number, so the folder must stay open until the
    // capture has returned.
    const FileDescriptor folder(::open(run.folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!folder)
        return Error::ProviderProbeFailed;
    const CaptureRequest request{
        .program = run.program,
        .arguments = withName(run),
        .environment = TRY(agentEnvironment({.scope = run.account, .confined = run.privateHome}, ownEnvironment())),
        .folder = folder.get(),
        .outputLimit = outputLimit,
        .timeout = std::min<milliseconds>(left, commandTime)};

    ProgramOutput output{};
    const CaptureOutput listen = [&](Bytes piece) { output.text += asText(piece); };
    // Only a run on an account without a private home is captured with the account's folder given
    // along.
    const bool holdsCredentials = run.account && !run.privateHome;
    const Captured captured = holdsCredentials ? korvo_host_capture_scoped(request, run.account->folder, listen)
                                               : korvo_host_capture(request, listen);
    switch (captured) {
    case Captured::done:
        output.succeeded = true;
        return output;
    case Captured::exitedBadly:
        // A bad exit is still an answer: the text gathered so far is returned, with succeeded left
        // false.
        return output;
    case Captured::timedOut:
        return Error::ProviderProbeTimeout;
    case Captured::tooMuchOutput:
        return Error::ProviderProbeOutputLimit;
    case Captured::credentialsBusy:
        return Error::AccountCredentialBusy;
    case Captured::confined:
        return Error::PermissionDenied;
    case Captured::failed:
        break;
    }
    return Error::ProviderProbeFailed;
}

Outcome waitDescriptorReady(int descriptor, short events, ProviderDeadline deadline)
{
    for (;;) {
        // Waiting at most 20 seconds a round keeps the number within poll's int, however far the
        // deadline is. The stop descriptor wakes the wait early, and timeLeft then turns the stop
        // into an error in the next round.
        const milliseconds left = std::min(TRY(timeLeft(deadline)), milliseconds(20'000));
        pollfd awaited[] = {{descriptor, events, 0}, {korvo_host_stop_descriptor(), POLLIN, 0}};
        const int ready = ::poll(awaited, std::size(awaited), static_cast<int>(left.count()));
        if (ready < 0 && errno != EINTR)
            return Error::ProviderProbeFailed;
        // Errors and hang-ups count as ready too, although nobody asked for them; the caller's
        // next send or recv then finds out what happened.
        if (ready > 0 && awaited[0].revents != 0)
            return {};
    }
}

// The arena lives on the heap, so its address stays the same when the channel is moved.
ProviderChannel::ProviderChannel(Spawned program, ProviderDeadline deadline)
    : program_(std::move(program)), deadline_(deadline), message_(std::make_unique<Arena>())
{
}

ProviderChannel::~ProviderChannel()
{
    // A connection that was moved away took the program along.
    if (program_.connection)
        (void)korvo_host_terminate(program_.process, std::move(program_.connection)).has_value();
}

Result<ProviderChannel> ProviderChannel::start(const ProgramRun& run, ProviderDeadline deadline,
                                               std::string_view serverPassword)
{
    TRY(timeLeft(deadline));
    const ProgramStart start{.program = run.program,
                             .arguments = withName(run),
                             .folder = run.folder,
                             .scope = run.account,
                             .serverPassword = serverPassword,
                             .agentVariables = {}};
    // The account decides first; the password chooses the way of starting only for a run without
    // one.
    Result<Spawned> program = run.account              ? korvo_host_spawn_scoped(start)
                              : serverPassword.empty() ? korvo_host_spawn_stream(start)
                                                       : korvo_host_spawn_authenticated(start);
    if (!program)
        return program.error() == Error::SystemResources ? Error::ProviderProbeFailed : program.error();
    // The channel owns the program before the wait begins, so a failed start is cleaned up by the
    // destructor.
    ProviderChannel channel(std::move(*program), deadline);
    TRY(channel.awaitStart());
    return channel;
}

Outcome ProviderChannel::awaitStart()
{
    // A readable status may still be undecided, and then the wait starts over under the same
    // deadline.
    for (;;) {
        TRY(waitDescriptorReady(program_.status.get(), POLLIN, deadline_));
        const SpawnStatus status = korvo_host_spawn_status(program_.status.get());
        if (status == SpawnStatus::running)
            return {};
        if (status != SpawnStatus::undecided)
            return Error::ProviderProbeFailed;
    }
}

Outcome ProviderChannel::write(std::string_view text)
{
    while (!text.empty()) {
        TRY(waitDescriptorReady(program_.connection.get(), POLLOUT, deadline_));
        // Without MSG_NOSIGNAL, writing to a program that has ended would raise SIGPIPE in the
        // host. A send may take only part of the text; the rest goes out in the next round.
        const ssize_t written = ::send(program_.connection.get(), text.data(), text.size(), MSG_NOSIGNAL);
        if (written < 0 && errno != EAGAIN && errno != EINTR) {
            hasQuit_ = errno == EPIPE || errno == ECONNRESET;
            return Error::ProviderProbeFailed;
        }
        if (written > 0)
            text.remove_prefix(static_cast<std::size_t>(written));
    }
    return {};
}

Result<std::string_view> ProviderChannel::readLine()
{
    // Drops the line given out last, which is why its view ends here. Bytes that arrived behind it
    // stay and are searched before anything new is received.
    buffer_.erase(0, taken_);
    taken_ = 0;
    for (std::size_t searched = 0;;) {
        const std::size_t end = buffer_.find('\n', searched);
        if (end != std::string::npos) {
            taken_ = end + 1;
            return std::string_view(buffer_).substr(0, end);
        }
        // What has been searched holds no line end, so the next search begins at the new bytes.
        searched = buffer_.size();
        if (searched >= longestBufferedLine)
            return Error::ProviderProbeOutputLimit;
        TRY(waitDescriptorReady(program_.connection.get(), POLLIN, deadline_));
        // Room for up to 16,384 more bytes, but never past the limit: with 250,000 bytes waiting,
        // only 12,144 are asked for. The longest line that fits is thus 262,143 bytes and its end.
        buffer_.resize(std::min(searched + 16'384, longestBufferedLine));
        const ssize_t size = ::recv(program_.connection.get(), buffer_.data() + searched, buffer_.size() - searched, 0);
        // Kept before the resize, which might change errno.
        const int reason = errno;
        buffer_.resize(searched + static_cast<std::size_t>(std::max<ssize_t>(size, 0)));
        // A program that has ended will never finish its line.
        if (size == 0 || (size < 0 && reason != EAGAIN && reason != EINTR)) {
            hasQuit_ = size == 0 || reason == ECONNRESET;
            return Error::ProviderProbeFailed;
        }
    }
}

Result<json::Value> ProviderChannel::readMessage()
{
    // Frees the memory of the previous message, so values read from it must not be used any
    // longer.
    message_->reset();
    return parseProviderJsonLine(TRY(readLine()), *message_);
}

Result<json::Value> ProviderChannel::awaitReply(std::string_view id, Reply kind)
{
    // Each line counts, also those passed over; a reply in the 128th is still taken. A line that
    // readMessage refuses, such as an empty one, ends the wait with its error.
    for (int line = 0; line < mostLines; ++line)
        if (const auto reply = TRY(replyIn(TRY(readMessage()), id, kind)))
            return *reply;
    return Error::ModelCatalogLimit;
}

Result<json::Value> parseProviderJsonLine(std::string_view line, Arena& arena)
{
    constexpr std::size_t longest = 1'048'576;
    if (line.empty() || line.size() > longest || !isUtf8(line))
        return Error::InvalidRequest;
    return readJsonObject(line, arena);
}

} // namespace korvo::host
