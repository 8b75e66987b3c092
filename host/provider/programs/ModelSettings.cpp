/*
 * Decides whether a kind of agent can be given some settings, and keeps a copy of settings beyond
 * their request. The check wants each given text to be a name before it asks whether the kind
 * knows the combination, so a malformed text counts as invalid even where the kind would refuse it
 * anyway.
 */
#include "host/provider/programs/ModelSettings.h"

#include "base/Text.h"
#include "host/provider/Members.h"
#include "host/provider/programs/EffortLevel.h"
#include "host/provider/programs/PermissionModes.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestName = 256;

bool isName(std::string_view text)
{
    return isPrintable(text, longestName) && isUtf8(text);
}

// The word has to name an EffortLevel at all, and that level may not be below Low.
bool isClaudeEffort(std::string_view effort)
{
    const auto level = valueNamed<EffortLevel>(effort);
    return level && *level >= EffortLevel::Low;
}

bool isSupported(const ProviderSettings& settings, ProviderKind provider)
{
    // Bound by position, so these names must follow the order of the members.
    const auto& [model, effort, providerId, variant, permission] = settings;
    if (permission && !findPermissionMode(provider, *permission))
        return false;
    switch (provider) {
    case ProviderKind::Claude:
        return !providerId && !variant && (!effort || isClaudeEffort(*effort));
    case ProviderKind::Codex:
        return !providerId && !variant;
    case ProviderKind::Opencode: // its models are known by their provider
        // Variant v alone is refused, while model m with provider p and variant v passes.
        return !effort && model.has_value() == providerId.has_value() && (model || !variant);
    default: // these bring settings of their own, or have none
        return settings == ProviderSettings();
    }
}

std::optional<std::string> kept(std::optional<std::string_view> text)
{
    return text ? std::optional(std::string(*text)) : std::nullopt;
}

} // namespace

Outcome checkProviderModelSettings(const ProviderSettings& settings, ProviderKind provider)
{
    for (const auto& text :
         {settings.model, settings.effort, settings.providerId, settings.variant, settings.permission})
        if (text && !isName(*text))
            return Error::InvalidProviderSettings;
    return isSupported(settings, provider) ? Outcome() : Error::UnsupportedProviderSettings;
}

KeptSettings::KeptSettings(const ProviderSettings& settings)
    : model_(kept(settings.model)), effort_(kept(settings.effort)), providerId_(kept(settings.providerId)),
      variant_(kept(settings.variant)), permission_(kept(settings.permission))
{
}

// The result points into this object, so it is good only while the object lives unchanged.
ProviderSettings KeptSettings::view() const
{
    return {.model = model_, .effort = effort_, .providerId = providerId_, .variant = variant_,
            .permission = permission_};
}

} // namespace korvo::host
