/*
 * Reads token counts and cost from the `info` of a message. `readUsage` checks each figure and
 * then adds them up to inclusive totals, while `readCost` stands apart and gives nothing where
 * `readUsage` would fail.
 */
#include "host/provider/opencode/Usage.h"

#include "host/provider/Members.h"

#include <cmath>

namespace korvo::host::opencode {
namespace {

constexpr std::uint64_t mostTokens = INT64_MAX;

Result<std::uint64_t> readTokens(const json::Value& object, std::string_view name)
{
    const auto count = TRY(requiredMember(object, name)).integer();
    return count && *count >= 0 ? Result<std::uint64_t>(static_cast<std::uint64_t>(*count)) : Error::InvalidTokenUsage;
}

// Each of them fits, so that a sum of three can't wrap around.
Result<std::uint64_t> sum(std::initializer_list<std::uint64_t> counts)
{
    // The limit is checked after each step. Both operands are at most 2^63 - 1, so one addition
    // stays below 2^64 and an excess is seen before the next.
    std::uint64_t all = 0;
    for (const std::uint64_t count : counts)
        if ((all += count) > mostTokens)
            return Error::InvalidTokenUsage;
    return all;
}

Result<std::string_view> readName(const json::Value& info, std::string_view name)
{
    const std::string_view text = TRY(requiredStringMember(info, name));
    return isPrintable(text, 256) ? Result<std::string_view>(text) : Error::InvalidTokenUsage;
}

} // namespace

Result<std::optional<TokenUsage>> readUsage(const json::Value& info)
{
    const json::Value* const tokens = optionalMember(info, "tokens");
    if (TRY(requiredStringMember(info, "role")) != "assistant" || !tokens)
        return std::nullopt;
    const json::Value cache = TRY(requiredObject(*tokens, "cache"));
    TokenCounts counts{.cacheRead = TRY(readTokens(cache, "read")), .cacheWrite = TRY(readTokens(cache, "write"))};
    // Without this member `reasoning` stays unset, which differs from a count of 0.
    if (optionalMember(*tokens, "reasoning"))
        counts.reasoning = TRY(readTokens(*tokens, "reasoning"));
    // Input includes the cache and output includes reasoning. Input 100, cache read 2000 and write
    // 300 make 2400; output 50 with reasoning 20 makes 70; the total is 2470.
    counts.input = TRY(sum({TRY(readTokens(*tokens, "input")), counts.cacheRead, counts.cacheWrite}));
    counts.output = TRY(sum({TRY(readTokens(*tokens, "output")), counts.reasoning.value_or(0)}));
    counts.total = TRY(sum({counts.input, counts.output}));
    return TokenUsage{.nativeSession = TRY(readName(info, "sessionID")),
                      .nativeId = TRY(readName(info, "id")),
                      .model = TRY(readName(info, "modelID")),
                      .basis = CostBasis::Message,
                      .counts = counts,
                      .day = {}};
}

std::optional<std::uint64_t> readCost(const json::Value& info)
{
    const json::Value* const cost = info.find("cost");
    const auto dollars = cost ? cost->real() : std::nullopt;
    // A cost of 0.0123 becomes 12300. A missing or non-numeric one becomes -1, which the next
    // check turns away.
    const double millionths = dollars ? std::round(*dollars * 1'000'000) : -1;
    // The upper bound lies below 2^63, so the conversion to an integer is defined.
    if (millionths < 0 || millionths >= 9.2e18)
        return std::nullopt;
    return static_cast<std::uint64_t>(millionths);
}

} // namespace korvo::host::opencode
