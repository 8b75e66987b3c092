#pragma once

#include "core/review/CommandReview.h"

namespace korvo::core {

// A place where anybody may write: temporary folders and the standard devices. Judged by the text alone.
bool isScratchPath(const ReviewContext& context, std::string_view path);

// `directory`, a slash and `path`, or nothing when that doesn't fit.
std::optional<std::string_view> joinPath(std::string_view directory, std::string_view path,
                                         std::span<char, 4096> buffer);

} // namespace korvo::core
