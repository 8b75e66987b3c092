/*
 * Reads an account's stored token history from the meta texts, and checks the form of a usage day
 * by itself, without the store.
 */
#include "host/session/TokenUsageHistory.h"

#include "base/Arena.h"
#include "base/JsonRecord.h"
#include "host/request/StoredKeys.h"
#include "host/store/Meta.h"

#include <charconv>
#include <chrono>

namespace korvo::host {
namespace {

template <class Number>
std::optional<Number> digits(std::string_view text)
{
    Number number;
    const char* const end = text.data() + text.size();
    // Looks at the characters first, because `from_chars` takes a minus sign for an `int`: "-123"
    // must not pass as a year.
    const bool all = text.find_first_not_of("0123456789") == std::string_view::npos;
    if (!all || std::from_chars(text.data(), end, number).ptr != end)
        return std::nullopt;
    return number;
}

} // namespace

Result<TokenHistoryReply> readTokenUsageHistory(Store& store, std::string_view account, std::string_view identity,
                                                Arena& arena)
{
    const auto stored = TRY(readMetaText(store, tokenHistoryKey(account, identity)));
    if (!stored)
        return TokenHistoryReply();
    // The JSON is copied into the arena first, since `stored` ends with this call while the
    // reply's texts are to outlive it.
    return json::read<TokenHistoryReply>(TRY(arena.copy(*stored)), arena);
}

Result<std::string_view> checkUsageDay(std::string_view day)
{
    // The length comes first, so that the indexes 4 and 7 and the parts cut out below exist.
    if (day.size() != 10 || day[4] != '-' || day[7] != '-')
        return Error::InvalidTokenUsage;
    const auto year = digits<int>(day.substr(0, 4));
    const auto month = digits<unsigned>(day.substr(5, 2));
    const auto date = digits<unsigned>(day.substr(8, 2));
    // `ok()` knows the length of months and leap years: "2024-02-29" passes, "2023-02-29" doesn't.
    if (!year || !month || !date ||
        !std::chrono::year_month_day(std::chrono::year(*year), std::chrono::month(*month), std::chrono::day(*date))
             .ok())
        return Error::InvalidTokenUsage;
    return day;
}

} // namespace korvo::host
