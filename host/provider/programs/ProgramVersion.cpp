/*
 * Reads the version out of a program's output and judges it against a policy. `reportedVersion`
 * trims the output, strips the wording of that kind of program and accepts what is left if it
 * looks like a version. `judgeVersion` then compares it with the reviewed versions, first as text
 * and then as three numbers. The views returned here point into the caller's text, which must
 * outlive them.
 */
#include "host/provider/programs/ProgramVersion.h"

#include <algorithm>
#include <charconv>

namespace korvo::host {
namespace {

constexpr std::size_t longestVersion = 40;

std::string_view trimmed(std::string_view text)
{
    constexpr std::string_view blanks = " \r\n\t";
    const std::size_t begin = text.find_first_not_of(blanks);
    // Text of blanks alone ends here, as `substr` would throw for this position. Past this point a
    // last character exists too: " 1.2 \n" begins at 1 and ends at 3, which gives three
    // characters.
    if (begin == std::string_view::npos)
        return {};
    return text.substr(begin, text.find_last_not_of(blanks) - begin + 1);
}

// Leaves the text untouched when the prefix isn't there, so several attempts can be chained with
// `||` and the first match ends the chain.
bool dropPrefix(std::string_view& text, std::string_view prefix)
{
    if (!text.starts_with(prefix))
        return false;
    text.remove_prefix(prefix.size());
    return true;
}

bool dropSuffix(std::string_view& text, std::string_view suffix)
{
    if (!text.ends_with(suffix))
        return false;
    text.remove_suffix(suffix.size());
    return true;
}

// Takes away what the program says around its version. False when it isn't how this program speaks.
bool unwrap(ProviderKind kind, std::string_view& text)
{
    switch (kind) {
    case ProviderKind::Claude:
        return dropSuffix(text, " (Claude Code)");
    case ProviderKind::Codex:
        return dropPrefix(text, "codex-cli ");
    // The longer prefix has to come first: "opencode " tried before "opencode v" would match
    // "opencode v1.18.34" and leave the "v" in place. A bare number is fine as well, so the
    // outcome of the chain is ignored.
    case ProviderKind::Opencode:
        (void)(dropPrefix(text, "opencode v") || dropPrefix(text, "opencode ") || dropPrefix(text, "v"));
        return true;
    case ProviderKind::Grok:
        return false;
    case ProviderKind::Terminal:
    case ProviderKind::Acp:
        break;
    }
    return true;
}

std::optional<std::uint32_t> versionPart(std::string_view digits)
{
    std::uint32_t number = 0;
    const char* const end = digits.data() + digits.size();
    const auto read = std::from_chars(digits.data(), end, number);
    // Nine digits always fit 32 bits, 999,999,999 being the largest. Empty text fails in
    // `from_chars`, "1a" stops before the end, and "01" is refused while "0" is a number.
    if (digits.size() > 9 || (digits.size() > 1 && digits[0] == '0') || read.ec != std::errc() || read.ptr != end)
        return std::nullopt;
    return number;
}

bool isAllowed(NewerVersions newer, bool sameMajor, bool sameMinor)
{
    return (newer == NewerVersions::SameMajor && sameMajor) ||
           (newer == NewerVersions::SameMinor && sameMajor && sameMinor);
}

} // namespace

std::optional<std::string_view> reportedVersion(ProviderKind kind, std::string_view output)
{
    std::string_view text = trimmed(output);
    // Unwrapping comes before the check of characters, since the wording itself contains letters.
    // What remains of "1.18.34-beta" fails on its letters.
    if (!unwrap(kind, text) || text.empty() || text.size() > longestVersion ||
        text.find_first_not_of("0123456789-.") != std::string_view::npos)
        return std::nullopt;
    return text;
}

std::string_view withoutReleasePrefix(std::string_view version)
{
    (void)(dropPrefix(version, "rust-v") || dropPrefix(version, "v"));
    return version;
}

std::optional<std::array<std::uint32_t, 3>> parseVersionTriple(std::string_view text)
{
    std::array<std::uint32_t, 3> triple{};
    for (std::size_t place = 0; place < triple.size(); ++place) {
        const std::size_t dot = place + 1 < triple.size() ? text.find('.') : text.size();
        if (dot == std::string_view::npos)
            return std::nullopt;
        const auto part = versionPart(text.substr(0, dot));
        if (!part)
            return std::nullopt;
        triple[place] = *part;
        // After the last part `dot` is the size of the text, and removing one character more than
        // there is would be undefined.
        text.remove_prefix(std::min(dot + 1, text.size()));
    }
    return triple;
}

VersionVerdict judgeVersion(const VersionPolicy& policy, std::string_view reported)
{
    const std::string_view reviewed = withoutReleasePrefix(policy.reviewed);
    const auto same = [&](std::string_view version) { return withoutReleasePrefix(version) == reported; };
    // Equality as text comes first, so an older version that was also reviewed qualifies before
    // the comparison of numbers could call it older.
    if (reported == reviewed || std::ranges::any_of(policy.alsoReviewed, same))
        return {.qualification = Qualification::Qualified};

    const auto own = parseVersionTriple(reported);
    const auto known = parseVersionTriple(reviewed);
    // A version such as "2.1.303-1" passes as reported text but has no three plain numbers, so it
    // is unrecognized instead of newer.
    if (!own || !known || *own == *known)
        return {.refusal = VersionRefusal::Unrecognized};
    const bool sameMajor = (*own)[0] == (*known)[0];
    const bool sameMinor = (*own)[1] == (*known)[1];
    // Arrays compare major, then minor, then patch. Against a reviewed 2.1.303, 2.0.9 is older,
    // but 1.9.9 has another major number and is out of range.
    if (*own < *known)
        return {.refusal = sameMajor ? VersionRefusal::Older : VersionRefusal::OutOfRange};
    // With `SameMinor` and a reviewed 2.1.303, 2.1.358 may run unqualified and 2.2.0 may not;
    // `SameMajor` would let both through.
    if (isAllowed(policy.newer, sameMajor, sameMinor))
        return {.qualification = Qualification::Unqualified};
    return {.refusal = VersionRefusal::OutOfRange};
}

Error refusalError(VersionRefusal refusal)
{
    switch (refusal) {
    case VersionRefusal::Older:
        return Error::ProviderVersionOlder;
    case VersionRefusal::OutOfRange:
        return Error::ProviderVersionOutOfRange;
    case VersionRefusal::Unrecognized:
        return Error::ProviderVersionUnavailable;
    case VersionRefusal::Conformance:
        break;
    }
    return Error::ProviderConformanceFailed;
}

} // namespace korvo::host
