/*
 * Holds the texts of all languages in tables built at compile time and puts values into them. Each
 * table is made from one .inc file, and a text is found by two indexes, the language and the
 * message, without any search. That works only while both orders agree with their enumerations;
 * for the messages the compiler checks it. `say` then copies the text and replaces its numbered
 * places.
 */
#include "host/entry/Texts.h"

#include <cassert>

namespace korvo::host {
namespace {

struct Entry {
    Message message;
    std::string_view text;
};
using Table = std::array<Entry, messageCount>;

// Turns a line of an .inc file into an entry of the table; the header expands the English file
// with another `TEXT` to get the names of `Message`.
#define TEXT(name, text) Entry{Message::name, text},
constexpr Table german = {
#include "host/entry/texts/German.inc"
};
constexpr Table english = {
#include "host/entry/texts/English.inc"
};
constexpr Table spanish = {
#include "host/entry/texts/Spanish.inc"
};
constexpr Table french = {
#include "host/entry/texts/French.inc"
};
constexpr Table italian = {
#include "host/entry/texts/Italian.inc"
};
constexpr Table japanese = {
#include "host/entry/texts/Japanese.inc"
};
constexpr Table korean = {
#include "host/entry/texts/Korean.inc"
};
constexpr Table portuguese = {
#include "host/entry/texts/Portuguese.inc"
};
constexpr Table simplifiedChinese = {
#include "host/entry/texts/SimplifiedChinese.inc"
};
constexpr Table traditionalChinese = {
#include "host/entry/texts/TraditionalChinese.inc"
};
#undef TEXT

// The value of a `Language` is the index here, so a new language has to stand at the same position
// in both.
constexpr std::array<const Table*, languageCount> tables = {
    &german,   &english, &spanish,    &french,            &italian,
    &japanese, &korean,  &portuguese, &simplifiedChinese, &traditionalChinese,
};

// A text that is missing, or not in its place, stops the compiler.
constexpr bool eachInItsPlace()
{
    for (const Table* table : tables)
        for (std::size_t place = 0; place < messageCount; ++place)
            if (static_cast<std::size_t>((*table)[place].message) != place || (*table)[place].text.empty())
                return false;
    return true;
}
static_assert(eachInItsPlace());

// One digit only, so a text can refer to the values 0 to 9.
constexpr std::size_t placeLength = 4; // of "{0s}"

} // namespace

std::string_view Texts::operator[](Message message) const
{
    return (*tables[static_cast<std::size_t>(language_)])[static_cast<std::size_t>(message)].text;
}

std::string Texts::say(Message message, std::initializer_list<Value> values) const
{
    std::string said;
    std::string_view rest = (*this)[message];
    // With the values "/a" and "/b", the text "in {1s}." gives "in ", then value 1, "/b"; 3 + 4
    // characters are dropped, and the remaining "." is added in the next round, which finds no
    // place and returns.
    while (true) {
        const std::size_t open = rest.find('{');
        said += rest.substr(0, open);
        if (open == std::string_view::npos)
            return said;
        const auto value = static_cast<std::size_t>(rest[open + 1] - '0');
        assert(value < values.size());
        said += (values.begin() + value)->text;
        rest.remove_prefix(open + placeLength);
    }
}

} // namespace korvo::host
