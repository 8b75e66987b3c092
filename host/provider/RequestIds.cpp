#include "host/provider/RequestIds.h"

#include "host/provider/Members.h"

namespace korvo::host {
namespace {

struct Id {
    std::string_view text;
    HostRequest request;
};

constexpr Id fixedIds[]{
    {initializeId, HostRequest::Initialize},
    {"korvo-account-read-v1", HostRequest::AccountRead},
    {"korvo-account-limits-v1", HostRequest::AccountLimits},
    {"korvo-skills-roots-v1", HostRequest::SkillsRoots},
    {sessionNewId, HostRequest::SessionNew},
    {sessionLoadId, HostRequest::SessionLoad},
};

constexpr Id prefixes[]{
    {"korvo-steer-", HostRequest::Steer},
    {"korvo-prompt-", HostRequest::Prompt},
    {"korvo-interrupt-", HostRequest::Interrupt},
    {"korvo-permission-", HostRequest::Permission},
};

} // namespace

HostRequest classifyRequestId(std::string_view id)
{
    for (const Id& fixed : fixedIds)
        if (id == fixed.text)
            return fixed.request;
    for (const Id& prefix : prefixes)
        if (id.starts_with(prefix.text))
            return prefix.request;
    return HostRequest::Other;
}

std::optional<std::string_view> requestIdSuffix(std::string_view id)
{
    for (const Id& prefix : prefixes)
        if (id.starts_with(prefix.text))
            return id.substr(prefix.text.size());
    return std::nullopt;
}

Result<std::string_view> providerRequestKey(const json::Value& id, Arena& arena)
{
    if (id.integer())
        return arena.copy(fmt::format("n:{}", *id.integer()));
    const auto text = id.string();
    if (!text)
        return Error::InvalidIdentifier;
    // With its prefix the key is an identifier too, and clients read none beyond 256 bytes.
    return checkIdentifier(TRY(arena.copy(fmt::format("s:{}", TRY(checkIdentifier(*text))))));
}

} // namespace korvo::host
