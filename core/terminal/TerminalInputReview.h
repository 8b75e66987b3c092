#pragma once

#include "base/Result.h"
#include "core/review/CommandReview.h"

namespace korvo::core {

constexpr std::size_t maximumTypedInput = 4096;

struct InputVerdict {
    std::string_view reason;
    std::string_view action; // in `scratch` when it names a path or branch
};

// Would these keys, typed at the prompt of a shell in `project`, run something that a person should confirm? Tells the
// first such line, or nothing. `InputLimit` for more than 4,096 bytes.
Result<std::optional<InputVerdict>> reviewTypedInput(std::string_view input, std::string_view project,
                                                     std::span<char, 64> scratch);

} // namespace korvo::core
