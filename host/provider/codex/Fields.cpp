/*
 * Checks the members of a JSON object in a chain in which each check hands back the same Fields.
 * The result lies in a FieldCheck that the caller owns and that the checkers of nested objects
 * share, so a fault deep inside stops the outer chain as well. After a fault member() finds
 * nothing, and the remaining checks have no effect. The caller therefore needs to look at the
 * outcome just once, at the end.
 */
#include "host/provider/codex/Fields.h"

#include "base/Text.h"

#include <algorithm>

namespace korvo::host::codex {
namespace {

bool isKnown(std::string_view word, Words known)
{
    return std::ranges::find(known, word) != known.end();
}

bool isId(std::string_view text)
{
    return checkIdentifier(text).has_value() && isUtf8(text);
}

} // namespace

// A member that is absent and one that isn't a string look the same here, so check it first where
// that matters.
std::string_view textIn(const json::Value& object, std::string_view name)
{
    const json::Value* const found = object.find(name);
    return found ? found->string().value_or("") : std::string_view();
}

Fields& Fields::fail(Error error)
{
    if (check_.outcome)
        check_.outcome = error;
    return *this;
}

const json::Value* Fields::member(std::string_view name, Presence presence)
{
    if (!check_.outcome)
        return nullptr;
    const json::Value* const found = optionalMember(object_, name);
    // When the value isn't an object at all, that is the fault to tell, not the missing member.
    if (!found && presence == needed)
        fail(object_.isObject() ? Error::MissingProviderField : Error::InvalidProviderMessage);
    return found;
}

Fields& Fields::text(std::string_view name, Presence presence)
{
    const json::Value* const found = member(name, presence);
    return found && !found->string() ? fail(Error::InvalidProviderField) : *this;
}

Fields& Fields::id(std::string_view name, Presence presence)
{
    // text() has to come first: if the member isn't a string, its fault makes member() return
    // null, so the dereference below is reached only with a string. word() and strictWord() work
    // the same way.
    text(name, presence);
    const json::Value* const found = member(name, presence);
    return found && !isId(*found->string()) ? fail(Error::InvalidIdentifier) : *this;
}

Fields& Fields::flag(std::string_view name, Presence presence)
{
    const json::Value* const found = member(name, presence);
    return found && !found->boolean() ? fail(Error::InvalidProviderField) : *this;
}

Fields& Fields::integer(std::string_view name, Presence presence)
{
    const json::Value* const found = member(name, presence);
    return found && !found->integer() ? fail(Error::InvalidProviderField) : *this;
}

Fields& Fields::count(std::string_view name, Presence presence)
{
    // A value that isn't an integer becomes -1 and fails like a negative one; 0 passes.
    const json::Value* const found = member(name, presence);
    return found && found->integer().value_or(-1) < 0 ? fail(Error::InvalidProviderField) : *this;
}

Fields& Fields::any(std::string_view name)
{
    // Asks for presence alone and says nothing about the type.
    return object_.find(name) ? *this : fail(Error::MissingProviderField);
}

void Fields::note(std::string_view name, std::string_view word, Words known)
{
    // An empty `unknownField` means that nothing is noted yet, so a later unknown word doesn't
    // replace the first.
    if (isKnown(word, known) || !check_.unknownField.empty())
        return;
    check_.unknownField = name;
    check_.unknownWord = word;
}

Fields& Fields::word(std::string_view name, Words known, Presence presence)
{
    text(name, presence);
    if (const json::Value* const found = member(name, presence))
        note(name, *found->string(), known);
    return *this;
}

Fields& Fields::strictWord(std::string_view name, Words known, Presence presence)
{
    text(name, presence);
    const json::Value* const found = member(name, presence);
    return found && !isKnown(*found->string(), known) ? fail(Error::UnsupportedProviderVariant) : *this;
}

Fields& Fields::object(std::string_view name, void (*check)(Fields&), Presence presence)
{
    const json::Value* const found = member(name, presence);
    if (!found)
        return *this;
    if (!found->isObject())
        return fail(Error::InvalidProviderMessage);
    Fields inside(*found, check_);
    check(inside);
    return *this;
}

// A list of 256 entries passes and one of 257 is a fault. After a fault, or when the member is
// absent, the span is empty, so the callers' loops don't run.
std::span<const json::Value> Fields::list(std::string_view name, Presence presence)
{
    const json::Value* const found = member(name, presence);
    if (!found)
        return {};
    if (!found->isArray())
        fail(Error::InvalidProviderField);
    else if (found->elements().size() > mostEntries)
        fail(Error::ProviderEventLimit);
    else
        return found->elements();
    return {};
}

Fields& Fields::objects(std::string_view name, void (*check)(Fields&), Presence presence)
{
    for (const json::Value& entry : list(name, presence)) {
        if (!entry.isObject())
            return fail(Error::InvalidProviderMessage);
        Fields inside(entry, check_);
        check(inside);
    }
    return *this;
}

Fields& Fields::texts(std::string_view name, Presence presence)
{
    for (const json::Value& entry : list(name, presence))
        if (!entry.string())
            return fail(Error::InvalidProviderField);
    return *this;
}

Fields& Fields::ids(std::string_view name, Presence presence)
{
    // texts() has to come first: after a fault list() is empty, so the entries dereferenced below
    // are strings. words() relies on the same.
    texts(name, presence);
    for (const json::Value& entry : list(name, presence))
        if (!isId(*entry.string()))
            return fail(Error::InvalidIdentifier);
    return *this;
}

Fields& Fields::words(std::string_view name, Words known, Presence presence)
{
    texts(name, presence);
    for (const json::Value& entry : list(name, presence))
        note(name, *entry.string(), known);
    return *this;
}

} // namespace korvo::host::codex
