/*
 * Plain records that compare member by member and describe themselves for JSON. The review holds
 * the counts and, where there is one, the retained folder, so its text includes theirs. The
 * `members` functions fix the names and the order of that text, and with them any digest made of
 * it.
 */
#pragma once

#include "host/state/HostCreation.h"

// What a person is shown before a stopped host's state directory is erased. They confirm exactly this.
namespace korvo::host {

struct ReviewCounts {
    std::uint64_t sessions = 0;
    std::uint64_t receipts = 0;
    std::uint64_t unresolvedReceipts = 0;
    std::uint64_t pairedDevices = 0;
    std::uint64_t attachments = 0;

    friend bool operator==(const ReviewCounts&, const ReviewCounts&) = default;
};

// Renaming or moving a member here changes the text of each review, even where the numbers are the
// same.
constexpr auto members(Record<ReviewCounts>)
{
    return record(required("sessions", &ReviewCounts::sessions), required("receipts", &ReviewCounts::receipts),
                  required("unresolved_receipts", &ReviewCounts::unresolvedReceipts),
                  required("paired_devices", &ReviewCounts::pairedDevices),
                  required("attachments", &ReviewCounts::attachments));
}

// The folder "workspaces", which stays when it holds checkouts.
struct RetainedWorkspaces {
    // Device and inode together tell which folder is meant, even if another one later has the same
    // name.
    std::uint64_t device = 0;
    std::uint64_t inode = 0;
    std::uint64_t checkouts = 0;

    friend bool operator==(const RetainedWorkspaces&, const RetainedWorkspaces&) = default;
};

constexpr auto members(Record<RetainedWorkspaces>)
{
    return record(required("device", &RetainedWorkspaces::device), required("inode", &RetainedWorkspaces::inode),
                  required("checkouts", &RetainedWorkspaces::checkouts));
}

// The path alone could come to lead to another directory, so the device and inode of the reviewed
// one stand beside it. Equality covers every member, so a single changed count or byte total makes
// two reviews differ.
struct StateReview {
    OperationId operation;
    HostId host;
    HostKeyRecord publicKey;
    std::string stateDirectory;
    std::uint64_t directoryDevice = 0;
    std::uint64_t directoryInode = 0;
    std::string launchGeneration;
    ReviewCounts counts;
    std::uint64_t files = 0;
    std::uint64_t bytes = 0;
    // Becomes 64 hex digits in the text.
    std::array<Byte, 32> manifestDigest{}; // of the list of files
    std::optional<RetainedWorkspaces> retainedWorkspaces;

    friend bool operator==(const StateReview&, const StateReview&) = default;
};

// The retained folder is written as null when there is none, while the other records in this
// directory leave out what is absent. So the text has the same twelve members either way, and a
// reader can require them all.
constexpr auto members(Record<StateReview>)
{
    return record(required("operation_id", &StateReview::operation), required("host", &StateReview::host),
                  required("public_key", &StateReview::publicKey),
                  required("state_directory", &StateReview::stateDirectory),
                  required("directory_device", &StateReview::directoryDevice),
                  required("directory_inode", &StateReview::directoryInode),
                  required("launch_generation", &StateReview::launchGeneration),
                  required("counts", &StateReview::counts), required("files", &StateReview::files),
                  required("bytes", &StateReview::bytes), required("manifest_digest", &StateReview::manifestDigest),
                  required("retained_workspaces", &StateReview::retainedWorkspaces, nullWhenAbsent));
}

} // namespace korvo::host
