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
        place_ = std::max(runEnd(text_, place_, alphanumeric), place_ + 1);
    }
    return std::nullopt;
}

std::optional<Secret> SecretFinder::secretAt(std::size_t place)
{
    const bool beginsRun = is(alphanumeric, text_[place]) && (place == 0 || !is(alphanumeric, text_[place - 1]));
    if (beginsRun) {
        std::size_t end = hexNumberEnd(text_, place);
        if (end == 0)
            end = codes_.endAt(place);
        if (end != 0)
            return Secret{place, place, end};
    }
    if (const auto secret = findKeyBlock(text_, place))
        return secret;
    if (text_.substr(place).starts_with("://"))
        return findLinkCredentials(text_, place);
    if (!is(wordPart | base64Part, text_[place]) || (place != 0 && is(wordPart, text_[place - 1])))
        return std::nullopt;
    for (const auto find : {findAuthorization, findKnownToken, findNamedValue})
        if (const auto secret = find(text_, place))
            return secret;
    const std::size_t end = tokens_.endAt(place);
    return end == 0 ? std::nullopt : std::optional(Secret{place, place, end});
}

} // namespace korvo::core
