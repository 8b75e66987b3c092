#pragma once

#include "base/JsonValue.h"
#include "core/records/provider/ProviderRecord.h"
#include "core/review/CommandReview.h"

#include <string>

// What the host adds to the records of an agent before anybody sees them: the file that they are about, and what speaks
// against an approval. `data` is that of the record.
namespace korvo::host {

// Where an agent may work without that being worth a word. The same for as long as the session runs, so keep it.
struct ProjectFolders {
    std::string project;     // as the session has it
    std::string realProject; // where that really lies
    std::string temporary;   // for short-lived files, where it really lies; empty when it's of no account

    // What the links can't tell stays empty.
    static ProjectFolders find(std::string_view project, core::PathResolver& links);

    std::array<std::string_view, 3> all() const { return {project, realProject, temporary}; }
};

// `path` as seen from the first root that holds it: "." for the root itself. Any other path stays as it is.
std::string_view relativeToRoots(std::span<const std::string_view> roots, std::string_view path);

// Gives a tool call, file edit, command or approval the path of its file.
void addDisplayPath(ProviderRecord& record, const json::Value& data, const ProjectFolders& folders);

// Fills in `can_approve`, `review_reason` and the members about risk.
void reviewApproval(ProviderRecord& approval, const json::Value& data, const ProjectFolders& folders,
                    core::PathResolver& resolver);

} // namespace korvo::host
