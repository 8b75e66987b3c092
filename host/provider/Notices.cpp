/*
 * Recognises from the beginning of an agent's message which kind of limit or failure it tells of,
 * and reads the time of the reset if one is given. Fixed phrases are tried first and a looser
 * pattern for usage limits after them. What is found refines a notice that already has a reason,
 * but only with the same reason or a more telling one, and two notices are joined by the same
 * rule.
 */
#include "host/provider/Notices.h"

#include "base/Text.h"

#include <algorithm>
#include <chrono>

namespace korvo::host {
namespace {

using enum ProviderLimitReason;

// Indexed by the value of `ProviderLimitReason`, so both must keep the same order, and a new
// reason needs its text here.
constexpr std::array<std::string_view, 10> noticeTexts{
    "Usage limit reached",
    "Provider rate limit reached",
    "Model is at capacity",
    "Provider sign-in needs attention",
    "Provider credits or billing need attention",
    "Conversation context limit reached",
    "Response token limit reached",
    "Task spending limit reached",
    "Task turn limit reached",
    "Provider request failed",
};

struct Phrase {
    std::string_view text;
    ProviderLimitReason reason;
};

// The first phrase that fits wins. The spend limits have to be found here, because
// `tellsUsageLimit` would take "You've hit your monthly spend limit" for a usage limit.
constexpr Phrase phrases[]{
    {"You've hit your org's monthly spend limit", Billing},
    {"You've hit your organization's monthly spend limit", Billing},
    {"You've hit your account's monthly spend limit", Billing},
    {"You've hit your monthly spend limit", Billing},
    {"monthly spend limit", Billing},
    {"Your organization has reached its monthly spend limit", Billing},
    {"Your account has reached its monthly spend limit", Billing},
    {"Credit balance is too low", Billing},
    {"usage limit reached", UsageLimit},
    {"rate limit", RateLimit},
    {"rate limited", RateLimit},
    {"too many requests", RateLimit},
    {"429", RateLimit},
    {"oauth session expired", Authentication},
    {"Failed to authenticate", Authentication},
};

// In bytes. It also bounds the search for the reset, which moves on one character at a time; a
// reset that stands further back isn't found.
constexpr std::size_t lookedAt = 512;

bool isWordCharacter(char character)
{
    const char low = lowered(character);
    return (low >= 'a' && low <= 'z') || (low >= '0' && low <= '9');
}

bool startsWith(std::string_view text, std::string_view beginning)
{
    return text.size() >= beginning.size() && equalsIgnoringCase(text.substr(0, beginning.size()), beginning);
}

std::string_view withoutPrefix(std::string_view text, std::string_view prefix)
{
    return startsWith(text, prefix) ? text.substr(prefix.size()) : text;
}

std::string_view withoutLeading(std::string_view text, std::string_view characters)
{
    // When nothing else is left the search gives `npos`, with which `substr` would throw; the
    // minimum makes the result empty instead.
    return text.substr(std::min(text.find_first_not_of(characters), text.size()));
}

// "You've hit your session limit": the limits have other names with each release.
bool tellsUsageLimit(std::string_view text)
{
    constexpr std::string_view beginning = "You've hit your ";
    constexpr std::string_view limit = "limit";
    if (!startsWith(text, beginning))
        return false;
    // Only the first clause counts: "You've hit your session limit · resets 3pm" is cut before the
    // dot and then ends in "limit". If neither mark is found, both are `npos` and the whole text
    // stays.
    text = text.substr(0, std::min(text.find_first_of(",.;\n"), text.find(" ·")));
    return text.size() >= limit.size() && equalsIgnoringCase(text.substr(text.size() - limit.size()), limit);
}

std::optional<ProviderLimitReason> recognise(std::string_view text)
{
    text = withoutPrefix(withoutLeading(text, " \t\r\n"), "api error: ");
    // A phrase must end where a word ends, so "4290" isn't "429". "rate limited" passes over "rate
    // limit" for the same reason and needs its own entry.
    for (const Phrase& phrase : phrases)
        if (startsWith(text, phrase.text) &&
            (text.size() == phrase.text.size() || !isWordCharacter(text[phrase.text.size()])))
            return phrase.reason;
    return tellsUsageLimit(text) ? std::optional(UsageLimit) : std::nullopt;
}

// Some answers only tell that there is trouble, or that there were too many requests, where others know of which kind.
bool saysMore(ProviderLimitReason reason, ProviderLimitReason than)
{
    // This goes one way only: a usage limit says more than a rate limit, never the reverse, and no
    // reason says more than itself.
    return reason != than &&
           (than == ProviderError || (than == RateLimit && (reason == UsageLimit || reason == Billing)));
}

// What stands behind "resets ", up to the next blank or comma.
std::string_view resetText(std::string_view text)
{
    constexpr std::string_view separators = " ,;)\r\n";
    while (!text.empty() && !startsWith(text, "resets "))
        text.remove_prefix(1);
    // Without "resets " the loop has used up the text, and the result is empty. "resets at
    // 2025-06-01T10:00:00Z, then" gives the time alone.
    text = withoutLeading(withoutPrefix(withoutPrefix(text, "resets "), "at "), separators);
    return text.substr(0, text.find_first_of(separators));
}

// `from` must not be beyond the end, or `substr` throws, so callers check the length first. Signs
// and blanks are refused.
std::optional<int> digits(std::string_view text, std::size_t from, std::size_t count)
{
    int number = 0;
    for (const char digit : text.substr(from, count)) {
        if (digit < '0' || digit > '9')
            return std::nullopt;
        number = number * 10 + (digit - '0');
    }
    return number;
}

// RFC 3339: 2025-06-01T10:00:00Z, also with a fraction and with +02:00. Seconds since 1970.
std::optional<std::int64_t> readDateTime(std::string_view text)
{
    using namespace std::chrono;
    // Date and time take 19 characters, and at least one of the zone must follow, which keeps the
    // indexes here and `zone.front()` below within the text.
    if (text.size() < 20 || text[4] != '-' || text[7] != '-' || lowered(text[10]) != 't' || text[13] != ':' ||
        text[16] != ':')
        return std::nullopt;
    const auto numbers = std::array{digits(text, 0, 4),  digits(text, 5, 2),  digits(text, 8, 2),
                                    digits(text, 11, 2), digits(text, 14, 2), digits(text, 17, 2)};
    if (!std::ranges::all_of(numbers, [](const auto& number) { return number.has_value(); }))
        return std::nullopt;
    const year_month_day day(year(*numbers[0]), month(static_cast<unsigned>(*numbers[1])),
                             std::chrono::day(static_cast<unsigned>(*numbers[2])));
    // Days such as 30 February are refused here. Second 60 is let through for leap seconds and
    // counts as the start of the next minute.
    if (!day.ok() || *numbers[3] > 23 || *numbers[4] > 59 || *numbers[5] > 60)
        return std::nullopt;
    seconds time = sys_days(day).time_since_epoch() + hours(*numbers[3]) + minutes(*numbers[4]) + seconds(*numbers[5]);

    std::string_view zone = text.substr(19);
    if (zone.front() == '.') {
        // The fraction is dropped, so the time is rounded down to the second, but a point without
        // digits is an error.
        const std::size_t end = std::min(zone.find_first_not_of("0123456789", 1), zone.size());
        if (end == 1)
            return std::nullopt;
        zone.remove_prefix(end);
    }
    if (zone == "Z" || zone == "z")
        return time.count();
    if (zone.size() != 6 || (zone[0] != '+' && zone[0] != '-') || zone[3] != ':')
        return std::nullopt;
    const auto offsetHours = digits(zone, 1, 2), offsetMinutes = digits(zone, 4, 2);
    if (!offsetHours || !offsetMinutes || *offsetHours > 23 || *offsetMinutes > 59)
        return std::nullopt;
    const seconds offset = hours(*offsetHours) + minutes(*offsetMinutes);
    // A zone with + is ahead of UTC, so its offset is taken away: 10:00:00+02:00 is 08:00:00Z.
    return (zone[0] == '+' ? time - offset : time + offset).count();
}

} // namespace

std::string_view providerNoticeText(ProviderLimitReason reason)
{
    return noticeTexts[static_cast<std::size_t>(reason)];
}

bool classifyProviderLimitText(ProviderNotice& notice, std::string_view text)
{
    text = text.substr(0, lookedAt);
    const auto reason = recognise(text);
    // The notice stays untouched when the text isn't recognised, contradicts it or says less:
    // "rate limit" doesn't replace a usage limit, while "usage limit reached" does replace a rate
    // limit.
    if (!reason || (notice.reason != *reason && !saysMore(*reason, notice.reason)))
        return false;
    notice.reason = *reason;
    if (*reason == Authentication)
        return true;
    std::string_view reset = resetText(text);
    if (reset.empty())
        return true;
    // A full stop that ends the sentence would otherwise make the zone unreadable.
    while (reset.ends_with('.'))
        reset.remove_suffix(1);
    // A reset such as "3pm" can't be read; the notice then keeps the time it had, and the text
    // still counts as recognised.
    if (const auto time = readDateTime(reset); time && *time >= 0) // clients read no time before 1970
        notice.resetsAt = time;
    return true;
}

ProviderNotice joinNotices(ProviderNotice last, const ProviderNotice& known)
{
    // A last notice of `ProviderError` takes over a known usage limit, and then its reset time
    // too, as the reasons are now equal. If they still differ, the known times belong to another
    // limit and are left out. Times that `last` has itself win.
    if (saysMore(known.reason, last.reason))
        last.reason = known.reason;
    if (last.reason != known.reason)
        return last;
    last.resetsAt = last.resetsAt ? last.resetsAt : known.resetsAt;
    last.retryDelay = last.retryDelay ? last.retryDelay : known.retryDelay;
    return last;
}

} // namespace korvo::host
