/*
 * Prepares records for display: paths are shortened to how they look from the project, and
 * approvals get a verdict on their risk. `ProjectFolders::find` resolves the folders once, and
 * both `addDisplayPath` and `reviewApproval` then take them as roots. Whether a request is risky
 * and whether it can be approved are judged separately, and the reason shown follows from both.
 */
#include "host/ingest/requests/ApprovalReview.h"

#include "core/review/Risk.h"
#include "host/ingest/requests/RequestInput.h"
#include "host/ingest/requests/ToolRisk.h"
#include "host/provider/AgentProtocol.h"
#include "host/request/ToolPath.h"

#include <cstdlib>

namespace korvo::host {
namespace {

constexpr std::string_view unverified = "The host could not verify the complete request.";
constexpr std::string_view harmless = "No destructive pattern matched the host review.";
constexpr std::size_t longestReason = 512;
constexpr std::size_t longestPath = 1024;

// Empty when the path can't be resolved, and `relativeToRoots` skips empty roots.
std::string realPlace(std::string_view path, core::PathResolver& links)
{
    std::array<char, 4096> buffer;
    return std::string(links.resolve(path, buffer).value_or(std::string_view()));
}

std::optional<std::string_view> agentsReason(const json::Value& data)
{
    // A reason that is too long is dropped whole, not cut.
    const auto text = textAt(data, "reason");
    return text && text->size() <= longestReason && !text->contains('\0') ? text : std::nullopt;
}

} // namespace

ProjectFolders ProjectFolders::find(std::string_view project, core::PathResolver& links)
{
    const char* const variable = std::getenv("TMPDIR");
    ProjectFolders folders{std::string(project), realPlace(project, links),
                           realPlace(variable ? variable : "/tmp", links)};
    const std::string_view temporary = folders.temporary;
    // `relativeToRoots` gives back the same path when the root doesn't hold it, so a change means
    // that it does: "/tmp" turns "/tmp/w" into "w". "/" needs its own test, because without its
    // slashes it's an empty root, which is skipped.
    const bool holdsProject =
        temporary == "/" || relativeToRoots({&temporary, 1}, folders.realProject) != folders.realProject;
    if (folders.realProject.empty() || holdsProject)
        folders.temporary.clear(); // or what lies beside the project would pass for a part of it
    return folders;
}

std::string_view relativeToRoots(std::span<const std::string_view> roots, std::string_view path)
{
    if (!path.starts_with('/'))
        return path;
    for (std::string_view root : roots) {
        // "/p/" and "/p" become the same root.
        root = root.substr(0, root.find_last_not_of('/') + 1);
        if (root.empty() || !path.starts_with(root))
            continue;
        if (path.size() == root.size())
            return ".";
        // The match must end at a slash, or "/p" would claim "/pp/a".
        if (path[root.size()] == '/')
            return path.substr(root.size() + 1);
    }
    return path;
}

void addDisplayPath(ProviderRecord& record, const json::Value& data, const ProjectFolders& folders)
{
    using enum ProviderRecordKind;
    const bool hasFile =
        record.kind == ToolCall || record.kind == FileEdit || record.kind == Command || record.kind == Approval;
    const auto path = hasFile ? primaryToolPath(data) : std::nullopt;
    if (!path)
        return;
    const std::string_view roots[] = {folders.project, folders.realProject};
    const std::string_view shown = relativeToRoots(roots, *path);
    if (!shown.empty() && shown.size() <= longestPath && !shown.contains('\0'))
        record.path = shown;
}

void reviewApproval(ProviderRecord& approval, const json::Value& data, const ProjectFolders& folders,
                    core::PathResolver& resolver)
{
    // Set before anything is checked, so it also stands for a terminal, whose `risk` and
    // `canApprove` stay unset.
    approval.riskReason = unverified;
    if (approval.provider == AgentKind::Terminal)
        return;
    const auto roots = folders.all();
    const auto risk = reviewToolRisk({.tool = approval.name.value_or(""),
                                      .input = data,
                                      .roots = roots,
                                      .resolver = &resolver,
                                      .ownReview = protocolOf(approval.provider).approvesNamedItems});
    approval.canApprove = hasReviewableInput(approval.provider, data);
    approval.risk = risk ? CommandRisk::Destructive : CommandRisk::Normal;
    approval.reviewReason = agentsReason(data);
    // A risk that was found outranks an incomplete input: a destructive command gets its own
    // reason even when `canApprove` is false. Only a request that is complete and without a match
    // is called harmless.
    if (risk) {
        approval.riskReason = core::reasonOf(*risk);
        approval.riskAction = core::riskAction(*approval.riskReason);
    } else if (*approval.canApprove) {
        approval.riskReason = harmless;
    }
}

} // namespace korvo::host
