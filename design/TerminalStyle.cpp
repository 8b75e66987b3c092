/*
 * Settles a terminal's font and line height from two layers of choices, the settings file before
 * the person's own, with a built-in value where both are silent.
 */
#include "design/TerminalStyle.h"

#include <algorithm>
#include <cmath>

namespace korvo {

double TerminalChoices::lineHeightNear(double value)
{
    // NaN fails each comparison, so the negated test sends it here too.
    if (!(value > 1)) // neither is what isn't a number
        return 1;
    // Rounds to twentieths: 1.33 becomes 26.6, then 27, then 1.35.
    return std::round(std::min(value, 1.6) * 20) / 20;
}

std::string TerminalStyle::font() const
{
    // A name of nothing but blanks counts as no choice, so the next layer is asked.
    for (const TerminalChoices* choices : {&inFile(), &chosen()}) {
        const std::string_view name = choices->font ? std::string_view(*choices->font) : std::string_view();
        const auto start = name.find_first_not_of(" \t\r\n");
        if (start != name.npos)
            return std::string(name.substr(start, name.find_last_not_of(" \t\r\n") + 1 - start));
    }
    return "system";
}

double TerminalStyle::lineHeight() const
{
    return TerminalChoices::lineHeightNear(effective(&TerminalChoices::lineHeight).value_or(1.25));
}

} // namespace korvo
