/*
 * Describes a routing question as plain records, together with the names under which their members
 * and enumerators travel. A ModelRoutingRequest carries the limits of the work and the models to
 * pick from, and HostRequest holds it as its `routing`. Nothing here chooses or calculates. The
 * texts and the list are views, so a request is good only while the memory behind them lives.
 */
#pragma once

#include "base/Record.h"

// The question which model should do the next piece of work, with everything that its answer depends on. Money is in
// millionths of a US dollar.
namespace korvo::protocol {

enum class ModelTier : std::uint8_t { Routine, Standard, Complex }; // each more capable than the one before

constexpr auto names(Enumeration<ModelTier>)
{
    return enumeration<ModelTier>(
        {{"routine", ModelTier::Routine}, {"standard", ModelTier::Standard}, {"complex", ModelTier::Complex}});
}

// A model is known by both texts together: the same id at two providers makes two different
// models. The comparison looks at the characters, not at where the views point.
struct ModelReference {
    std::string_view id;
    std::string_view provider;

    friend bool operator==(const ModelReference&, const ModelReference&) = default;
};

constexpr auto members(Record<ModelReference>)
{
    return record(required("id", &ModelReference::id), required("provider", &ModelReference::provider));
}

// One model that may be chosen, if it is both enabled and authorized.
struct ModelCatalogEntry {
    std::string_view id;
    std::string_view provider;
    ModelTier tier = ModelTier::Routine;
    // In millionths of a dollar for a million tokens: at 3000000, or 3 dollars, 2000 tokens cost
    // 2000 * 3000000 / 1000000 = 6000, which is 0.6 cents. Multiply before dividing, since 2000 /
    // 1000000 is 0 in whole numbers. With a 32-bit count of tokens, the product fits 64 bits as
    // long as the price is below 2^32.
    std::uint64_t inputPricePerMillion = 0;
    std::uint64_t outputPricePerMillion = 0;
    std::uint32_t contextTokens = 0;
    std::uint32_t maximumOutputTokens = 0;
    // This and `authorized` start as false and may be left out of an entry, so a model is up for
    // choice only when its entry states both.
    bool enabled = false;
    bool authorized = false;
    bool tools = false;
    bool vision = false;
    // Empty when no latency is given, which a 0 couldn't tell from an immediate answer.
    std::optional<std::uint32_t> latencyMilliseconds;
    // A plain amount, not a rate for a million tokens like the prices above.
    std::uint64_t cachePenalty = 0;
};

constexpr auto members(Record<ModelCatalogEntry>)
{
    return record(required("id", &ModelCatalogEntry::id), required("provider", &ModelCatalogEntry::provider),
                  required("tier", &ModelCatalogEntry::tier),
                  required("input_price_micro_usd_per_million", &ModelCatalogEntry::inputPricePerMillion),
                  required("output_price_micro_usd_per_million", &ModelCatalogEntry::outputPricePerMillion),
                  required("context_tokens", &ModelCatalogEntry::contextTokens),
                  required("max_output_tokens", &ModelCatalogEntry::maximumOutputTokens),
                  optional("enabled", &ModelCatalogEntry::enabled),
                  optional("authorized", &ModelCatalogEntry::authorized), optional("tools", &ModelCatalogEntry::tools),
                  optional("vision", &ModelCatalogEntry::vision),
                  optional("latency_ms", &ModelCatalogEntry::latencyMilliseconds),
                  optional("cache_penalty_micro_usd", &ModelCatalogEntry::cachePenalty));
}

// Required in a request although there is only one value, so the asker has to name it.
enum class RoutingBackend : std::uint8_t { Standalone };

constexpr auto names(Enumeration<RoutingBackend>)
{
    return enumeration<RoutingBackend>({{"standalone", RoutingBackend::Standalone}});
}

// The point in an agent's work at which a model is chosen.
enum class RoutingBoundary : std::uint8_t { NewTask, BetweenTurns, ToolLoop, InFlight, Uncertain };

constexpr auto names(Enumeration<RoutingBoundary>)
{
    return enumeration<RoutingBoundary>({{"new_task", RoutingBoundary::NewTask},
                                         {"between_turns", RoutingBoundary::BetweenTurns},
                                         {"tool_loop", RoutingBoundary::ToolLoop},
                                         {"in_flight", RoutingBoundary::InFlight},
                                         {"uncertain", RoutingBoundary::Uncertain}});
}

// A classifier's estimate of the tier that the work needs.
struct RoutingClassification {
    ModelTier tier = ModelTier::Routine;
    // 850 stands for 0.85.
    std::uint16_t confidenceThousandths = 0;
};

constexpr auto members(Record<RoutingClassification>)
{
    return record(required("tier", &RoutingClassification::tier),
                  required("confidence_milli", &RoutingClassification::confidenceThousandths));
}

struct ModelRoutingRequest {
    // What the asker demands, whereas the tier in `classification` is only an estimate with a
    // confidence.
    ModelTier requiredTier = ModelTier::Routine;
    // Borrowed, not owned. HostRequest has to stay trivially destructible and contains this
    // record, so a std::vector or std::string among these members would fail its static_assert.
    std::span<const ModelCatalogEntry> models;
    std::uint32_t inputTokens = 0;
    std::uint32_t maximumOutputTokens = 0;
    // In the same unit as the prices: 250000 is 25 cents.
    std::uint64_t budget = 0;
    RoutingBackend backend = RoutingBackend::Standalone;
    RoutingBoundary boundary = RoutingBoundary::NewTask;
    std::optional<RoutingClassification> classification;
    std::optional<ModelReference> currentModel;
    std::optional<ModelReference> pinnedModel;
    bool requiresTools = false;
    bool requiresVision = false;
    // Empty sets no limit, which is different from a limit of 0.
    std::optional<std::uint32_t> maximumLatencyMilliseconds;
    std::uint64_t switchPenalty = 0; // added to the cost of every model but the current one
};

constexpr auto members(Record<ModelRoutingRequest>)
{
    // The texts are the protocol and differ from the members' names in places, such as
    // max_output_tokens, so a member can be renamed freely but its text can't.
    return record(required("required_tier", &ModelRoutingRequest::requiredTier),
                  required("models", &ModelRoutingRequest::models),
                  required("input_tokens", &ModelRoutingRequest::inputTokens),
                  required("max_output_tokens", &ModelRoutingRequest::maximumOutputTokens),
                  required("budget_micro_usd", &ModelRoutingRequest::budget),
                  required("backend", &ModelRoutingRequest::backend),
                  required("boundary", &ModelRoutingRequest::boundary),
                  optional("classification", &ModelRoutingRequest::classification),
                  optional("current_model", &ModelRoutingRequest::currentModel),
                  optional("pinned_model", &ModelRoutingRequest::pinnedModel),
                  optional("requires_tools", &ModelRoutingRequest::requiresTools),
                  optional("requires_vision", &ModelRoutingRequest::requiresVision),
                  optional("max_latency_ms", &ModelRoutingRequest::maximumLatencyMilliseconds),
                  optional("switch_penalty_micro_usd", &ModelRoutingRequest::switchPenalty));
}

} // namespace korvo::protocol
