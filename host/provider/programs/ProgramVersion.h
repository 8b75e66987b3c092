#pragma once

#include "core/protocol/SessionMembers.h"

#include <optional>
#include <span>
#include <string_view>

// Which version an agent program says it has, and what the host makes of it. Nothing here runs a program.
namespace korvo::host {

using namespace protocol;

// Which versions newer than the reviewed one may run, once they have passed their conformance check.
enum class NewerVersions : std::uint8_t { Refused, SameMinor, SameMajor };

constexpr auto names(Enumeration<NewerVersions>)
{
    return enumeration<NewerVersions>({{"refused", NewerVersions::Refused},
                                       {"same_minor", NewerVersions::SameMinor},
                                       {"same_major", NewerVersions::SameMajor}});
}

struct VersionPolicy {
    std::string_view reviewed; // as released, perhaps "rust-v0.165.0"
    std::span<const std::string_view> alsoReviewed;
    NewerVersions newer = NewerVersions::Refused;
};

enum class Qualification : std::uint8_t { Qualified, Unqualified };

constexpr auto names(Enumeration<Qualification>)
{
    return enumeration<Qualification>(
        {{"qualified", Qualification::Qualified}, {"unqualified", Qualification::Unqualified}});
}

// Why a program may not run. The first three come from its version, the last from how it behaved.
enum class VersionRefusal : std::uint8_t { Older, OutOfRange, Unrecognized, Conformance };

constexpr auto names(Enumeration<VersionRefusal>)
{
    return enumeration<VersionRefusal>({{"older", VersionRefusal::Older},
                                        {"out_of_range", VersionRefusal::OutOfRange},
                                        {"unrecognized", VersionRefusal::Unrecognized},
                                        {"conformance", VersionRefusal::Conformance}});
}

// Either a qualification or a refusal.
struct VersionVerdict {
    std::optional<Qualification> qualification;
    std::optional<VersionRefusal> refusal;

    friend bool operator==(const VersionVerdict&, const VersionVerdict&) = default;
};

// The version in what the program printed for "--version": 1 to 40 digits, dots and hyphens.
std::optional<std::string_view> reportedVersion(ProviderKind kind, std::string_view output);

// Releases are tagged "rust-v0.165.0" or "v1.18.34", while the programs name the bare number.
std::string_view withoutReleasePrefix(std::string_view version);

VersionVerdict judgeVersion(const VersionPolicy& policy, std::string_view reported);

// What starting a refused program fails with.
Error refusalError(VersionRefusal refusal);

// Major, minor and patch: three plain numbers of at most nine digits.
std::optional<std::array<std::uint32_t, 3>> parseVersionTriple(std::string_view text);

} // namespace korvo::host
