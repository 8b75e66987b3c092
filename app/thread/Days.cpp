/*
 * Puts points in time into words of the current language. write() names the fields that are wanted
 * and lets ICU choose their order and punctuation for the locale, while dateOf() gives the
 * calendar day by which name() and divider() compare. stamp() and divider() are put together from
 * name() and time(). The formats and the calendar are thread_local, so threads don't share them.
 */
#include "app/thread/Days.h"

#include "localization/Language.h"
#include "localization/texts/thread.h"

#include <map>
#include <memory>
#include <unicode/calendar.h>
#include <unicode/dtptngen.h>
#include <unicode/smpdtfmt.h>

namespace korvo::days {
namespace {

constexpr std::int64_t pause = 3'600'000;

// Making a format takes a hundred times as long as using it, and each message on the screen has its time.
const icu::SimpleDateFormat& formatFor(const char* fields)
{
    thread_local std::map<std::pair<std::string, std::string>, std::unique_ptr<icu::SimpleDateFormat>> formats;
    const std::string& language = Language::current().name();
    // The language is part of the key, so after a change of language a new format is made instead
    // of using the old one. A new key starts as null and is filled below.
    auto& format = formats[{language, fields}];
    if (!format) {
        const icu::Locale locale = icu::Locale::createFromName(language.c_str());
        UErrorCode status = U_ZERO_ERROR;
        const std::unique_ptr<icu::DateTimePatternGenerator> patterns(
            icu::DateTimePatternGenerator::createInstance(locale, status));
        format = std::make_unique<icu::SimpleDateFormat>(patterns->getBestPattern(fields, status), locale, status);
    }
    return *format;
}

std::string write(const char* fields, std::int64_t at)
{
    icu::UnicodeString text;
    formatFor(fields).format(static_cast<UDate>(at), text);
    std::string utf8;
    text.toUTF8String(utf8);
    return utf8;
}

struct Date {
    int year = 0;
    int day = 0; // as a count of days, so that two can be subtracted

    bool operator==(const Date&) const = default;
};

Date dateOf(std::int64_t at)
{
    UErrorCode status = U_ZERO_ERROR;
    thread_local const std::unique_ptr<icu::Calendar> calendar(icu::Calendar::createInstance(status));
    calendar->setTime(static_cast<UDate>(at), status);
    // ICU's Julian day changes at local midnight: 23:59 and 00:01 are a day apart, though only two
    // minutes lie between.
    return {calendar->get(UCAL_YEAR, status), calendar->get(UCAL_JULIAN_DAY, status)};
}

} // namespace

std::string time(std::int64_t at)
{
    return write("jm", at);
}

std::string name(std::int64_t at, std::int64_t now)
{
    const Date date = dateOf(at), today = dateOf(now);
    const int age = today.day - date.day;
    if (age == 0)
        return texts::today();
    if (age == 1)
        return texts::yesterday();
    // Seven days ago had the same weekday as today, so the name alone serves for two to six days.
    // Older and future days get a date.
    if (age > 1 && age < 7)
        return write("EEEE", at);
    return write(date.year == today.year ? "EEEdMMM" : "yEEEdMMM", at);
}

std::string stamp(std::int64_t at, std::int64_t now)
{
    return name(at, now) + " " + time(at);
}

std::string divider(std::optional<std::int64_t> before, std::int64_t at, std::int64_t now)
{
    if (!before || dateOf(*before) != dateOf(at))
        return name(at, now);
    // An hour exactly counts as a pause: after 10:00, something said at 10:59 gets no line, at
    // 11:00 it gets one.
    return at - *before >= pause ? name(at, now) + " · " + time(at) : "";
}

} // namespace korvo::days
