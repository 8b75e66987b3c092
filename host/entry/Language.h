#pragma once

#include <cstdint>
#include <string_view>

namespace korvo::host {

// The languages that the host speaks to people.
enum class Language : std::uint8_t {
    german,
    english,
    spanish,
    french,
    italian,
    japanese,
    korean,
    portuguese,
    simplifiedChinese,
    traditionalChinese,
};
inline constexpr std::size_t languageCount = 10;

// Of a locale as LANG has it, such as "zh_Hant_HK.UTF-8". English when the host doesn't speak the one that it names.
Language languageOfLocale(std::string_view locale);

// As the first of LC_ALL, LC_MESSAGES and LANG says that is set and not empty.
Language languageOfEnvironment();

} // namespace korvo::host
