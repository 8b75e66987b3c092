/*
 * Appends values straight to the text being filled, and passes texts on to the calling thread's
 * language.
 */
#include "localization/Text.h"

#include "localization/Language.h"

namespace korvo {

void TextValue::appendTo(std::string& to) const
{
    if (isNumber_)
        fmt::format_to(std::back_inserter(to), "{}", number_);
    else
        to += text_;
}

std::string say(const Text& text, std::span<const TextValue> values)
{
    return Language::current().say(text, values);
}

} // namespace korvo
