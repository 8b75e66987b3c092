#pragma once

#include "host/provider/Members.h"

// Checks the members of what Codex writes, one after the other:
//
//     Fields(params, check).id("turnId").text("message").word("reason", {"highRisk"}, maybe);
//     TRY(check.outcome);
//
// The first fault stays. Codex learns new words over time, so one that isn't known is no fault: the first of them is
// noted.
namespace korvo::host::codex {

std::string_view textIn(const json::Value& object, std::string_view name); // empty when there is none

struct FieldCheck {
    Outcome outcome;
    std::string_view unknownField;
    std::string_view unknownWord;
};

enum class Presence : bool { needed, maybe };
using enum Presence;

using Words = std::initializer_list<std::string_view>;

class Fields {
public:
    static constexpr std::size_t mostEntries = 256;

    Fields(const json::Value& object, FieldCheck& check) : object_(object), check_(check) {}

    Fields& id(std::string_view name, Presence presence = needed);
    Fields& text(std::string_view name, Presence presence = needed);
    Fields& flag(std::string_view name, Presence presence = needed);
    Fields& integer(std::string_view name, Presence presence = needed);
    Fields& count(std::string_view name, Presence presence = needed); // not negative
    Fields& any(std::string_view name);
    Fields& word(std::string_view name, Words known, Presence presence = needed);
    Fields& strictWord(std::string_view name, Words known, Presence presence = needed); // `UnsupportedProviderVariant`

    // `check` is for what lies inside.
    Fields& object(std::string_view name, void (*check)(Fields&), Presence presence = needed);
    Fields& objects(std::string_view name, void (*check)(Fields&), Presence presence = needed);
    Fields& texts(std::string_view name, Presence presence = needed);
    Fields& ids(std::string_view name, Presence presence = needed);
    Fields& words(std::string_view name, Words known, Presence presence = needed);

    bool has(std::string_view name) const { return optionalMember(object_, name) != nullptr; }
    std::string_view textOf(std::string_view name) const { return textIn(object_, name); }
    Fields& fail(Error error);

private:
    const json::Value* member(std::string_view name, Presence presence);
    std::span<const json::Value> list(std::string_view name, Presence presence);
    void note(std::string_view name, std::string_view word, Words known);

    const json::Value object_;
    FieldCheck& check_;
};

} // namespace korvo::host::codex
