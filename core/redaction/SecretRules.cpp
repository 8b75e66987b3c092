/*
 * Decides whether a secret stands at one given place of a text, and where it ends. The rules are
 * free functions without state that look ahead from that place and give 0 or nothing when they
 * don't hold; moving through the text is the caller's part. The rule for named values is the
 * longest: it reads a name, finds the start of a value behind it, checks the name against a table,
 * and finds the value's end by the quote it opened with.
 */
#include "core/redaction/SecretRules.h"

#include "base/Text.h"

#include <algorithm>

namespace korvo::core {
namespace {

using namespace std::string_view_literals;

constexpr std::string_view hyphens = "-----";
constexpr std::size_t shortestTokenRest = 12;
// Bounds the look ahead for an @, so a text full of :// costs no more than 256 bytes for each of
// them.
constexpr std::size_t longestAuthority = 256;

constexpr std::string_view tokenBeginnings[] = {
    "sk-",                                   // API keys of language models
    "sk_live_", "sk_test_", "rk_live_", "pk_live_", // payments
    "ghp_", "gho_", "ghu_", "ghs_", "ghr_", "github_pat_", "glpat-", // source code
    "xoxb-", "xoxp-", "xoxa-", "xoxs-", "xoxe.", "xoxe-", "xapp-", // chat
    "AKIA", "ASIA", "AIza", "ya29.",         // clouds
    "eyJ",                                   // JSON Web Tokens
    "npm_", "pypi-", "hf_",                  // packages and models
    "shpat_", "sq0atp-", "SG.", "dop_v1_", "whsec_",
};
// A missing comma would join two beginnings into one without an error; the count notices that.
static_assert(std::size(tokenBeginnings) == 32);

// One look-up by the first letter can spare findKnownToken the walk over the list. The index is
// cast to unsigned, or a byte above 127 could become a negative one.
constexpr auto beginsToken = [] {
    std::array<bool, 256> letters{};
    for (const std::string_view beginning : tokenBeginnings)
        letters[static_cast<unsigned char>(beginning[0])] = true;
    return letters;
}();

bool beginsWithWord(std::string_view text, std::string_view word)
{
    return equalsIgnoringCase(text.substr(0, word.size()), word);
}

std::size_t skip(std::string_view text, std::size_t place, std::string_view characters)
{
    return std::min(text.find_first_not_of(characters, place), text.size());
}

std::size_t endBefore(std::string_view text, std::size_t place, std::string_view characters)
{
    return std::min(text.find_first_of(characters, place), text.size());
}

// ---- Names of secrets -----------------------------------------------------------------------------------------------

enum class Boundary : std::uint8_t { WholeName, Word, Any };

struct SecretName {
    std::string_view name;
    Boundary boundary; // what the name may be the end of
};

// Entries are in lower case without - or _. findEnding lowers letters and passes over marks only
// in the name it is given, so an entry `api-key` would miss `apiKey`.
constexpr SecretName secretNames[] = {
    {"authorization", Boundary::WholeName}, {"proxyauthorization", Boundary::WholeName},
    {"cookie", Boundary::WholeName},        {"setcookie", Boundary::WholeName},
    {"password", Boundary::Any},            {"passwd", Boundary::Any},
    {"passphrase", Boundary::Any},          {"secret", Boundary::Word},
    {"token", Boundary::Word},              {"apikey", Boundary::Word},
    {"accesskey", Boundary::Word},          {"privatekey", Boundary::Word},
    {"secretkey", Boundary::Word},          {"sessionkey", Boundary::Word},
    {"credential", Boundary::Word},         {"credentials", Boundary::Word},
};

// Where the end of `name` begins that reads like `ending` when case, - and _ don't count; npos when it doesn't.
std::size_t findEnding(std::string_view name, std::string_view ending)
{
    // Compares from the back. For API_KEY and `apikey`, the Y, E and K match, the _ is passed
    // over, and I, P and A lead to place 0. A mark behind the ending isn't passed over, so
    // `token_` doesn't end in `token`.
    std::size_t place = name.size();
    for (std::size_t left = ending.size(); left != 0;) {
        if (place == 0)
            return name.npos;
        const char character = lowered(name[--place]);
        if (character == ending[left - 1])
            --left;
        else if (!is(wordMark, character) || left == ending.size())
            return name.npos;
    }
    return place;
}

// accessToken, ACCESS_TOKEN and HTTPToken end in a word of their own; mytoken and MYTOKEN don't.
bool beginsWord(std::string_view name, std::size_t place)
{
    if (place == 0 || is(wordMark, name[place - 1]))
        return true;
    if (!is(upperCase, name[place]))
        return false;
    return !is(upperCase, name[place - 1]) || (place + 1 < name.size() && is(lowerCase, name[place + 1]));
}

bool namesSecret(std::string_view name)
{
    name.remove_prefix(std::min(name.find_first_not_of('-'), name.size()));
    return std::ranges::any_of(secretNames, [&](const SecretName& secret) {
        const std::size_t place = findEnding(name, secret.name);
        if (place == name.npos)
            return false;
        switch (secret.boundary) {
        case Boundary::WholeName:
            // Only marks may stand before the ending: `Set-Cookie` passes by its own entry,
            // `mycookie` doesn't.
            return std::ranges::none_of(name.substr(0, place), [](char character) { return !is(wordMark, character); });
        case Boundary::Word:
            return beginsWord(name, place);
        case Boundary::Any:
            return true;
        }
        return false;
    });
}

// ---- Values ---------------------------------------------------------------------------------------------------------

enum class Quote : std::uint8_t { None, Single, Double, Escaped };

// `place` is behind an opening quote, and `quote` says what closes the value. Only a bare value
// behind a colon sets `afterColon`, by which findNamedValue tells literals such as null from
// secrets.
struct ValueStart {
    std::size_t place;
    Quote quote;
    bool afterColon;
};

// In prose, "the password: …" names a thing. A key stands at the start of a line or behind punctuation.
bool standsLikeKey(std::string_view text, std::size_t place)
{
    const std::size_t before = text.substr(0, place).find_last_not_of(" \t");
    return before == text.npos || "\n\r\"'(,/;[\\{"sv.contains(text[before]);
}

// True for password and Password, which prose uses too, but not for apiKey, DB_PASSWORD or
// --token. The name must not be empty.
bool isPlainWord(std::string_view name)
{
    return is(letter, name[0]) &&
           std::ranges::all_of(name.substr(1), [](char character) { return is(lowerCase, character); });
}

// `--token x`: exactly one blank, and no other option behind it.
bool isOptionWithValue(std::string_view text, std::size_t begin, std::size_t end, std::size_t value)
{
    return text.substr(begin).starts_with("--") && value == end + 1 && " \t"sv.contains(text[end]) &&
           !"\n\v\f\r"sv.contains(text[value]) && !text.substr(value).starts_with("--");
}

std::optional<ValueStart> findValue(std::string_view text, std::size_t nameBegin, std::size_t nameEnd)
{
    std::size_t place = nameEnd;
    if (place < text.size() && (text[place] == '"' || text[place] == '\''))
        ++place;
    else if (text.substr(place).starts_with("\\\""))
        place += 2;
    place = skip(text, place, " \t");
    if (place == text.size())
        return std::nullopt;

    const char separator = text[place];
    if (separator == ':' || separator == '=') {
        place = skip(text, place + 1, " \t");
        // A value may stand on the line below its name, but only behind a colon and after a single
        // line break.
        if (separator == ':' && text.substr(place).starts_with('\n'))
            place = skip(text, place + 1, " \t");
    } else if (!isOptionWithValue(text, nameBegin, nameEnd, place)) {
        return std::nullopt;
    }

    // Quotes are looked at before the prose check, so `the password: "x"` counts while `the
    // password: x` doesn't.
    const std::string_view rest = text.substr(place);
    if (rest.starts_with('"'))
        return ValueStart{place + 1, Quote::Double, false};
    if (rest.starts_with('\''))
        return ValueStart{place + 1, Quote::Single, false};
    if (rest.starts_with("\\\""))
        return ValueStart{place + 2, Quote::Escaped, false};
    if (separator == ':' && isPlainWord(text.substr(nameBegin, nameEnd - nameBegin)) && !standsLikeKey(text, nameBegin))
        return std::nullopt;
    return ValueStart{place, Quote::None, separator == ':'};
}

std::size_t quotedEnd(std::string_view text, std::size_t place, char quote)
{
    // A backslash takes the next character along: in `a\"b"` the quote at 2 is passed and the one
    // at 4 ends the value. An open value ends at a line break or with the text, which the step
    // behind a last backslash may overshoot.
    const char ends[] = {quote, '\n', '\\'};
    for (;; place += 2) {
        place = endBefore(text, place, {ends, 3});
        if (place >= text.size() || text[place] != '\\')
            return std::min(place, text.size());
    }
}

std::size_t valueEnd(std::string_view text, const ValueStart& value)
{
    switch (value.quote) {
    case Quote::None:
        // The & ends a value inside a query, so `password=x&page=2` loses only the x.
        return endBefore(text, value.place, " \t\n\v\f\r\"&',;\\}");
    case Quote::Single:
        return quotedEnd(text, value.place, '\'');
    case Quote::Double:
        return quotedEnd(text, value.place, '"');
    case Quote::Escaped:
        const std::size_t line = endBefore(text, value.place, "\n");
        return std::min(text.substr(0, line).find("\\\"", value.place), line);
    }
    return value.place;
}

} // namespace

std::size_t hexNumberEnd(std::string_view text, std::size_t begin)
{
    // A match ends at 32 or later, so 0 is free to mean none. The digits must fill the run to its
    // end: a g right behind them turns the number down.
    const std::size_t end = runEnd(text, begin, hexDigit);
    const bool isWhole = end == text.size() || !is(alphanumeric, text[end]);
    return isWhole && end - begin >= 32 && end - begin != 40 ? end : 0;
}

std::optional<Secret> findKeyBlock(std::string_view text, std::size_t place)
{
    if (text[place] != '-' || !beginsWithWord(text.substr(place), "-----begin "))
        return std::nullopt;
    // Without a closing line all the rest counts, as a block cut short can still hold key
    // material. The search for the last hyphens starts 5 further on, or it would find those in
    // front of END.
    const std::size_t closing = text.find("-----END ", place);
    const std::size_t end = closing == text.npos ? text.npos : text.find(hyphens, closing + hyphens.size());
    return Secret{place, place, end == text.npos ? text.size() : end + hyphens.size()};
}

std::optional<Secret> findLinkCredentials(std::string_view text, std::size_t place)
{
    const std::size_t begin = place + 3;
    const std::string_view rest = text.substr(begin, longestAuthority);
    const std::string_view authority = rest.substr(0, rest.find_first_of(" \t\n\"#'/?\\"));
    // The last @ divides, since a password may hold one: in ://me:p@x@host it stands 6 behind the
    // start, and me:p@x is the secret. A name alone, as in ://git@host, is none.
    const std::size_t at = authority.rfind('@');
    if (at == authority.npos || !authority.substr(0, at).contains(':'))
        return std::nullopt;
    return Secret{place, begin, begin + at};
}

std::optional<Secret> findAuthorization(std::string_view text, std::size_t place)
{
    if (lowered(text[place]) != 'b')
        return std::nullopt;
    const std::string_view rest = text.substr(place);
    const std::size_t scheme = beginsWithWord(rest, "bearer ") ? 7 : beginsWithWord(rest, "basic ") ? 6 : 0;
    if (scheme == 0)
        return std::nullopt;
    const std::size_t begin = place + scheme;
    const std::size_t end = runEnd(text, begin, credentialPart);
    const std::string_view credential = text.substr(begin, end - begin);
    const auto isUnlikeProse = [](char character) { return is(digit, character) || character == '='; };
    // From 20 characters on, anything counts. From 8 on it takes a digit, an = or a capital behind
    // the first letter: `Basic Authentication` has its only capital in front and is left alone,
    // `Bearer abcdefgh1` has a digit.
    const bool isSecret = credential.size() >= 20 ||
                          (credential.size() >= 8 && (std::ranges::any_of(credential, isUnlikeProse) ||
                                                      std::ranges::any_of(credential.substr(1), [](char character) {
                                                          return is(upperCase, character);
                                                      })));
    return isSecret ? std::optional(Secret{place, begin, end}) : std::nullopt;
}

std::optional<Secret> findKnownToken(std::string_view text, std::size_t place)
{
    if (!beginsToken[static_cast<unsigned char>(text[place])])
        return std::nullopt;
    for (const std::string_view beginning : tokenBeginnings) {
        if (beginning[0] != text[place] || !text.substr(place).starts_with(beginning))
            continue;
        const std::size_t rest = place + beginning.size();
        const std::size_t end = runEnd(text, rest, credentialPart);
        if (end - rest >= shortestTokenRest)
            return Secret{place, place, end};
    }
    return std::nullopt;
}

std::optional<Secret> findNamedValue(std::string_view text, std::size_t place)
{
    const std::size_t nameEnd = runEnd(text, place, wordPart);
    if (!is(letter, text[nameEnd - 1])) // as all names end
        return std::nullopt;
    auto value = findValue(text, place, nameEnd);
    if (!value || !namesSecret(text.substr(place, nameEnd - place)))
        return std::nullopt;
    // A bare value ends at a blank, so of `Authorization: Bearer abc` only the scheme would be
    // hidden and abc left. Passing the scheme also clears `afterColon`.
    for (const std::string_view scheme : {"bearer ", "basic ", "token "})
        if (beginsWithWord(text.substr(value->place), scheme))
            *value = {value->place + scheme.size(), value->quote, false};
    const std::size_t end = valueEnd(text, *value);
    const std::string_view secret = text.substr(value->place, end - value->place);
    // Bare literals behind a colon hold nothing to hide; behind = or in quotes the same words
    // count as secrets.
    if (secret.empty() || (value->afterColon && (secret == "true" || secret == "false" || secret == "null")))
        return std::nullopt;
    return Secret{place, value->place, end};
}

} // namespace korvo::core
