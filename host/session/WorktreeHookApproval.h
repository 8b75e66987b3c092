#pragma once

#include "base/Record.h"
#include "base/Result.h"

#include <string>

namespace korvo {
class Store;
}

namespace korvo::host {

// A repository may bring programs that run when a worktree of it is made or removed, and a list of files to copy into
// it. Each is used only as long as its content has the digest (SHA-256, in hexadecimal) that the owner approved.
struct WorktreeHookApproval {
    std::optional<std::string> setup;
    std::optional<std::string> teardown;
    std::optional<std::string> include;
};

constexpr auto members(Record<WorktreeHookApproval>)
{
    return record(optional("setup", &WorktreeHookApproval::setup, nullWhenAbsent),
                  optional("teardown", &WorktreeHookApproval::teardown, nullWhenAbsent),
                  optional("include", &WorktreeHookApproval::include, nullWhenAbsent));
}

std::string worktreeHookApprovalKey(std::string_view repository);
Result<WorktreeHookApproval> readWorktreeHookApproval(Store& store,
                                                      std::string_view repository); // empty when there is none

} // namespace korvo::host
