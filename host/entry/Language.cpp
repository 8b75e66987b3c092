/*
 * Picks a Language from a locale string. languageOfLocale cuts off charset and modifier, splits
 * the rest into words and matches the first; only Chinese looks at those behind it. What isn't
 * known ends as English, so callers have no failure to handle.
 */
#include "host/entry/Language.h"

#include "base/Text.h"

namespace korvo::host {
namespace {

struct NamedLanguage {
    std::string_view code;
    Language language;
};

constexpr NamedLanguage languages[] = {
    {"de", Language::german},  {"en", Language::english},  {"es", Language::spanish}, {"fr", Language::french},
    {"it", Language::italian}, {"ja", Language::japanese}, {"ko", Language::korean},  {"pt", Language::portuguese},
};

// "zh_Hant_HK" has three.
std::vector<std::string_view> wordsOf(std::string_view locale)
{
    std::vector<std::string_view> words;
    while (!locale.empty()) {
        // Without a separator the rest is the last word. In "_de" end is 0, so no empty word is
        // kept.
        const std::size_t end = std::min(locale.find_first_of("-_"), locale.size());
        if (end > 0)
            words.push_back(locale.substr(0, end));
        locale.remove_prefix(std::min(end + 1, locale.size()));
    }
    return words;
}

// The script decides, or else the region.
Language chineseOf(std::span<const std::string_view> words)
{
    // A region only sets this and the loop goes on, as a script may follow: "zh_HK_Hans" turns
    // traditional at HK, then returns simplified at Hans.
    Language language = Language::simplifiedChinese;
    for (const std::string_view word : words) {
        if (equalsIgnoringCase(word, "hans"))
            return Language::simplifiedChinese;
        if (equalsIgnoringCase(word, "hant"))
            return Language::traditionalChinese;
        if (equalsIgnoringCase(word, "hk") || equalsIgnoringCase(word, "mo") || equalsIgnoringCase(word, "tw"))
            language = Language::traditionalChinese;
    }
    return language;
}

} // namespace

Language languageOfLocale(std::string_view locale)
{
    const auto words = wordsOf(locale.substr(0, locale.find_first_of(".@")));
    if (words.empty())
        return Language::english;
    for (const NamedLanguage& named : languages)
        if (equalsIgnoringCase(words[0], named.code))
            return named.language;
    return equalsIgnoringCase(words[0], "zh") ? chineseOf(std::span(words).subspan(1)) : Language::english;
}

Language languageOfEnvironment()
{
    // The first one set decides, even if unknown: LC_ALL=C beats LANG=de_DE.
    for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"})
        if (const char* locale = std::getenv(variable); locale && *locale)
            return languageOfLocale(locale);
    return Language::english;
}

} // namespace korvo::host
