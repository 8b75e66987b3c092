#pragma once

#include "core/protocol/SessionMembers.h"

// `host.catalog`, as far as clients read it: the agent programs that a host offers, whether they are installed or not.
namespace korvo::protocol {

struct OfferedAgent {
    std::string id; // "claude", or what an ACP agent is called
    ProviderKind provider = ProviderKind::Acp;
    std::vector<std::string> arguments;
    std::optional<std::string> executable; // none: it isn't installed
};

constexpr auto members(Record<OfferedAgent>)
{
    return record(required("id", &OfferedAgent::id), required("provider", &OfferedAgent::provider),
                  optional("arguments", &OfferedAgent::arguments), optional("executable", &OfferedAgent::executable));
}

struct Catalogue {
    std::string home;
    std::vector<OfferedAgent> providers;
};

constexpr auto members(Record<Catalogue>)
{
    return record(required("home", &Catalogue::home), required("providers", &Catalogue::providers));
}

} // namespace korvo::protocol
