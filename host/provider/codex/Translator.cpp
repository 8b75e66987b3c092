/*
 * Turns one parsed line into records for the host, or into an error. A line without "method" is an
 * answer, and the string id of the host's request tells what it answers. Other lines are first
 * offered to the sub-agents' threads; the rest are requests if they have an id, else
 * notifications, which are looked up in three tables in turn. The handlers share the session's own
 * turn in `state`: answers and lifecycle lines move it on, and items, deltas and progress are
 * placed by it.
 */
#include "host/provider/codex/Translator.h"

#include "host/provider/LineHead.h"
#include "host/provider/Notices.h"
#include "host/provider/RequestIds.h"
#include "host/provider/RequestWords.h"
#include "host/provider/codex/Items.h"
#include "host/provider/codex/Notifications.h"
#include "host/provider/codex/ServerRequests.h"
#include "host/provider/codex/Threads.h"
#include "host/provider/codex/Turns.h"

namespace korvo::host::codex {
namespace {

// ---- Answers to the host --------------------------------------------------------------------------------------------

struct Answered {
    RequestToAgent request;
    std::string_view name;
};

// A successful answer to a kind that isn't listed here fails with `UnexpectedProviderResponse`. A
// refusal is handled before this lookup, so it needs no entry.
constexpr Answered answers[]{
    {RequestToAgent::Initialize, "initialized"},
    {RequestToAgent::AccountRead, "account/read"},
    {RequestToAgent::AccountLimits, "account/rateLimits/read"},
    {RequestToAgent::SkillsRoots, "skills/extraRoots/set"},
    {RequestToAgent::SessionNew, "created"},
    {RequestToAgent::SessionLoad, "resumed"},
    {RequestToAgent::Prompt, "turn/start"},
    {RequestToAgent::Steer, "turn/steer"},
    {RequestToAgent::Interrupt, "turn/interrupt"},
};

// Expects `record.requestId` to be set already, as readAnswer does.
Outcome readRefusal(const Line& line, ProviderRecord record, RequestToAgent request)
{
    const json::Value error = TRY(requiredObject(line.message, "error"));
    const auto code = TRY(requiredMember(error, "code")).integer();
    // An answer is either a result or an error; one with both is refused, as is a code that isn't
    // an integer.
    if (!code || line.message.find("result"))
        return Error::InvalidProviderMessage;
    record.name = "error";
    record.text = TRY(requiredStringMember(error, "message"));
    record.data = wholeLine(error);
    record.controlStatus = ControlStatus::Failed;
    OwnTurn& own = line.state.own;
    // A refused prompt is told as a failed turn, since no turn/completed needs to follow it.
    // Refusals of other requests stay control records.
    if (request == RequestToAgent::Prompt) {
        record.kind = ProviderRecordKind::Turn;
        record.phase = TurnPhase::Failed;
        // These two codes alone close the turn. With another, say -32603, the record still says
        // Failed, but a Pending stage stays Pending and a turn/started can follow.
        const bool isMalformed = *code == -32600 || *code == -32602;
        // The suffix of the request id is the command that the prompt was sent for. A late refusal
        // of an earlier prompt doesn't match and leaves the present turn alone. If the turn is
        // already Active, the refusal contradicts its start.
        if (requestIdSuffix(*record.requestId) == own.command.view() && isMalformed) {
            if (own.stage == TurnStage::Active)
                return Error::ProviderTurnMismatch;
            own.stage = TurnStage::Ended;
        }
    }
    return line.records.add(record);
}

Outcome readAnswer(const Line& line)
{
    const json::Value id = TRY(requiredMember(line.message, "id"));
    // The host's requests are matched by string ids, so a number can't belong to one of them.
    if (id.isNumber())
        return Error::UnexpectedProviderResponse;
    ProviderRecord record = line.record(ProviderRecordKind::Control);
    record.requestId = TRY(checkIdentifier(id.string().value_or("")));
    const RequestToAgent request = classifyRequestId(*record.requestId);
    if (optionalMember(line.message, "error"))
        return readRefusal(line, record, request);
    const json::Value result = TRY(requiredObject(line.message, "result"));
    const auto* const answered = std::ranges::find(answers, request, &Answered::request);
    if (answered == std::end(answers))
        return Error::UnexpectedProviderResponse;
    record.name = answered->name;
    record.controlStatus = ControlStatus::Success;
    record.data = wholeLine(result);
    // Checks merely that the member is there; its value goes on within `data`.
    if (request == RequestToAgent::Initialize)
        TRY(requiredStringMember(result, "userAgent"));
    if (request == RequestToAgent::SessionNew || request == RequestToAgent::SessionLoad) {
        record.kind = ProviderRecordKind::Session;
        record.sessionId =
            TRY(readNativeSession(TRY(requiredObject(result, "thread")), "id", line.context.nativeSession, true));
    }
    // May come before or after turn/started, as bindOwnTurn takes both orders. A mismatch returns
    // here, before the record is added.
    if (request == RequestToAgent::Prompt)
        TRY(bindOwnTurn(line.state.own, *requestIdSuffix(*record.requestId),
                        TRY(requiredIdentifier(TRY(requiredObject(result, "turn")), "id"))));
    return line.records.add(record);
}

// ---- Of the session's own thread ------------------------------------------------------------------------------------

Outcome readOwnItem(const Line& line)
{
    ProviderRecord base = line.record(ProviderRecordKind::Status);
    base.sessionId = TRY(readNativeSession(line.params, "threadId", line.context.nativeSession, true));
    // Has to precede readItem, which gets the turn and scope through `base`.
    TRY(placeInTurn(line, base));
    TRY(readItem(line, base));
    // An item of a turn that is over doesn't make the session follow new sub-agents. The null
    // caller stands for the session's own thread.
    return base.scope == ProviderRecordScope::Historical ? Outcome() : followSubAgents(line, nullptr);
}

Outcome readOwnDelta(const Line& line)
{
    ProviderRecord record = line.record(ProviderRecordKind::Message);
    record.sessionId = TRY(readNativeSession(line.params, "threadId", line.context.nativeSession, true));
    // One item id serves as all three, so that the pieces of a message can be joined.
    record.eventId = record.messageId = record.contentId = TRY(requiredIdentifier(line.params, "itemId"));
    record.text = TRY(requiredStringMember(line.params, "delta"));
    TRY(placeInTurn(line, record));
    record.role = MessageRole::Assistant;
    record.mode = RecordMode::Delta;
    // Dropped only after every check above, so a malformed delta fails even when it's empty or of
    // an old turn.
    return record.scope == ProviderRecordScope::Historical || record.text->empty() ? Outcome()
                                                                                  : line.records.add(record);
}

Outcome readOwnProgress(const Line& line, const Notification& known)
{
    const std::string_view thread = TRY(readNativeSession(line.params, "threadId", line.context.nativeSession, true));
    ProviderRecord record = TRY(readProgress(line, known));
    record.sessionId = thread;
    TRY(placeInTurn(line, record));
    return record.scope == ProviderRecordScope::Historical ? Outcome() : line.records.add(record);
}

Outcome readError(const Line& line)
{
    const json::Value error = TRY(requiredObject(line.params, "error"));
    const json::Value* const willRetry = optionalMember(line.params, "willRetry");
    // A missing willRetry counts as no retry and gives `NoticeRecovery::Unknown`; one that isn't a
    // boolean is refused.
    if (willRetry && !willRetry->boolean())
        return Error::InvalidProviderField;
    const bool goesOn = willRetry && *willRetry->boolean();
    ProviderRecord record = line.record(ProviderRecordKind::Status);
    record.sessionId = TRY(readNativeSession(line.params, "threadId", line.context.nativeSession, false));
    // An error needn't belong to a turn. One of a turn that is over is still told, unlike a delta
    // or progress.
    if (optionalMember(line.params, "turnId"))
        TRY(placeInTurn(line, record));
    record.name = "error";
    record.notice = readErrorNotice(error, goesOn ? NoticeRecovery::Automatic : NoticeRecovery::Unknown);
    record.text = TRY(optionalString(error, "message")).value_or(providerNoticeText(record.notice->reason));
    // Without a retry no phase is set: this line doesn't end the turn, which turn/completed does.
    if (goesOn)
        record.phase = TurnPhase::Waiting;
    record.data = wholeLine(line.params);
    return line.records.add(record);
}

Outcome readThread(const Line& line)
{
    const json::Value thread = TRY(requiredObject(line.params, "thread"));
    ProviderRecord record = line.record(ProviderRecordKind::Session);
    record.sessionId = TRY(readNativeSession(thread, "id", line.context.nativeSession, true));
    record.data = wholeLine(thread);
    return line.records.add(record);
}

Outcome readResolved(const Line& line)
{
    ProviderRecord record = line.record(ProviderRecordKind::ApprovalCancelled);
    record.sessionId = TRY(readNativeSession(line.params, "threadId", line.context.nativeSession, true));
    record.requestId = TRY(providerRequestKey(TRY(requiredMember(line.params, "requestId")), line.arena));
    record.controlStatus = ControlStatus::Cancelled;
    return line.records.add(record);
}

struct Lifecycle {
    std::string_view method;
    Outcome (*read)(const Line&);
};

// Searched last, so a method that findNotification or findProgress knows doesn't get here. Started
// and completed share a reader; for turns, readTurnEnd compares the status with the method.
constexpr Lifecycle lifecycles[]{
    {"thread/started", readThread},          {"turn/started", readOwnTurn},
    {"turn/completed", readOwnTurn},         {"item/started", readOwnItem},
    {"item/completed", readOwnItem},         {"item/agentMessage/delta", readOwnDelta},
    {"serverRequest/resolved", readResolved}, {"error", readError},
};

// A notification asks for nothing, whatever it's called. But one that sounds as if something had been decided is never
// passed over, unless it's known to say only how things stand.
Outcome passOver(const Line& line)
{
    constexpr std::string_view harmless[]{"account/login/completed", "mcpServer/oauthLogin/completed"};
    const bool isKnown = std::ranges::find(harmless, line.method) != std::end(harmless);
    // The method's name is handed on to be told, so even the harmless ones must pass isShownWord.
    if (!isShownWord(line.method) || (!isKnown && isApprovalLikeMethod(line.method)))
        return Error::UnsupportedProviderVariant;
    return tellUnknown(line, line.method);
}

Outcome readNotification(const Line& line)
{
    if (const Notification* const known = findNotification(line.method))
        return readNotification(line, *known, nullptr);
    if (const Notification* const known = findProgress(line.method))
        return readOwnProgress(line, *known);
    const auto* const known = std::ranges::find(lifecycles, line.method, &Lifecycle::method);
    return known == std::end(lifecycles) ? passOver(line) : known->read(line);
}

} // namespace

Outcome translateLine(const json::Value& message, const LineContext& context, State& state, Arena& arena,
                      RecordList& records)
{
    Line line{.message = message,
              .method = {},
              .params = {},
              .context = context,
              .state = state,
              .arena = arena,
              .records = records};
    // Decided by the presence of "method", not of "id", because requests of the server have an id
    // too.
    if (!message.find("method"))
        return readAnswer(line);
    line.method = TRY(requiredStringMember(message, "method"));
    if (const json::Value* const params = message.find("params"))
        line.params = *params;
    // With a method as well, the line would be request and answer at once. It's refused before any
    // state has changed.
    if (message.find("result") || message.find("error"))
        return Error::AmbiguousProviderMessage;
    // Must come before the handlers below, which take the line to be of the session's own thread.
    // True means that the line has been dealt with.
    if (TRY(readOtherThread(line)))
        return {};
    // An id means that the server waits for an answer; without one the line is a notification.
    if (optionalMember(message, "id"))
        return records.add(TRY(readServerRequest(line, nullptr)));
    return readNotification(line);
}

} // namespace korvo::host::codex
