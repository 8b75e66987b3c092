#pragma once

#include "core/records/items/ItemStates.h"
#include "core/records/provider/RecordWords.h"

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace korvo {

// One thing in a conversation: a message, a step of work, a question, an approval or a change of state, put together
// from all that the host told of it. It never changes. What changed is a new object, so that threads share items
// without locks, and whoever shows them finds what is new by comparing pointers.
//
// An empty text is an absent one. Times are milliseconds since 1970.
struct ConversationItem {
    using Kind = ProviderRecordKind;

    std::string id; // 64 hexadecimal digits, the same in snapshots, history and search
    std::uint64_t sequence = 0; // the event that last changed it
    Kind kind{};
    AgentKind provider{};
    std::optional<MessageRole> role;
    std::optional<RecordOrigin> origin;
    std::string turnId;
    std::string name; // of a tool; of a status its word: "notify", "account_switched"
    std::string text;
    bool isGrowing = false;      // more of the text is on its way
    bool textIncomplete = false; // the beginning of the text may be missing
    std::string detail;          // JSON, as the host has it

    std::optional<TurnPhase> phase;
    std::optional<ToolStatus> toolStatus;
    std::optional<core::StepState> stepState;
    bool serverSide = false;                // the tool ran at the provider
    std::optional<std::int32_t> exitStatus; // of the agent's program
    std::optional<std::int32_t> exitCode;   // of a step
    std::optional<std::int64_t> duration;   // milliseconds
    std::string toolId;
    std::string parentToolId;
    std::string path;
    std::string command;
    std::string diff; // unified
    std::string output;

    // Questions and approvals.
    std::string requestId;
    bool isPending = false; // still to be answered
    std::optional<core::RequestState> requestState;
    std::optional<RequestOutcome> outcome;
    std::optional<std::int64_t> admittedAt;
    std::optional<std::int64_t> decidedAt;
    std::string decidedBy;
    bool decidedLocally = false;
    std::string answer;
    std::optional<bool> canApprove;
    std::string reviewReason; // why it needs a look
    std::optional<CommandRisk> risk;
    std::string riskReason;
    std::string riskAction;

    std::optional<core::ItemNotice> notice; // a limit or failure that the provider reported

    bool isRequest() const { return kind == Kind::Question || kind == Kind::Approval; }
    bool isAgentNotification() const { return kind == Kind::Status && name == "notify"; }
    bool isAccountSwitch() const { return kind == Kind::Status && name == "account_switched"; }

    friend bool operator==(const ConversationItem&, const ConversationItem&) = default;
};

using ConversationItemPointer = std::shared_ptr<const ConversationItem>;

struct DiffLine {
    enum class Kind : std::uint8_t { File, Hunk, Context, Removed, Added, Note };

    Kind kind{};
    std::string_view text; // without its marker; stands in the diff

    friend bool operator==(const DiffLine&, const DiffLine&) = default;
};

std::vector<DiffLine> diffLines(std::string_view diff);

} // namespace korvo
