/*
 * Turns spans of time into text through ICU. Each public function first rounds or truncates the
 * time, then splits it into parts of whole units, and write() hands these to a formatter for the
 * wanted style. Formatters are kept per thread, language and style, so a change of language takes
 * effect with the next call. The rounding must come before the split, or a part could show 60.
 */
#include "localization/Duration.h"

#include "localization/Language.h"

#include <cmath>
#include <map>
#include <unicode/measfmt.h>
#include <unicode/measunit.h>
#include <unicode/measure.h>
#include <unicode/numfmt.h>

namespace korvo::durations {
namespace {

// The order is that of `widths` in makeFormat, which is indexed by these values.
enum class Style : std::uint8_t { clock, narrow, wide, step };

using MakeUnit = icu::MeasureUnit*(UErrorCode&);

struct Part {
    MakeUnit& unit;
    double amount;
};

constexpr MakeUnit& days = icu::MeasureUnit::createDay;
constexpr MakeUnit& hours = icu::MeasureUnit::createHour;
constexpr MakeUnit& minutes = icu::MeasureUnit::createMinute;
constexpr MakeUnit& seconds = icu::MeasureUnit::createSecond;

std::unique_ptr<icu::MeasureFormat> makeFormat(const std::string& language, Style style)
{
    const icu::Locale locale = icu::Locale::createFromName(language.c_str());
    UErrorCode status = U_ZERO_ERROR;
    std::unique_ptr<icu::NumberFormat> numbers(icu::NumberFormat::createInstance(locale, status));
    const int digits = style == Style::step ? 1 : 0;
    numbers->setMinimumFractionDigits(digits);
    numbers->setMaximumFractionDigits(digits);
    // A tie goes to the even digit: with one decimal 4.25 becomes 4.2 and 4.75 becomes 4.8.
    numbers->setRoundingMode(icu::NumberFormat::kRoundHalfEven);
    constexpr UMeasureFormatWidth widths[] = {UMEASFMT_WIDTH_NUMERIC, UMEASFMT_WIDTH_NARROW, UMEASFMT_WIDTH_WIDE,
                                              UMEASFMT_WIDTH_SHORT};
    // The measure format takes over the number format, hence the release.
    return std::make_unique<icu::MeasureFormat>(locale, widths[static_cast<std::size_t>(style)], numbers.release(),
                                                status);
}

// Making one takes a hundred times as long as using it, and a clock is written each second.
const icu::MeasureFormat& formatFor(Style style)
{
    // One map for each thread needs no lock. The language is in the key because a thread can
    // change the one it speaks.
    thread_local std::map<std::pair<std::string, Style>, std::unique_ptr<icu::MeasureFormat>> formats;
    const std::string& language = Language::current().name();
    auto& format = formats[{language, style}];
    if (!format)
        format = makeFormat(language, style);
    return *format;
}

std::string write(Style style, std::span<const Part> parts)
{
    UErrorCode status = U_ZERO_ERROR;
    std::vector<icu::Measure> measures;
    // Each call makes a new unit, which the measure then owns.
    for (const Part& part : parts)
        measures.emplace_back(icu::Formattable(part.amount), part.unit(status), status);
    icu::UnicodeString text;
    icu::FieldPosition ignored;
    formatFor(style).formatMeasures(measures.data(), static_cast<int>(measures.size()), text, ignored, status);
    std::string written;
    return text.toUTF8String(written);
}

std::string write(Style style, std::initializer_list<Part> parts)
{
    return write(style, std::span(parts.begin(), parts.size()));
}

// Without the units of which there are none. Nothing at all is none of the smallest.
std::string writeUnits(Style style, std::initializer_list<Part> parts)
{
    std::vector<Part> some;
    for (const Part& part : parts)
        if (part.amount > 0)
            some.push_back(part);
    // The last part must therefore be the smallest unit: for zero, spoken() gives "0 seconds".
    return write(style, some.empty() ? std::span(parts.end() - 1, 1) : some);
}

} // namespace

std::string clock(Seconds time)
{
    // Truncated, so that a second counts only when it is over: 3599.9 becomes 3599 and reads
    // 59:59. Negative times become 0.
    const double all = std::max(0.0, std::trunc(time.count()));
    const double inHour = std::fmod(all, 3600);
    const Part minute{minutes, std::floor(inHour / 60)};
    const Part second{seconds, std::fmod(all, 60)};
    if (all < 3600)
        return write(Style::clock, {minute, second});
    return write(Style::clock, {{hours, std::floor(all / 3600)}, minute, second});
}

std::string compact(Seconds time)
{
    // Rounded before the unit is chosen: 59.5 becomes 60 and reads "1m", not "60s". The lower
    // bound of 1 is what keeps zero out.
    const double all = std::max(1.0, std::round(time.count()));
    if (all < 60)
        return write(Style::narrow, {{seconds, all}});
    // From 3659 come 1 hour and 59 / 60 = 0 minutes, which are left out: "1h".
    return writeUnits(Style::narrow, {{hours, std::floor(all / 3600)}, {minutes, std::floor(std::fmod(all, 3600) / 60)}});
}

std::string spoken(Seconds time)
{
    const double all = std::max(0.0, std::trunc(time.count()));
    return writeUnits(Style::wide, {{hours, std::floor(all / 3600)},
                                    {minutes, std::floor(std::fmod(all, 3600) / 60)},
                                    {seconds, std::fmod(all, 60)}});
}

std::string coarseAge(Seconds time)
{
    // Whole hours decide: 172,799 seconds are 47 hours, one second more makes 48 and so "2d". Days
    // are cut off too, so 71 hours are still "2d".
    const double age = std::max(0.0, std::trunc(time.count() / 3600));
    return age < 48 ? write(Style::narrow, {{hours, age}}) : write(Style::narrow, {{days, std::floor(age / 24)}});
}

std::string step(std::chrono::milliseconds time)
{
    const double all = static_cast<double>(time.count()) / 1000;
    // The unit is chosen before the formatter rounds, so 59,999 ms read "60.0 sec". Negative times
    // come here as well and keep their sign.
    if (all < 60)
        return write(Style::step, {{seconds, all}});
    // Minutes aren't split into hours: 75 minutes read "75:00".
    return write(Style::clock, {{minutes, std::floor(all / 60)}, {seconds, std::floor(std::fmod(all, 60))}});
}

} // namespace korvo::durations
