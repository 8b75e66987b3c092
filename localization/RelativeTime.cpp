/*
 * Words the age of a moment in the language of the thread. Below a day it counts elapsed time,
 * from there on days of the calendar, which are then divided into weeks, months and years. ICU
 * does the wording; its formatter and calendar are kept per thread.
 */
#include "localization/RelativeTime.h"

#include "localization/Language.h"
#include "localization/texts/sessions.h"

#include <cmath>
#include <map>
#include <unicode/calendar.h>
#include <unicode/numfmt.h>
#include <unicode/reldatefmt.h>

namespace korvo {
namespace {

constexpr std::int64_t minute = 60'000, hour = 60 * minute, day = 24 * hour;
// An age of exactly minus five minutes still reads as just now; beyond that the time counts as
// unknown.
constexpr std::int64_t mostAhead = 5 * minute;

const icu::RelativeDateTimeFormatter& formatter()
{
    thread_local std::map<std::string, std::unique_ptr<icu::RelativeDateTimeFormatter>> formatters;
    const std::string& language = Language::current().name();
    auto& made = formatters[language];
    if (!made) {
        UErrorCode status = U_ZERO_ERROR;
        made = std::make_unique<icu::RelativeDateTimeFormatter>(icu::Locale::createFromName(language.c_str()), nullptr,
                                                                UDAT_STYLE_SHORT, UDISPCTX_CAPITALIZATION_NONE, status);
    }
    return *made;
}

std::int64_t calendarDay(std::int64_t at)
{
    UErrorCode status = U_ZERO_ERROR;
    // Setting the time changes the calendar, so threads can't share one. It uses the local time
    // zone, and with it the local midnight.
    thread_local const std::unique_ptr<icu::Calendar> calendar(icu::Calendar::createInstance(status));
    calendar->setTime(static_cast<UDate>(at), status);
    return calendar->get(UCAL_JULIAN_DAY, status);
}

// ICU takes the past as negative, hence the sign. For one day it then says "yesterday" rather than
// "1 day ago".
std::string ago(std::int64_t count, URelativeDateTimeUnit unit)
{
    UErrorCode status = U_ZERO_ERROR;
    icu::UnicodeString text;
    formatter().format(static_cast<double>(-count), unit, text, status);
    std::string utf8;
    text.toUTF8String(utf8);
    return utf8;
}

} // namespace

std::string relativeTime(std::int64_t at, std::int64_t now)
{
    const std::int64_t age = now - at;
    if (age < -mostAhead)
        return texts::unknownTime();
    if (age < minute)
        return texts::justNow();
    if (age < hour)
        return ago(age / minute, UDAT_REL_UNIT_MINUTE);
    if (age < day) // ten minutes across midnight aren't "yesterday"
        return ago(age / hour, UDAT_REL_UNIT_HOUR);
    const std::int64_t days = calendarDay(now) - calendarDay(at);
    if (days < 7)
        return ago(days, UDAT_REL_UNIT_DAY);
    // Divisions cut off: 29 days are 4 weeks, 59 days 1 month and 364 days 12 months.
    if (days < 30)
        return ago(days / 7, UDAT_REL_UNIT_WEEK);
    return days < 365 ? ago(days / 30, UDAT_REL_UNIT_MONTH) : ago(days / 365, UDAT_REL_UNIT_YEAR);
}

} // namespace korvo
