/*
 * Answers from the request, names and counts that callers hand in whether a session may start. The
 * checks that return an Outcome stop at the first refusal that applies, so the order of their
 * tests decides which error a client sees. The two name checks return a bool and leave the choice
 * of error to the caller.
 */
#include "host/provider/programs/SessionStartChecks.h"

#include "core/protocol/ErrorDetail.h"
#include "core/protocol/HostRequest.h"
#include "host/provider/AgentProtocol.h"

#include <algorithm>

namespace korvo::host {
namespace {

constexpr int deepestTree = 5;
constexpr int mostChildren = 16;

} // namespace

Outcome checkServed(ProviderKind kind, ErrorDetail& detail)
{
    if (protocolOf(kind).isServed)
        return {};
    if (kind == ProviderKind::Grok)
        return Error::GrokNotQualified;
    detail.kind = std::string(nameOf(kind));
    return Error::ProviderNotInThisBuild;
}

bool isReferenceName(std::string_view name)
{
    // The range '!' to '}' already shuts out spaces, control characters, '~' and bytes beyond
    // ASCII; the list adds the pattern characters inside it.
    const auto fits = [](char character) {
        return character >= '!' && character <= '}' && !std::string_view("*:?[\\^").contains(character);
    };
    return !name.empty() && name.size() <= 255 && name[0] != '-' && !name.contains("..") &&
           std::ranges::all_of(name, fits);
}

bool isChildName(std::string_view name)
{
    return !name.empty() && name.size() <= 32 &&
           name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_-") == std::string_view::npos;
}

Outcome checkPracticeStart(const HostRequest& request)
{
    if (!request.practice.value_or(false))
        return {};
    if (request.op != Method::SessionStart)
        return Error::PracticeResumeUnsupported;
    if (request.accountId || request.accountPool)
        return Error::PracticeAccountUnsupported;
    if (request.settings && *request.settings != ProviderSettings())
        return Error::UnsupportedProviderSettings;
    if (request.executable && request.arguments)
        return Error::InvalidArgument;
    if (request.provider != ProviderKind::Terminal && request.provider != practiceKind)
        return Error::UnsupportedProvider;
    return {};
}

Outcome checkChildCounts(const ChildCounts& counts)
{
    // The new child sits one level below its parent: a parent at depth 3 gets a child at 4, while
    // a parent at 4 would need 5 and is refused.
    if (counts.parentDepth + 1 >= deepestTree)
        return Error::AgentDepthLimit;
    if (counts.isNameTaken)
        return Error::AgentNameTaken;
    return counts.liveChildren >= mostChildren ? Outcome(Error::AgentChildLimit) : Outcome();
}

} // namespace korvo::host
