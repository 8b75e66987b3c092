/*
 * Looks up the digests that were approved for a repository's hooks, under a meta key made from the
 * repository; without an entry none is approved.
 */
#include "host/session/WorktreeHookApproval.h"

#include "base/Arena.h"
#include "base/JsonRecord.h"
#include "host/store/Meta.h"

namespace korvo::host {

std::string worktreeHookApprovalKey(std::string_view repository)
{
    return fmt::format("worktree-hooks/v1/{}", repository);
}

Result<WorktreeHookApproval> readWorktreeHookApproval(Store& store, std::string_view repository)
{
    const auto stored = TRY(readMetaText(store, worktreeHookApprovalKey(repository)));
    if (!stored)
        return WorktreeHookApproval();
    Arena arena;
    // The record's strings own their text, so it may outlive both the arena and `stored`.
    return json::read<WorktreeHookApproval>(*stored, arena);
}

} // namespace korvo::host
