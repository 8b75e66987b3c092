#pragma once

#include "core/protocol/SessionMembers.h"

#include <string>

namespace korvo {
class Store;
}

// The folder that a session has to itself, beside the project that it was made from.
namespace korvo::host {

using namespace protocol;


enum class WorkspaceState : std::uint8_t { Active, Removing, Removed, Discarded };

constexpr auto names(Enumeration<WorkspaceState>)
{
    return enumeration<WorkspaceState>({{"active", WorkspaceState::Active},
                                        {"removing", WorkspaceState::Removing},
                                        {"removed", WorkspaceState::Removed},
                                        {"discarded", WorkspaceState::Discarded}});
}

// The session whose workspace another one was made from.
struct WorkspaceParent {
    std::string session;
    std::string incarnation;
};

constexpr auto members(Record<WorkspaceParent>)
{
    return record(required("session", &WorkspaceParent::session),
                  required("incarnation", &WorkspaceParent::incarnation));
}

struct WorkspaceRecord {
    WorkspaceMode mode = WorkspaceMode::Same;
    std::string source;
    std::string path;
    std::optional<std::string> project;
    std::string branch;
    std::string fingerprint; // of the source when the workspace was made
    std::optional<std::string> base;
    std::optional<std::string> refs;
    std::optional<std::string> finalHead;
    std::optional<std::uint64_t> inode; // tells whether the folder is still the same one
    bool preparing = false;
    std::optional<WorkspaceParent> parent;
    WorkspaceState state = WorkspaceState::Active;
};

constexpr auto members(Record<WorkspaceRecord>)
{
    return record(required("mode", &WorkspaceRecord::mode), required("source", &WorkspaceRecord::source),
                  required("path", &WorkspaceRecord::path), optional("project", &WorkspaceRecord::project),
                  required("branch", &WorkspaceRecord::branch), required("fingerprint", &WorkspaceRecord::fingerprint),
                  optional("base", &WorkspaceRecord::base), optional("refs", &WorkspaceRecord::refs),
                  optional("final_head", &WorkspaceRecord::finalHead),
                  optional("inode", &WorkspaceRecord::inode, quotedWhenLarge),
                  required("preparing", &WorkspaceRecord::preparing), optional("parent", &WorkspaceRecord::parent),
                  required("state", &WorkspaceRecord::state));
}

// Makes the folder at the record's path, which is absolute, and keeps the record, now with the folder's inode, under
// `key`. A record that was announced under the key before is forgotten when the folder can't be made.
// `WorkspaceExists`, `WorkspaceMoved` (something else has taken the folder's place), `StorageFull` or `StorageFailed`.
Outcome createWorkspaceFolder(Store& store, std::string_view key, WorkspaceRecord record);

} // namespace korvo::host
