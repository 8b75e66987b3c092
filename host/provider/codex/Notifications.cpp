/*
 * Checks what Codex tells beside its turns and items, and makes records of it. Two tables pair a
 * method with a check of its fields; a caller first looks a line's method up with findNotification
 * or findProgress and hands the entry found to the matching read function. That runs the entry's
 * check over the params, gives up on a failed one, and builds a record holding the whole params.
 * readNotification adds its record to the line's list itself, while readProgress returns it to the
 * caller. Words the host doesn't know don't stop a line: they go through tellUnknown, which keeps
 * tags in the line's State to tell each once.
 */
#include "host/provider/codex/Notifications.h"

#include "host/provider/LineHead.h"

namespace korvo::host::codex {
namespace {

// Used both as a table key and in the comparisons further down, so that the special handling can't
// drift from the entry it belongs to.
constexpr std::string_view fileChanges = "item/fileChange/patchUpdated";
constexpr std::string_view tokenUsage = "thread/tokenUsage/updated";

// The read functions call an entry's check without testing it for null, so an entry with nothing
// to check still needs a function.
void checkNothing(Fields&) {}
void checkTurn(Fields& params) { params.id("turnId"); }
void checkMessage(Fields& params) { params.text("message"); }
void checkRecovery(Fields& params) { params.id("turnId").text("provider").text("message"); }
void checkPlan(Fields& object)
{
    object.word("planType",
                {"go", "pro", "edu", "sci", "free", "plus", "team", "ent26", "promax", "prolite", "edu_pro", "unknown",
                 "business", "edu_plus", "sci_plus", "enterprise", "enterprise_cbp_automation",
                 "enterprise_cbp_usage_based", "self_serve_business_prolite", "self_serve_business_usage_based"},
                maybe);
}

// checkStatus runs this on the status object and on the params around it. The flags are optional
// here because a line may carry them in just one of the two places.
void checkActiveFlags(Fields& object)
{
    object.words("activeFlags", {"waitingOnApproval", "waitingOnUserInput"}, maybe);
}

void checkStatus(Fields& params)
{
    params.object("status", [](Fields& status) {
        status.word("type", {"idle", "active", "notLoaded", "systemError"});
        checkActiveFlags(status);
    });
    checkActiveFlags(params); // where some releases have them
}

// Serves both hook methods. The turn is optional at this point because only a hook of turn scope
// must name one; checkHookState decides that once the scope is known to be readable.
void checkHook(Fields& params)
{
    params.id("turnId", maybe).object("run", [](Fields& run) {
        run.id("id").word("eventName", {"stop", "interrupt", "preToolUse", "preCompact", "sessionEnd", "postToolUse",
                                        "postCompact", "sessionStart", "subagentStop", "subagentStart",
                                        "preModelRequest", "postModelRequest", "userPromptSubmit",
                                        "permissionRequest"});
        run.word("executionMode", {"sync", "async"}).word("handlerType", {"agent", "prompt", "command", "mcpTool"});
        run.word("scope", {"turn", "thread"}).word("status", {"failed", "running", "blocked", "stopped", "completed"});
        run.text("sourcePath").integer("displayOrder").integer("startedAt").count("durationMs", maybe);
        run.integer("completedAt", maybe).text("statusMessage", maybe);
        run.word("source",
                 {"mdm", "user", "system", "plugin", "project", "unknown", "sessionFlags", "cloudRequirements",
                  "cloudManagedConfig", "legacyManagedConfigMdm", "legacyManagedConfigFile"},
                 maybe);
        run.objects("entries", [](Fields& entry) {
            entry.word("kind", {"stop", "error", "warning", "context", "feedback"}).text("text");
        });
    });
}

// Both windows have the same shape and either may be missing, so one lambda checks the two.
void checkLimits(Fields& params)
{
    params.object("rateLimits", [](Fields& limits) {
        const auto checkWindow = [](Fields& window) {
            window.count("usedPercent").count("windowDurationMins", maybe).integer("resetsAt", maybe);
        };
        limits.text("limitId", maybe).text("limitName", maybe).text("normalModelSlug", maybe);
        checkPlan(limits);
        limits.word("rateLimitReachedType",
                    {"rate_limit_reached", "workspace_owner_credits_depleted", "workspace_member_credits_depleted",
                     "workspace_owner_usage_limit_reached", "workspace_member_usage_limit_reached"},
                    maybe);
        limits.flag("spendControlReached", maybe).object("primary", checkWindow, maybe);
        limits.object("secondary", checkWindow, maybe);
        limits.object(
            "credits",
            [](Fields& credits) { credits.flag("hasCredits").flag("unlimited").text("balance", maybe); }, maybe);
        limits.object(
            "individualLimit",
            [](Fields& limit) { limit.text("limit").text("used").text("remainingPercent").integer("resetsAt"); },
            maybe);
    });
}

void checkConfiguration(Fields& params)
{
    params.text("summary").text("details", maybe).text("path", maybe).object(
        "range",
        [](Fields& range) {
            const auto checkPlace = [](Fields& place) { place.count("line").count("column"); };
            range.object("start", checkPlace).object("end", checkPlace);
        },
        maybe);
}

// A method must stand here once, as the search takes the first match; the order is otherwise free.
// The third value is namesThread, which readNotification hands to readNativeSession, and an entry
// that leaves it out gets true. The token usage entry checks just the turn: its counts are judged
// by readTokenUsage, which marks the record instead of failing the line.
constexpr Notification notifications[]{
    {"thread/name/updated", [](Fields& params) { params.text("threadName", maybe); }},
    {"thread/compacted", checkTurn},
    {"model/rerouted",
     [](Fields& params) {
         params.id("turnId").text("fromModel").text("toModel").word("reason", {"highRiskCyberActivity"});
     }},
    {"model/verification",
     [](Fields& params) { params.id("turnId").words("verifications", {"trustedAccessForCyber"}); }},
    {"modelProvider/authRecoveryStarted", checkRecovery},
    {"modelProvider/authRecoveryCompleted", checkRecovery},
    {"model/safetyBuffering/updated",
     [](Fields& params) {
         params.id("turnId").text("model").text("fasterModel", maybe).flag("showBufferingUi");
         params.texts("reasons").texts("useCases");
     }},
    {"skills/changed", checkNothing, false},
    {"guardianWarning", checkMessage},
    {"deprecationNotice", [](Fields& params) { params.text("summary").text("details", maybe); }, false},
    {tokenUsage, checkTurn},
    {"thread/status/changed", checkStatus},
    {"hook/started", checkHook},
    {"hook/completed", checkHook},
    {"mcpServer/startupStatus/updated",
     [](Fields& params) {
         params.text("name").word("status", {"ready", "failed", "starting", "cancelled"}).text("error", maybe);
         params.word("failureReason", {"reauthenticationRequired"}, maybe);
     },
     false},
    {"account/updated",
     [](Fields& params) {
         params.word("authMode",
                     {"apikey", "chatgpt", "headers", "agentIdentity", "bedrockApiKey", "chatgptAuthTokens",
                      "bedrockAccessKeys", "personalAccessToken"},
                     maybe);
         checkPlan(params);
     },
     false},
    {"account/rateLimits/updated", checkLimits, false},
    {"remoteControl/status/changed",
     [](Fields& params) {
         params.text("installationId").text("serverName").text("environmentId", maybe);
         params.word("status", {"errored", "disabled", "connected", "connecting"});
     },
     false},
    {"warning", checkMessage, false},
    {"configWarning", checkConfiguration, false},
};

// Takes a Fields reference, which is also what count() gives back, so the reasoning entries can
// check their index and pass the same object on in one expression.
void checkDelta(Fields& params) { params.id("itemId").text("delta"); }

// Kept apart from the table above because these need a turn that the caller adds. readProgress
// doesn't look at namesThread, so no entry sets it.
constexpr Notification progress[]{
    {fileChanges,
     [](Fields& params) {
         params.id("itemId").objects("changes", [](Fields& change) {
             change.text("path").text("diff").object("kind", [](Fields& kind) {
                 kind.strictWord("type", {"add", "delete", "update"}).text("move_path", maybe);
             });
         });
     }},
    {"item/plan/delta", checkDelta},
    {"turn/diff/updated", [](Fields& params) { params.text("diff"); }},
    {"turn/plan/updated",
     [](Fields& params) {
         params.text("explanation", maybe).objects("plan", [](Fields& step) {
             step.text("step").word("status", {"pending", "completed", "inProgress"});
         });
     }},
    {"item/reasoning/summaryTextDelta", [](Fields& params) { checkDelta(params.count("summaryIndex")); }},
    {"item/reasoning/summaryPartAdded", [](Fields& params) { params.id("itemId").count("summaryIndex"); }},
    {"item/reasoning/textDelta", [](Fields& params) { checkDelta(params.count("contentIndex")); }},
    {"item/commandExecution/outputDelta", checkDelta},
    {"item/commandExecution/terminalInteraction",
     [](Fields& params) { params.id("itemId").id("processId").text("stdin"); }},
    {"item/fileChange/outputDelta", checkDelta},
    {"item/mcpToolCall/progress", [](Fields& params) { params.id("itemId").text("message"); }},
};

const Notification* find(std::span<const Notification> known, std::string_view method)
{
    // The iterator outlives the span parameter, since a span doesn't own its elements. The pointer
    // returned is into a constexpr table and stays valid for the whole run.
    const auto found = std::ranges::find(known, method, &Notification::method);
    return found == known.end() ? nullptr : &*found;
}

// Runs only after the check's outcome was found good, so what is left in `check` is something to
// tell of and not an error.
Outcome tellUnknownWord(const Line& line, const FieldCheck& check)
{
    if (check.unknownField.empty())
        return {};
    // For the method "account/updated", the field "planType" and the word "max" this gives
    // "account/updated planType=max". A word that isShownWord turns down is left out, and then all
    // such words of that field give the same text and are told once together.
    std::string what = fmt::format("{} {}", line.method, check.unknownField);
    if (isShownWord(check.unknownWord))
        what.append("=").append(check.unknownWord);
    return tellUnknown(line, what);
}

// A hook that belongs to a turn names it, and runs when it has started.
Outcome checkHookState(const Line& line)
{
    const json::Value* const run = line.params.find("run");
    // Each notification comes through here, not just hooks, so the others leave by the prefix
    // test.
    if (!run || !line.method.starts_with("hook/"))
        return {};
    // A hook of thread scope may come without a turn.
    if (textIn(*run, "scope") == "turn" && !optionalMember(line.params, "turnId"))
        return Error::MissingProviderField;
    const std::string_view status = textIn(*run, "status");
    const bool hasEnded = status != "running";
    const bool isKnown = status == "running" || status == "failed" || status == "blocked" || status == "stopped" ||
                         status == "completed";
    // "running" in "hook/completed" gives hasEnded false against true, so the line is refused, as
    // is "failed" in "hook/started". A status outside the five known ones passes, because nobody
    // can say whether it means an end.
    return isKnown && hasEnded != (line.method == "hook/completed") ? Error::InvalidProviderMessage : Outcome();
}

// What the whole thread has used so far. A count that can't be right is told as one, and isn't taken.
void readTokenUsage(const json::Value& params, ProviderRecord& record)
{
    const json::Value* const usage = params.find("tokenUsage");
    const json::Value* const total = usage ? usage->find("total") : nullptr;
    // A missing, unreadable or non-integer count becomes -1, so the test for negative numbers
    // below catches these cases too.
    const auto count = [&](std::string_view name) -> std::int64_t {
        const json::Value* const member = total ? optionalMember(*total, name) : nullptr;
        return member ? member->integer().value_or(-1) : -1;
    };
    const std::int64_t input = count("inputTokens"), output = count("outputTokens"), all = count("totalTokens");
    const std::int64_t cached = count("cachedInputTokens"), reasoning = count("reasoningOutputTokens");
    // This count alone may be absent and is then 0. When it is present but unreadable it still
    // becomes -1 and spoils the whole set.
    const bool hasWritten = total && optionalMember(*total, "cacheWriteInputTokens");
    const std::int64_t written = hasWritten ? count("cacheWriteInputTokens") : 0;
    // Input 1200 with 1000 cached, output 300 with 100 reasoning and total 1500 pass, as 1500 -
    // 1200 is 300. The cached, written and reasoning counts are parts of input or output and
    // aren't added again. Subtracting, after `all >= input` is known, can't overflow, whereas
    // adding two huge counts could.
    const bool isSound = input >= 0 && output >= 0 && cached >= 0 && written >= 0 && reasoning >= 0 && all >= input &&
                         all - input == output && cached <= input && written <= input && reasoning <= output &&
                         isPrintable(textIn(params, "threadId"), 256);
    if (!isSound) {
        // The error goes into the record instead of being returned, so the notification itself is
        // still kept.
        record.tokenUsageError = TokenUsageError::ContractChanged;
        return;
    }
    // Negative numbers were turned away above, so the cast keeps each value as it is.
    const auto plain = [](std::int64_t number) { return static_cast<std::uint64_t>(number); };
    record.tokenUsage = TokenUsage{.nativeSession = textIn(params, "threadId"),
                                   .nativeId = "thread-total",
                                   .model = {},
                                   .basis = CostBasis::SessionSnapshot,
                                   .counts = {.input = plain(input),
                                              .output = plain(output),
                                              .cacheRead = plain(cached),
                                              .cacheWrite = plain(written),
                                              .reasoning = plain(reasoning),
                                              .total = plain(all)},
                                   .day = {}};
}

} // namespace

Outcome tellUnknown(const Line& line, std::string_view what)
{
    // The state holds tags and not texts, so telling something once doesn't need its text to be
    // kept.
    const std::uint64_t tag = tagOf(what);
    if (std::ranges::find(line.state.unknown, tag) != line.state.unknown.end())
        return {};
    remember(line.state.unknown, State::mostUnknown, tag);
    ProviderRecord record = line.record(ProviderRecordKind::Status, ProviderRecordScope::Session);
    record.name = "provider_unknown_tolerated";
    // `what` may view a local string, as it does when tellUnknownWord calls, so the record needs a
    // copy that lives in the arena.
    record.text = TRY(line.arena.copy(what));
    return line.records.add(record);
}

// Looks in the first table only; a method of `progress` gives nullptr here.
const Notification* findNotification(std::string_view method)
{
    return find(notifications, method);
}

Outcome readNotification(const Line& line, const Notification& notification, const Speaker* speaker)
{
    // The thread that the line has to agree with: the sub-agent's when there is a speaker,
    // otherwise the session's own.
    const std::string_view thread = speaker ? speaker->thread : line.context.nativeSession;
    const std::string_view told = TRY(readNativeSession(line.params, "threadId", thread, notification.namesThread));
    FieldCheck check;
    Fields params(line.params, check);
    notification.check(params);
    // Fields reports through `check` and not by a return value, so the outcome has to be looked at
    // before anything relies on the params.
    TRY(check.outcome);
    TRY(checkHookState(line));

    ProviderRecord record = line.record(ProviderRecordKind::Status, ProviderRecordScope::Session);
    // The context may not have a session yet; the record then takes the id that the line itself
    // gave.
    if (record.sessionId.empty())
        record.sessionId = told;
    // Views the table's literal, so it needs no copy in the arena.
    record.name = notification.method;
    record.data = wholeLine(line.params);
    if (speaker)
        record.parentToolId = speaker->tool;
    // Other notifications of a sub-agent get just the tool that started it. A status change also
    // needs the thread and turn, since it speaks of that thread's own state.
    if (speaker && line.method == "thread/status/changed")
        speaker->sign(record);
    if (line.method == tokenUsage)
        readTokenUsage(line.params, record);
    // The record goes in first, so a word that is new to the host is told after the line it came
    // with.
    TRY(line.records.add(record));
    return tellUnknownWord(line, check);
}

const Notification* findProgress(std::string_view method)
{
    return find(progress, method);
}

Result<ProviderRecord> readProgress(const Line& line, const Notification& notification)
{
    FieldCheck check;
    Fields params(line.params, check);
    notification.check(params);
    TRY(check.outcome);
    // Told before the record this time, because the caller adds the record only after this
    // returns.
    TRY(tellUnknownWord(line, check));
    const bool isEdit = notification.method == fileChanges;
    ProviderRecord record = line.record(isEdit ? ProviderRecordKind::FileEdit : ProviderRecordKind::Status);
    record.name = isEdit ? "fileChange" : notification.method;
    // Only read after the check, which asks for an itemId in this method.
    if (isEdit)
        record.toolId = params.textOf("itemId");
    record.data = wholeLine(line.params);
    return record;
}

} // namespace korvo::host::codex
