#pragma once

#include "host/entry/Language.h"

#include <concepts>
#include <initializer_list>
#include <string>

// What the host says to people, in ten languages. The texts themselves lie in texts/, a file for each language;
// texts/English.inc names them.
//
//     const Texts texts(languageOfEnvironment());
//     texts.say(Message::diskFull, {path});
namespace korvo::host {

enum class Message : std::uint8_t {
#define TEXT(name, text) name,
#include "host/entry/texts/English.inc"
#undef TEXT
};
inline constexpr std::size_t messageCount = 65;

class Texts {
public:
    struct Value {
        std::string text;

        Value(const std::convertible_to<std::string_view> auto& value) : text(std::string_view(value)) {}
        Value(std::integral auto number) : text(std::to_string(number)) {}
    };

    explicit Texts(Language language) : language_(language) {}

    // As it stands in the list, with its places for values.
    std::string_view operator[](Message message) const;

    std::string say(Message message, std::initializer_list<Value> values = {}) const;

private:
    Language language_;
};

} // namespace korvo::host
