#pragma once

#include "core/records/provider/ProviderRecord.h"
#include "core/review/CommandReview.h"

#include <string>

// What the host adds to the records of an agent before anybody sees them: the file that they are about, and of a request
// for an approval what speaks against it.
namespace korvo::host {

// Where an agent may work without that being worth a word. The same for as long as the session runs, so keep it.
struct ProjectFolders {
    std::string project;     // as the session has it
    std::string realProject; // where that really lies
    std::string temporary;   // for short-lived files; empty when there is no such folder apart

    static ProjectFolders find(std::string_view project);
};

// `path` as seen from the first root that holds it: "." for the root itself. Any other path stays as it is.
std::string_view relativeToRoots(std::span<const std::string_view> roots, std::string_view path);

// Gives a tool call, file edit, command or approval the path of its file.
void addDisplayPath(ProviderRecord& record, const ProjectFolders& folders, Arena& arena);

// Fills in `can_approve`, `review_reason` and the members about risk.
void reviewApproval(ProviderRecord& approval, const ProjectFolders& folders, core::PathResolver& resolver,
                    Arena& arena);

} // namespace korvo::host
