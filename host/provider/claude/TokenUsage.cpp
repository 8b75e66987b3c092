/*
 * Reads token counts and costs from JSON into usage records. One path takes the usage of a single
 * message, the other the running totals of a result line, and both run their counts through the
 * same checks and the same sum. They differ in how they fail: a bad count in a message comes back
 * as an error, while one in a result line marks the turn and lets it go on.
 */
#include "host/provider/claude/TokenUsage.h"

#include "host/provider/Cost.h"
#include "host/provider/Members.h"

namespace korvo::host::claude {
namespace {

constexpr std::size_t mostModels = 64;

// Refuses what isn't an integer or is below zero. The casts to unsigned in sum and readModelUsage
// rely on it.
Result<std::int64_t> checkCount(const json::Value& value)
{
    const auto count = value.integer();
    if (!count || *count < 0)
        return Error::InvalidTokenUsage;
    return *count;
}

Result<std::int64_t> requiredTokens(const json::Value& usage, std::string_view name)
{
    return checkCount(TRY(requiredMember(usage, name)));
}

// A count that is absent is 0, but one that is there and malformed is still an error.
Result<std::int64_t> optionalTokens(const json::Value& usage, std::string_view name)
{
    const json::Value* const count = optionalMember(usage, name);
    return count ? checkCount(*count) : Result<std::int64_t>(0);
}

// What providers count as input leaves out what came from their cache; here it's all that went in.
Result<TokenCounts> sum(std::int64_t input, std::int64_t cacheRead, std::int64_t cacheWrite, std::int64_t output)
{
    // With input 10, cache read 200, cache write 30 and output 5, `all` becomes 240 and `total`
    // 245. The builtins return true on overflow, which refuses the usage instead of letting a sum
    // wrap.
    std::int64_t all = 0;
    std::int64_t total = 0;
    if (__builtin_add_overflow(input, cacheRead, &all) || __builtin_add_overflow(all, cacheWrite, &all) ||
        __builtin_add_overflow(all, output, &total))
        return Error::InvalidTokenUsage;
    const auto count = [](std::int64_t number) { return static_cast<std::uint64_t>(number); };
    return TokenCounts{count(all), count(output), count(cacheRead), count(cacheWrite), std::nullopt, count(total)};
}

Result<TokenUsage> readModelUsage(const json::Member& model, std::string_view session)
{
    const json::Value& usage = model.value;
    const std::int64_t output = TRY(requiredTokens(usage, "outputTokens"));
    const std::int64_t cacheRead = TRY(requiredTokens(usage, "cacheReadInputTokens"));
    const std::int64_t cacheWrite = TRY(requiredTokens(usage, "cacheCreationInputTokens"));
    TokenCounts counts = TRY(sum(TRY(requiredTokens(usage, "inputTokens")), cacheRead, cacheWrite, output));
    // Thinking tokens are taken as part of the output, so they aren't added to the total, and 60
    // of them in an output of 50 are refused. When the member is absent, `reasoning` stays empty
    // rather than 0.
    if (const json::Value* const thinking = optionalMember(usage, "thinkingTokens")) {
        const std::int64_t reasoning = TRY(checkCount(*thinking));
        if (reasoning > output)
            return Error::InvalidTokenUsage;
        counts.reasoning = static_cast<std::uint64_t>(reasoning);
    }
    if (!isPrintable(model.name, 256))
        return Error::InvalidTokenUsage;
    return TokenUsage{session, "model-total", model.name, CostBasis::SessionSnapshot, counts, {}};
}

Result<std::span<const TokenUsage>> readModels(const json::Value& models, std::string_view session, Arena& arena)
{
    if (!models.isObject() || models.members().size() > mostModels || !isPrintable(session, 256))
        return Error::InvalidTokenUsage;
    TokenUsage* const usages = arena.tryArray<TokenUsage>(models.members().size());
    if (!usages)
        return Error::OutOfMemory;
    std::size_t count = 0;
    // The first model that fails ends the read, so a partly filled array isn't handed out.
    for (const json::Member& model : models.members())
        std::construct_at(usages + count++, TRY(readModelUsage(model, session)));
    return std::span<const TokenUsage>(usages, count);
}

} // namespace

Result<std::optional<TokenUsage>> readMessageUsage(const json::Value& message, std::string_view nativeSession,
                                                   std::string_view day)
{
    const json::Value* const usage = optionalMember(message, "usage");
    if (!usage)
        return std::nullopt;
    const std::int64_t input = TRY(requiredTokens(*usage, "input_tokens"));
    const std::int64_t cacheRead = TRY(optionalTokens(*usage, "cache_read_input_tokens"));
    const std::int64_t cacheWrite = TRY(optionalTokens(*usage, "cache_creation_input_tokens"));
    const TokenCounts counts = TRY(sum(input, cacheRead, cacheWrite, TRY(requiredTokens(*usage, "output_tokens"))));
    // The id and the model are required only once there is usage; a message without it has
    // returned above.
    const std::string_view id = TRY(requiredIdentifier(message, "id"));
    const std::string_view model = TRY(requiredStringMember(message, "model"));
    for (const std::string_view name : {nativeSession, id, model})
        if (!isPrintable(name, 256))
            return Error::InvalidTokenUsage;
    return TokenUsage{nativeSession, id, model, CostBasis::Message, counts, day};
}

Outcome readResultUsage(ProviderRecord& turn, const json::Value& line, Arena& arena)
{
    constexpr std::uint64_t beyondBelief = 10'000'000'000'000'000; // ten billion dollars
    // A cost that can't be converted or is too large is dropped without an error, and the tokens
    // are still read.
    if (const json::Value* const cost = optionalMember(line, "total_cost_usd"))
        if (const auto microdollars = costInMicrodollars(*cost); microdollars && *microdollars < beyondBelief)
            setSessionCost(turn, *microdollars);

    const json::Value* const models = optionalMember(line, "modelUsage");
    if (!models)
        return {};
    // Running out of memory says nothing about the line, so that error alone is returned. Usage
    // that doesn't fit is noted on the turn, whose `tokenModels` stays as it was.
    const auto usages = readModels(*models, turn.sessionId, arena);
    if (usages)
        turn.tokenModels = *usages;
    else if (usages.error() == Error::OutOfMemory)
        return usages.error();
    else
        turn.tokenUsageError = TokenUsageError::ContractChanged;
    return {};
}

} // namespace korvo::host::claude
