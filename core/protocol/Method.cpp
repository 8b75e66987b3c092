/*
 * Answers questions about a method from one constant table, which the preprocessor builds from
 * Methods.inc in the same order as the enumerators of Method. An enumerator's number is therefore
 * the index of its row. Only the way from a name back to a method goes through the table in
 * MethodNames.h instead.
 */
#include "core/protocol/Method.h"

#include "core/protocol/MethodNames.h"

namespace korvo::protocol {
namespace {

// Each mark is a bit of its own, so one byte can hold several; the eight bits are all taken.
enum Marks : std::uint8_t {
    None = 0,
    Command = 1,
    OwnerConfirmed = 2,
    Detached = 4,
    OwnerApp = 8,
    Recoverable = 16,
    Files = 32,
    Slow = 64,
    Urgent = 128,
};

struct Row {
    std::string_view name;
    MethodClass access;
    std::uint8_t marks;
};

constexpr auto rows = std::to_array<Row>({
#define KORVO_METHOD(method, name, access, marks) {name, MethodClass::access, marks},
#include "core/protocol/Methods.inc"
#undef KORVO_METHOD
});
static_assert(rows.size() == methodCount);

const Row& row(Method method)
{
    return rows[static_cast<std::size_t>(method)];
}

} // namespace

std::string_view methodName(Method method)
{
    return row(method).name;
}

std::optional<Method> methodNamed(std::string_view name)
{
    return valueNamed<Method>(name);
}

MethodClass methodClass(Method method)
{
    return row(method).access;
}

bool isCommand(Method method)
{
    return row(method).marks & Command;
}

bool isRecoverableRead(Method method)
{
    return row(method).marks & Recoverable;
}

MethodLane methodLane(Method method)
{
    // The order of the tests ranks the marks: with 32 + 64 = 96, a method goes to Files, not to
    // Own.
    const std::uint8_t marks = row(method).marks;
    if (marks & Files)
        return MethodLane::Files;
    if (marks & Slow)
        return MethodLane::Own;
    return marks & Urgent ? MethodLane::Urgent : MethodLane::Usual;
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

} // namespace korvo::protocol
