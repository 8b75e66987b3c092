/*
 * Checks languageOfLocale against a table of locales; the environment isn't read here.
 */
#include "host/entry/Language.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(Language, FollowsTheLocale)
{
    // Covers letter case, both separators, charset and modifier, script before region in either
    // order, and names that fall back to English. "german" shows that only the whole code matches,
    // not a language's name.
    const struct {
        const char* locale;
        Language language;
    } cases[] = {
        {"pt_BR.UTF-8", Language::portuguese},
        {"EN", Language::english},
        {"Es_ES", Language::spanish},
        {"de-DE@euro", Language::german},
        {"zh", Language::simplifiedChinese},
        {"zh_CN.GB2312", Language::simplifiedChinese},
        {"zh_SG", Language::simplifiedChinese},
        {"zh_TW", Language::traditionalChinese},
        {"zh_MO", Language::traditionalChinese},
        {"zh-Hant-CN", Language::traditionalChinese},
        {"zh_HK_Hans", Language::simplifiedChinese},
        {"C.UTF-8", Language::english},
        {"POSIX", Language::english},
        {"pl_PL", Language::english},
        {"german", Language::english},
        {"@euro", Language::english},
        {"_de", Language::german},
        {"", Language::english},
    };
    // Prints the locale on failure, as all cases share this line.
    for (const auto& [locale, language] : cases)
        EXPECT_EQ(languageOfLocale(locale), language) << locale;
}

} // namespace
} // namespace korvo::host
