/*
 * Puts the counts between Unicode isolates, so that right-to-left text around them can't swap
 * added and removed.
 */
#include "localization/DiffStat.h"

namespace korvo {

std::string diffStat(std::int64_t added, std::int64_t removed)
{
    return isolatedLeftToRight(fmt::format("+{} \N{MINUS SIGN}{}", added, removed));
}

std::string isolatedLeftToRight(std::string_view text)
{
    return fmt::format("\N{LEFT-TO-RIGHT ISOLATE}{}\N{POP DIRECTIONAL ISOLATE}", text);
}

} // namespace korvo
