/*
 * Answers yes or no about a request's parsed input, on top of two helpers that treat an absent
 * member, one of another type and, for `hasText`, an empty one alike. Nothing here reports an
 * error: input of an unexpected shape just fails the question.
 */
#include "host/ingest/requests/RequestInput.h"

#include "host/provider/AgentProtocol.h"

#include <algorithm>

namespace korvo::host {
namespace {

bool hasText(const json::Value& object, std::string_view name)
{
    return !textAt(object, name).value_or("").empty();
}

bool isFilledArray(const json::Value* value)
{
    return value && !value->elements().empty();
}

bool isCodexChange(const json::Value& change)
{
    const json::Value* const kind = change.find("kind");
    const auto type = kind ? textAt(*kind, "type") : std::nullopt;
    // The diff has to be text but may be empty; the path may not.
    return hasText(change, "path") && textAt(change, "diff") && (type == "add" || type == "delete" || type == "update");
}

} // namespace

std::optional<std::string_view> textAt(const json::Value& object, std::string_view name)
{
    const json::Value* const member = object.find(name);
    return member ? member->string() : std::nullopt;
}

bool hasReviewableInput(AgentKind agent, const json::Value& input)
{
    // An empty object shows nothing, whatever the agent's protocol says.
    return !input.members().empty() && protocolOf(agent).showsRequest(input);
}

bool isExactCommandInput(const json::Value& input, std::string_view command)
{
    const auto isPrintable = [](char character) { return character >= ' ' && character <= '~'; };
    // Besides the command only a textual description may be there. An additional `cwd`, for
    // instance, makes three members where two are expected, and the answer is no.
    const std::size_t told = textAt(input, "description") ? 2 : 1;
    // Printable ASCII alone leaves out line breaks and control characters, which could make the
    // shown command differ from the one that runs.
    return !command.empty() && command.size() <= 160 && std::ranges::all_of(command, isPrintable) &&
           input.members().size() == told && textAt(input, "command") == command;
}

bool offersAccept(const json::Value& input)
{
    const json::Value* const decisions = input.find("availableDecisions");
    const auto isAccept = [](const json::Value& decision) { return decision.string() == "accept"; };
    // Without a list accepting counts as offered; an empty list offers nothing.
    return !decisions || std::ranges::any_of(decisions->elements(), isAccept);
}

bool hasNetworkTarget(const json::Value& input)
{
    const json::Value* const target = input.find("networkApprovalContext");
    return target && hasText(*target, "host") && hasText(*target, "protocol");
}

bool hasCommandAndCwd(const json::Value& input)
{
    return hasText(input, "command") && hasText(input, "cwd");
}

bool validCodexChanges(const json::Value& item)
{
    const json::Value* const changes = item.find("changes");
    // `all_of` holds for an empty list, so that has to be ruled out first.
    return isFilledArray(changes) && std::ranges::all_of(changes->elements(), isCodexChange);
}

} // namespace korvo::host
