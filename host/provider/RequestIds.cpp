#include "host/provider/RequestIds.h"

#include "host/provider/AgentLine.h"

namespace korvo::host {
namespace {

struct Id {
    std::string_view text;
    RequestToAgent request;
};

constexpr Id fixedIds[]{
    {initializeId, RequestToAgent::Initialize},
    {"korvo-account-read-v1", RequestToAgent::AccountRead},
    {"korvo-account-limits-v1", RequestToAgent::AccountLimits},
    {"korvo-skills-roots-v1", RequestToAgent::SkillsRoots},
    {sessionNewId, RequestToAgent::SessionNew},
    {sessionLoadId, RequestToAgent::SessionLoad},
};

constexpr Id prefixes[]{
    {"korvo-steer-", RequestToAgent::Steer},
    {"korvo-prompt-", RequestToAgent::Prompt},
    {"korvo-interrupt-", RequestToAgent::Interrupt},
    {"korvo-permission-", RequestToAgent::Permission},
};

} // namespace

RequestToAgent classifyRequestId(std::string_view id)
{
    for (const Id& fixed : fixedIds)
        if (id == fixed.text)
            return fixed.request;
    for (const Id& prefix : prefixes)
        if (id.starts_with(prefix.text))
            return prefix.request;
    return RequestToAgent::Other;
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

Result<JsonRpcId> readRequestKey(std::string_view key)
{
    if (key.starts_with("s:")) {
        TRY(checkSentId(key.substr(2)));
        return key.substr(2);
    }
    std::int64_t number = 0;
    const char* const end = key.data() + key.size();
    if (!key.starts_with("n:") || std::from_chars(key.data() + 2, end, number) != std::from_chars_result{end, {}})
        return Error::InvalidIdentifier;
    return number;
}

void writeRequestId(json::Writer& writer, const JsonRpcId& id)
{
    std::visit([&](auto value) { writer.member("id", value); }, id);
}

} // namespace korvo::host
