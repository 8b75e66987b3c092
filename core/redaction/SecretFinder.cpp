/*
 * Walks a text from left to right and asks the rules where a secret or its sign could begin. The
 * place reached is kept between calls, so a search goes on behind the last secret.
 */
#include "core/redaction/SecretFinder.h"

#include "core/redaction/SecretRules.h"

namespace korvo::core {

std::optional<Secret> SecretFinder::next(std::size_t end)
{
    while (place_ < std::min(end, text_.size())) {
        if (const auto secret = secretAt(place_)) {
            place_ = secret->end;
            return secret;
        }
        // No secret is looked for inside a run of letters and digits, so the rest of it is passed
        // at once; the + 1 moves on from other characters.
        place_ = std::max(runEnd(text_, place_, alphanumeric), place_ + 1);
    }
    return std::nullopt;
}

std::optional<Secret> SecretFinder::secretAt(std::size_t place)
{
    const char character = text_[place];
    if (character == ':')
        return text_.substr(place).starts_with("://") ? findLinkCredentials(text_, place) : std::nullopt;
    if (!is(wordPart | base64Part, character))
        return std::nullopt;

    const char before = place == 0 ? ' ' : text_[place - 1];
    if (is(alphanumeric, character) && !is(alphanumeric, before)) {
        std::size_t end = hexNumberEnd(text_, place);
        if (end == 0)
            end = codes_.endAt(place);
        if (end != 0)
            return Secret{place, place, end};
    }
    // Asked before the next check, which would turn down hyphens that stand right behind a word.
    if (character == '-')
        if (const auto secret = findKeyBlock(text_, place))
            return secret;
    if (is(wordPart, before))
        return std::nullopt;
    if (is(wordPart, character))
        for (const auto find : {findAuthorization, findKnownToken, findNamedValue})
            if (const auto secret = find(text_, place))
                return secret;
    const std::size_t end = tokens_.endAt(place);
    return end == 0 ? std::nullopt : std::optional(Secret{place, place, end});
}

} // namespace korvo::core
