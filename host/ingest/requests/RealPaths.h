#pragma once

#include "core/review/CommandReview.h"

namespace korvo::host {

// Follows links on this computer. A link that leads to nothing yet counts too: what is written there lands where it
// leads. That can take long on a disk that hangs, so the event loop asks `ProjectLinks`.
class RealPaths final : public core::PathResolver {
public:
    std::optional<std::string_view> resolve(std::string_view path, std::span<char, 4096> buffer) override;
};

} // namespace korvo::host
