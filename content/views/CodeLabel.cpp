/*
 * Names the language of a piece of code, for the eye and for a screen reader; "console" in any
 * case becomes the terminal's label.
 */
#include "content/views/CodeLabel.h"

#include "base/Text.h"
#include "content/reply/CodeTokens.h"
#include "localization/texts/content.h"

namespace korvo::content {

std::string codeLabel(std::string_view language)
{
    return equalsIgnoringCase(language, "console") ? texts::terminalCode() : std::string(languageLabel(language));
}

// A language without a label gets a general text, not a phrase with a gap in it.
std::string spokenCodeLabel(std::string_view language)
{
    const std::string label = codeLabel(language);
    return label.empty() ? texts::someCode() : texts::codeIn(label);
}

} // namespace korvo::content
