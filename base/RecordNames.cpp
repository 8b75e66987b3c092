/*
 * Looks up names through a hash table and numbers through the list itself. Both give a place in
 * the same order, which leads from name to number and back.
 */
#include "base/RecordNames.h"

#include <algorithm>

namespace korvo {

std::size_t NameIndex::find(std::string_view name) const
{
    const std::size_t mask = slots.size() - 1;
    // The mask equals the `%` that NameList places names with, as the slot count is a power of
    // two. A free slot ends the probing, and there is always one.
    for (std::size_t slot = hash(name) & mask; slots[slot] != 0; slot = (slot + 1) & mask) {
        const std::size_t place = slots[slot] - 1u;
        if (names[place] == name)
            return place;
    }
    return none;
}

std::optional<std::int64_t> EnumerationTable::numberNamed(std::string_view name) const
{
    const std::size_t place = index.find(name);
    return place == NameIndex::none ? std::nullopt : std::optional(numbers[place]);
}

std::string_view EnumerationTable::nameOf(std::int64_t number) const
{
    const std::size_t at = place(number);
    return at == NameIndex::none ? std::string_view() : index.names[at];
}

std::size_t EnumerationTable::place(std::int64_t number) const
{
    // Most enumerations count from 0 in the order of their table.
    const auto likely = static_cast<std::size_t>(number);
    // A negative number turns into a huge place and fails the size check.
    if (likely < numbers.size() && numbers[likely] == number)
        return likely;
    const auto found = std::ranges::find(numbers, number);
    return found == numbers.end() ? NameIndex::none : static_cast<std::size_t>(found - numbers.begin());
}

} // namespace korvo
