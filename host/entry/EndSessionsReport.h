#pragma once

#include "base/Record.h"
#include "base/Result.h"

// What "korvo-host end-sessions" tells the program that runs it, one line of JSON each.
namespace korvo::host {

struct EndSessionsCounts {
    std::uint64_t sessions = 0;
    std::uint64_t receipts = 0;
    std::uint64_t unresolvedReceipts = 0;
    std::uint64_t pairedDevices = 0;
    std::uint64_t attachments = 0;
};

constexpr auto members(Record<EndSessionsCounts>)
{
    using Counts = EndSessionsCounts;
    return record(required("sessions", &Counts::sessions), required("receipts", &Counts::receipts),
                  required("unresolved_receipts", &Counts::unresolvedReceipts),
                  required("paired_devices", &Counts::pairedDevices), required("attachments", &Counts::attachments));
}

// What a state directory holds whose host has to be recovered first.
struct EndSessionsSummary {
    std::uint64_t version = 1;
    std::string_view stateDirectory;
    std::string_view host; // its identifier
    std::string_view publicKey;
    bool isClean = false;
    EndSessionsCounts counts;
};

constexpr auto members(Record<EndSessionsSummary>)
{
    using Summary = EndSessionsSummary;
    return record(required("version", &Summary::version), required("state_directory", &Summary::stateDirectory),
                  required("host", &Summary::host), required("public_key", &Summary::publicKey),
                  required("clean", &Summary::isClean), required("counts", &Summary::counts));
}

Outcome writeEndSessionsSummary(int output, const EndSessionsSummary& summary);
Outcome writeRecoveredLine(int output, std::string_view host);

} // namespace korvo::host
