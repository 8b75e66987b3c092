/*
 * Lays out one request for shipping changes as a flat record: one required action and, beside it,
 * optional members for the actions together. `names` ties the enumerations to their words and
 * `members` ties the fields to theirs, so a new value or field needs an entry there too. The
 * record itself doesn't say which members belong to which action. Texts and lists are views and
 * own nothing.
 */
#pragma once

#include "base/Record.h"

// One step of a repository's changes on their way out: commit, push, pull request, merge.
namespace korvo::protocol {

enum class ShipAction : std::uint8_t { Commit, Push, CreatePullRequest, MergePullRequest, RerunChecks };

constexpr auto names(Enumeration<ShipAction>)
{
    return enumeration<ShipAction>({{"commit", ShipAction::Commit},
                                    {"push", ShipAction::Push},
                                    {"pr_create", ShipAction::CreatePullRequest},
                                    {"pr_merge", ShipAction::MergePullRequest},
                                    {"checks_rerun", ShipAction::RerunChecks}});
}

enum class MergeMethod : std::uint8_t { Merge, Squash, Rebase };

constexpr auto names(Enumeration<MergeMethod>)
{
    return enumeration<MergeMethod>(
        {{"merge", MergeMethod::Merge}, {"squash", MergeMethod::Squash}, {"rebase", MergeMethod::Rebase}});
}

struct RepositoryShipRequest {
    ShipAction action = ShipAction::Commit;
    std::optional<std::string_view> message;
    // A plain bool can't tell "left out" from "false"; where that matters, as with `method`, the
    // field is a std::optional.
    bool force = false;
    std::optional<std::string_view> title;
    std::optional<std::string_view> body;
    // Neither the array nor the characters belong to the request, so both must outlive it. No list
    // and an empty list are different states.
    std::optional<std::span<const std::string_view>> reviewers;
    bool draft = false;
    std::optional<std::string_view> base;
    // None stays distinct from Merge, so a request that names no method can be recognized.
    std::optional<MergeMethod> method;
    bool deleteBranch = false;
    std::optional<std::string_view> confirm;
    std::optional<std::string_view> head;
    std::optional<std::string_view> revision; // that the client saw last
    std::optional<std::span<const std::string_view>> paths;
};

constexpr auto members(Record<RepositoryShipRequest>)
{
    using Ship = RepositoryShipRequest;
    return record(required("action", &Ship::action), optional("message", &Ship::message),
                  optional("force", &Ship::force), optional("title", &Ship::title), optional("body", &Ship::body),
                  optional("reviewers", &Ship::reviewers, refusing(Accept::BytesAsText)),
                  optional("draft", &Ship::draft), optional("base", &Ship::base), optional("method", &Ship::method),
                  optional("delete_branch", &Ship::deleteBranch), optional("confirm", &Ship::confirm),
                  optional("head", &Ship::head), optional("revision", &Ship::revision),
                  optional("paths", &Ship::paths, refusing(Accept::BytesAsText)));
}

} // namespace korvo::protocol
