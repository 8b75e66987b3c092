/*
 * Answers questions about a method from one table made out of Methods.inc. Going from a method to
 * its row is a plain index; going from a name to its method is a binary search in a second table,
 * sorted at compile time.
 */
#include "host/request/Method.h"

#include <algorithm>
#include <array>

namespace korvo::host {
namespace {

// Bits that a row may combine: a mark of 3 is both Command and OwnerConfirmed.
enum Marks : std::uint8_t { None = 0, Command = 1, OwnerConfirmed = 2, Detached = 4, OwnerApp = 8 };

struct Row {
    std::string_view name;
    std::uint8_t access;
    std::uint8_t marks;
};

constexpr auto rows = std::to_array<Row>({
#define KORVO_METHOD(method, name, access, marks) {name, access, marks},
#include "host/request/Methods.inc"
#undef KORVO_METHOD
});
// Compares only the count. row() indexes by the enumerator's value, so the lines must also stand
// in the order of the enumeration.
static_assert(rows.size() == methodCount);

const Row& row(Method method)
{
    return rows[static_cast<std::size_t>(method)];
}

// Sorted by the same names that methodNamed() compares, without which its search would miss
// entries.
constexpr auto byName = [] {
    std::array<Method, methodCount> order{};
    for (std::size_t index = 0; index < methodCount; ++index)
        order[index] = static_cast<Method>(index);
    std::ranges::sort(order, {}, [](Method method) { return rows[static_cast<std::size_t>(method)].name; });
    return order;
}();

} // namespace

std::string_view methodName(Method method)
{
    return row(method).name;
}

std::optional<Method> methodNamed(std::string_view name)
{
    const auto place = std::ranges::lower_bound(byName, name, {}, methodName);
    // lower_bound gives the first name that isn't smaller, which for an unknown name is its
    // neighbour or the end, hence both tests.
    if (place == byName.end() || methodName(*place) != name)
        return std::nullopt;
    return *place;
}

std::uint8_t methodClass(Method method)
{
    return row(method).access;
}

bool isCommand(Method method)
{
    return row(method).marks & Command;
}

bool isOwnerAdminMethod(Method method)
{
    return row(method).marks & OwnerConfirmed;
}

bool isOpenToDetached(Method method)
{
    return row(method).marks & Detached;
}

bool needsOwnerApp(Method method)
{
    return row(method).marks & OwnerApp;
}

} // namespace korvo::host
