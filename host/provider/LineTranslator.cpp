#include "host/provider/LineTranslator.h"

#include "host/provider/AgentProtocol.h"
#include "host/provider/LineHead.h"
#include "host/provider/LineScanner.h"
#include "host/provider/Refusal.h"

namespace korvo::host {
namespace {

const AgentProtocol& agentOf(const TranslationState& state)
{
    return protocolOf(static_cast<AgentKind>(state.index()));
}

} // namespace

Result<Translation> translateProviderLine(std::string_view line, const LineContext& context, TranslationState& state,
                                          Arena& arena)
try {
    const json::Value parsed = TRY(readJsonObject(line, arena));
    RecordList records(arena);
    TranslationState next = state;
    const Outcome outcome = agentOf(state).translate(parsed, context, next, arena, records);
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
