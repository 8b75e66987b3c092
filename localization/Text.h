#pragma once

#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// What lies behind the functions that the build makes from texts/TOPIC.txt, which is what others call:
//
//     #include "localization/texts/workspace.h"
//     texts::unknownPane();
//
// Who shows all texts to another language goes through `allTexts` and `say`.
namespace korvo {

// Instead of the text, for numbers of these categories: "one", or "one other" for two numbers.
struct PluralForm {
    std::string_view categories;
    std::string_view text;
};

struct Wording {
    std::string_view text; // with %@ and %lld, in a translation also with numbers: %2$@
    std::span<const PluralForm> forms;
};

struct Text {
    std::string_view name;
    std::string_view key;
    std::string_view arguments; // "@" for each text, "d" for each number
    Wording english;
};

class TextValue {
public:
    TextValue(const std::convertible_to<std::string_view> auto& text) : text_(text) {}
    TextValue(std::integral auto number) : number_(static_cast<std::int64_t>(number)), isNumber_(true) {}

    bool isNumber() const { return isNumber_; }
    std::int64_t number() const { return number_; }
    void appendTo(std::string& to) const;

private:
    std::string_view text_;
    std::int64_t number_ = 0;
    bool isNumber_ = false;
};

// In the language that the calling thread speaks (localization/Language.h).
std::string say(const Text& text, std::span<const TextValue> values = {});

std::vector<std::span<const Text>> allTexts(); // topic by topic

} // namespace korvo
