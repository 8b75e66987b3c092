/*
 * Turns one line of an agent's output into records, or into a refusal when the line is a request
 * that can't be served. An ordinary line is parsed whole and handed to the translator of the agent
 * that wrote it. A line that is too long or nested too deep goes through the scanner first, and
 * its shortened copy then takes the ordinary way, after which the records are marked with what was
 * cut. The state changes only when a translation has succeeded.
 */
#include "host/provider/LineTranslator.h"

#include "host/provider/AgentProtocol.h"
#include "host/provider/HalfCharacters.h"
#include "host/provider/LineHead.h"
#include "host/provider/LineScanner.h"
#include "host/provider/Refusal.h"

namespace korvo::host {
namespace {

// The cast holds only while the variant's alternatives and `AgentKind` have the same order;
// changing one alone would pick another agent's translator.
const AgentProtocol& agentOf(const TranslationState& state)
{
    return protocolOf(static_cast<AgentKind>(state.index()));
}

Result<json::Value> parse(std::string_view line, Arena& arena)
{
    const auto parsed = readJsonObject(line, arena);
    if (parsed || parsed.error() != Error::SyntaxError)
        return parsed;
    // Half a surrogate pair may be behind the syntax error, so the line gets a second try with the
    // halves replaced. If nothing was replaced, the first error stands and no second parse is
    // made.
    const std::string_view repaired = TRY(replaceHalfCharacters(line, arena));
    return repaired.data() == line.data() ? parsed : readJsonObject(repaired, arena);
}

// What the scanner has left of the line, if it could read it.
struct Rest {
    Outcome outcome;
    std::string_view copy;
    std::span<const TruncatedValue> cuts;
};

Result<Translation> translateRest(const Rest& rest, const LineScanner& line, const LineContext& context,
                                  TranslationState& state, Arena& arena)
{
    // The refusal comes before the outcome is returned, since even a line that failed may be a
    // request that waits for an answer. A line that was cut but is no such request goes on to be
    // translated.
    if (!rest.outcome || !rest.cuts.empty()) {
        const Error reason = rest.outcome ? Error::ProviderLineLimit : rest.outcome.error();
        const auto refusal = TRY(refuseProviderLine(agentOf(state), line.head(), reason, context.nativeSession,
                                                    describeProviderLine(line.head()), arena));
        if (refusal)
            return *refusal;
    }
    TRY(rest.outcome);
    // This relies on the copy being shallow enough for the reader; otherwise the line would come
    // back here through `translateDeepLine`.
    const Translation translation = TRY(translateProviderLine(rest.copy, context, state, arena));
    for (ProviderRecord& record : translation.records) {
        record.providerRecordBytes = line.size();
        if (!rest.cuts.empty())
            record.truncatedValues = rest.cuts;
    }
    return translation;
}

// Nobody could read a record that is nested so deep, so the line is cut like one that is too long.
Result<Translation> translateDeepLine(std::string_view line, const LineContext& context, TranslationState& state,
                                      Arena& arena)
{
    LineScanner scanner;
    TRY(scanner.add(line));
    const Outcome outcome = scanner.finish();
    const auto cuts = scanner.truncatedValues();
    // The scanner ends with this function but the records don't, so the cuts, their field names
    // and the copy all move to the arena.
    auto* const kept = arena.tryArray<TruncatedValue>(cuts.size());
    if (!kept)
        return Error::OutOfMemory;
    std::uninitialized_copy(cuts.begin(), cuts.end(), kept);
    for (TruncatedValue& cut : std::span(kept, cuts.size()))
        if (cut.field)
            cut.field = TRY(arena.copy(*cut.field));
    return translateRest({outcome, TRY(arena.copy(scanner.copy())), {kept, cuts.size()}}, scanner, context, state,
                         arena);
}

} // namespace

Result<Translation> translateProviderLine(std::string_view line, const LineContext& context, TranslationState& state,
                                          Arena& arena)
try {
    const auto read = parse(line, arena);
    if (!read && read.error() == Error::NestingLimit)
        return translateDeepLine(line, context, state, arena);
    const json::Value parsed = TRY(read);
    RecordList records(arena);
    // The translator works on a copy, so one that fails halfway leaves no trace in `state`.
    TranslationState next = state;
    const Outcome outcome = agentOf(state).translate(parsed, context, next, arena, records);
    if (outcome) {
        state = next;
        return Translation{records.records(), records.reply};
    }
    // Running out of memory says nothing about the request, so it isn't answered with a refusal.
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
    // A failed outcome is passed on, not returned, so that `translateRest` can still refuse the
    // request.
    const Outcome outcome = line.finish();
    return translateRest({outcome, line.copy(), line.truncatedValues()}, line, context, state, arena);
}

} // namespace korvo::host
