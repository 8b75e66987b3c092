#include "host/provider/LineTranslator.h"

#include "host/provider/LineHead.h"
#include "host/provider/LineScanner.h"
#include "host/provider/Refusal.h"
#include "host/provider/acp/Translator.h"
#include "host/provider/claude/Translator.h"

namespace korvo::host {
namespace {

// Claude Code asks for more than permission; those requests translate well, but nobody serves them.
bool isUnservedRequest(const LineHead& head, std::span<const ProviderRecord> records)
{
    const auto isUnserved = [](const ProviderRecord& record) {
        return record.kind == ProviderRecordKind::Control && record.controlStatus == ControlStatus::Request;
    };
    return isClaudeControlRequest(head) && (head.type != "control_request" || std::ranges::any_of(records, isUnserved));
}

Outcome translate(const json::Value& line, const LineContext& context, claude::StreamState& state, Arena& arena,
                  RecordList& records)
{
    TRY(claude::translateLine(line, context.nativeSession, state, arena, records));
    if (isUnservedRequest(LineHead::of(line), records.records()))
        return Error::UnsupportedControlRequest;
    return context.screening ? claude::screenLine(line, context.nativeSession, records) : Outcome();
}

Outcome translate(const json::Value& line, const LineContext& context, AcpState&, Arena& arena, RecordList& records)
{
    return acp::translateMessage(line, context.nativeSession, arena, records);
}

AgentKind agentOf(const TranslationState& state)
{
    return std::holds_alternative<AcpState>(state) ? AgentKind::Acp : AgentKind::Claude;
}

} // namespace

Result<Translation> translateProviderLine(std::string_view line, const LineContext& context, TranslationState& state,
                                          Arena& arena)
try {
    const json::Value parsed = TRY(readJsonObject(line, arena));
    RecordList records(arena);
    TranslationState next = state;
    const Outcome outcome =
        std::visit([&](auto& alternative) { return translate(parsed, context, alternative, arena, records); }, next);
    if (outcome) {
        state = next;
        return Translation{records.records(), {}};
    }
    if (outcome.error() == Error::OutOfMemory)
        return outcome.error();
    const auto refusal = TRY(refuseProviderLine(agentOf(state), LineHead::of(parsed), outcome.error(),
                                                context.nativeSession, describeProviderLine(parsed), arena));
    return refusal ? Result<Translation>(*refusal) : outcome.error();
} catch (const std::bad_alloc&) {
    return Error::OutOfMemory;
}

Result<Translation> translateLongLine(LineScanner& line, const LineContext& context, TranslationState& state,
                                      Arena& arena)
{
    const Outcome finished = line.finish();
    const auto cuts = line.truncatedValues();
    if (!finished || !cuts.empty()) {
        const Error reason = finished ? Error::ProviderLineLimit : finished.error();
        const auto refusal = TRY(refuseProviderLine(agentOf(state), line.head(), reason, context.nativeSession,
                                                    describeProviderLine(line.head()), arena));
        if (refusal)
            return *refusal;
    }
    TRY(finished);
    const Translation translation = TRY(translateProviderLine(line.copy(), context, state, arena));
    for (ProviderRecord& record : translation.records) {
        record.providerRecordBytes = line.size();
        if (!cuts.empty())
            record.truncatedValues = cuts;
    }
    return translation;
}

} // namespace korvo::host
