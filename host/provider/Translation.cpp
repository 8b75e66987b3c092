#include "host/provider/Translation.h"

#include "core/records/provider/RecordReader.h"

#include <algorithm>

namespace korvo::host {
namespace {

constexpr std::string_view zero("\0", 1);

bool nestsDeeperThan(const json::Value& value, std::size_t levels)
{
    if (!value.isArray() && !value.isObject())
        return false;
    if (levels == 0)
        return true;
    const auto isTooDeep = [&](const json::Value& inner) { return nestsDeeperThan(inner, levels - 1); };
    return std::ranges::any_of(value.elements(), isTooDeep) ||
           std::ranges::any_of(value.members(), isTooDeep, &json::Member::value);
}

} // namespace

std::string threadKey(std::string_view thread)
{
    return fmt::format("{0}thread{0}{1}", zero, thread);
}

std::string threadTurnKey(std::string_view thread, std::string_view turn)
{
    return fmt::format("{0}turn{0}{1}{0}{2}", zero, thread, turn);
}

Outcome RecordList::add(const ProviderRecord& record)
{
    constexpr std::size_t roomForTheRest = 16'384; // every other member at its longest
    if (records_.size() == mostRecords)
        return Error::ProviderEventLimit;
    ProviderRecord& added = records_.emplace_back(record);
    // A tool's result stands in both, and one of a megabyte would stand there twice.
    if (added.data.text.size() + added.text.value_or("").size() > core::maximumRecordLine - roomForTheRest)
        added.data = {};
    return {};
}

json::Raw wholeLine(const json::Value& line)
{
    return nestsDeeperThan(line, core::maximumRecordNesting - 1) ? json::Raw() : json::Raw{line.raw()};
}

} // namespace korvo::host
