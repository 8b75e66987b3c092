#pragma once

#include "core/SessionTarget.h"
#include "core/protocol/Method.h"
#include "core/protocol/TransferMembers.h"
#include "database/Durability.h"
#include "host/request/Call.h"
#include "host/request/Command.h"

#include <string>
#include <vector>

// What one command has to say to an agent, from the moment it was found good until it is settled. A session has one at
// a time. `deliverPendingCommand` (input/PrepareInput.h) makes it, `recordInput` (input/InputRecords.h) writes what
// belongs to it together with the command, and delivery/ moves its progress and settles the command by what became of
// it.
namespace korvo::host {

// A file that goes along with a message.
struct AttachedFile {
    std::string id; // in `assets`
    std::string name;
    std::string mime;
    std::uint64_t size = 0;
    std::array<Byte, 32> sha256{};
    std::string path; // where the host keeps it
};

// The agent's request that is decided or answered.
struct DecidedRequest {
    std::string id; // in `provider_requests`
    std::string decision; // who settled it and how, as `ApprovalResolution` in JSON
};

struct InputDelivery {
    std::string command; // 1 to 64 bytes
    Method op = Method::SessionMessage;
    std::optional<std::array<Byte, 32>> device; // that the person used; none for this computer

    // The bytes for the agent, whole, with the last line feed. Empty for an ACP message with files, until the prompt is
    // built (input/PromptBuilder.h), and for an interrupt that takes back `waiting` input.
    std::string line;

    // An interrupt came while another input still waits: that one is to be given up. Nothing is sent for this one.
    bool cancelsWaitingInput = false;

    // What it does to the session besides reaching the agent.
    bool beginsTurn = false;   // the turn's id is the command's
    std::string text;          // of a message, as the person wrote it
    bool composed = false;     // no person wrote it: a note of the host, or another agent's message
    std::vector<AttachedFile> files;
    std::optional<DecidedRequest> request;
    std::string permission;    // the mode to switch to; empty when it stays
    bool waitsForPrompt = false; // nothing is said now: the agent gets to know it with its next prompt
    std::string settingChange; // of an ACP agent, as `acp::SettingChange` in JSON; empty for all others

    // How far it is. It may not be begun before `after` is on disk, and is given up when it isn't taken by `deliverBy`.
    std::int64_t deliverBy = 0; // monotonic nanoseconds
    std::optional<Durability::Generation> after;
    std::size_t written = 0;
    bool awaitsPrompt = false; // which is being built
    CommandState state = CommandState::Pending; // once it is another one, no more is written
    bool isTakenBack = false;  // by an interrupt, before any of it had left
    bool isBeingSettled = false;
    bool hasOnlyReceipt = false; // what else would follow from it can't be stored
    std::int64_t settledFrom = 0; // monotonic nanoseconds: when that failed it's tried again later

    bool isUnderWay() const { return written != 0 && written != line.size(); }
    bool isDone() const { return state != CommandState::Pending; }
    bool needsBuilding() const { return line.empty() && !files.empty(); }
};

// The longest line that a command may make; prompts with files may have `largestPrompt`.
inline constexpr std::size_t longestInput = 65'536;
inline constexpr std::size_t largestPrompt = 6'291'456;
inline constexpr std::int64_t inputPatience = 30'000'000'000; // nanoseconds

} // namespace korvo::host
