#pragma once

#include "core/protocol/SessionMembers.h"

#include <string>

namespace korvo::host {

using namespace protocol;

// Whether an agent of this kind can be given these settings. `InvalidProviderSettings` for what is no name at all,
// `UnsupportedProviderSettings` for what this kind doesn't know.
Outcome checkProviderModelSettings(const ProviderSettings& settings, ProviderKind provider);

// The settings of a request, for longer than that lives.
class KeptSettings {
public:
    KeptSettings() = default;
    explicit KeptSettings(const ProviderSettings& settings);

    ProviderSettings view() const;

private:
    using Text = std::optional<std::string>;
    Text model_, effort_, providerId_, variant_, permission_;
};

} // namespace korvo::host
