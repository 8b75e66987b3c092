/*
 * Counts errors in a fixed array, in the order in which they first occur, and writes them as JSON.
 * The total is always the sum of the named counts and the others.
 */
#include "host/request/figures/ErrorTotals.h"

#include <algorithm>

namespace korvo::host {

void ErrorTotals::add(Error error)
{
    ++total_;
    // Only the filled places are searched, as the empty ones hold a zero value that could pass for
    // an error.
    const auto end = named_.begin() + names_;
    const auto found = std::ranges::find(named_.begin(), end, error, &Counted::error);
    if (found != end)
        ++found->count;
    else if (names_ < named_.size())
        named_[names_++] = {error, 1};
    else
        ++other_;
}

void writeJson(json::Writer& writer, const ErrorTotals& errors)
{
    writer.beginObject().member("total", errors.total_).member("other", errors.other_);
    writer.key("by_error").beginObject();
    for (std::size_t place = 0; place < errors.names_; ++place)
        writer.member(errorName(errors.named_[place].error), errors.named_[place].count);
    writer.endObject().endObject();
}

} // namespace korvo::host
