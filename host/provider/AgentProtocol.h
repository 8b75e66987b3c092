#pragma once

#include "core/protocol/SessionMembers.h"
#include "host/provider/LineTranslator.h"
#include "host/provider/RequestIds.h"
#include "host/provider/programs/LaunchArguments.h"

#include <string>

namespace korvo {
class RandomSource;
}

// All that is special to a kind of agent program while its sessions run: what the host says to it, what its lines mean,
// and in which ways it differs from the others. Each kind has a folder here with one value of this type, and a row in
// AgentProtocol.cpp. Nobody else asks which kind an agent is, only what it does.
//
//     const std::string line = TRY(session.runtime.protocol().interrupt(address, command));
namespace korvo::host {

using namespace protocol;

struct LineHead;

struct FormQuestion;

// Facts by which the host deals with an agent and with its records. None holds for an agent unless it says so.
struct AgentTraits {
    AgentKind kind{};
    std::string_view name = "This agent"; // for people
    bool isServed = false;         // sessions of it can be started
    bool isReviewed = false;       // which of its releases may run was found out before
    bool mayBeScript = false;      // its program may need to be started by its path
    bool isServer = false;         // and the host speaks to it through opencode/Server.h
    bool readsFilesItself = false; // a message names its files; else it holds them
    bool offersSettings = false;   // of its own, that people can change while it runs
    std::optional<std::string_view> usualPermission = {}; // the mode to run in when nobody chooses one

    // How its records are to be read.
    bool namesItsTurns = false;       // by ids of its own
    bool hasThreads = false;          // its sub-agents have conversations of their own, in the same session
    bool hasTasks = false;            // sub-agents and commands go on beside its turns, and don't say whose they are
    bool repeatsMessages = false;     // streams a message, then says it whole, and may say it again
    bool tellsOnlyChanges = false;    // of a tool; the rest is as it was
    bool replaysTools = false;        // of earlier turns, when it goes on with a conversation
    bool failsDeniedTools = false;    // reports a tool that it wasn't allowed to run as failed
    bool approvesNamedItems = false;  // asks for an approval by naming an item that it reported before
    bool awaitsCancellations = false; // an interrupt has to answer all that it has asked
    bool answersOnce = false;         // its answers to the host are held against the requests that were sent
    std::string_view shellTool = {};  // whose input is a command and nothing else
};

// Whom something is said to.
struct AgentAddress {
    std::string_view conversation; // the agent's own id of it; may be empty until it has told that
    std::string_view project;
    std::string_view permission = {}; // the mode that it's to run in; empty: as the program has it
    ProviderSettings settings = {};
    const TranslationState* state = nullptr; // what is known of its turns
};

// The text that begins a turn. The command's id goes along, so that the agent's answer says which command it belongs to
// (RequestIds.h).
struct PromptText {
    std::string_view command;
    std::string_view text;
    bool composed = false; // by the host, and no person wrote it
};

struct AgentLaunch {
    std::string_view session; // its id as text
    ProviderSettings settings;
    std::optional<std::string_view> permission;
    std::optional<std::string_view> conversation; // to go on with
    std::span<const std::string> ownArguments;    // of the session
};

// What an agent is told when its conversation is opened, if its command line hasn't said it.
struct Opening {
    bool resumes = false;    // the conversation that the address names goes on
    std::string hostCommand; // gives the agent the host's tools; may be empty
    std::string skills;      // the folder with what the agent is to know of the host
};

// What the agent's answer to one of the host's first requests leads to.
struct OpeningStep {
    std::string line;        // the next request for the agent; empty when there is none
    bool isComplete = false; // the agent takes prompts from now on
    std::string refusal;     // why it won't open the conversation, in words
};

// A person's word, or the host's, on what the agent asked for.
struct RequestReply {
    std::string_view text = {}; // of a refusal: why, for the agent
    json::Value payload;        // the request's input as it was recorded; of a question with the person's `answers`
    bool allow = false;         // approved, or answered
    bool cancel = false;        // neither, as the turn is interrupted: for agents that wait for that
};

// The permission mode in which an agent says that it runs.
struct ModeReport {
    std::optional<std::string_view> mode; // none when it's no mode of ours
    const json::Value* said = nullptr;
    std::string_view mismatch; // what to tell when another mode was chosen
};

// Lines come whole, with their line feed. `InvalidIdentifier`, `InvalidPrompt` and `ResponseTooLarge` for what can't be
// said to any agent, `ProviderNotInThisBuild` for agents that can't be started yet.
class AgentProtocol : public AgentTraits {
public:
    constexpr explicit AgentProtocol(const AgentTraits& traits) : AgentTraits(traits) {}
    AgentProtocol(const AgentProtocol&) = delete;
    AgentProtocol& operator=(const AgentProtocol&) = delete;

    // What that program needs when its session brings no arguments.
    virtual std::span<const std::string_view> usualArguments(std::string_view program) const;
    // All that follows the program's name.
    virtual Result<LaunchArguments> launchArguments(const HostPlaces& host, const AgentLaunch& launch) const;

    // The first line that the agent gets. Its answer, and those that follow from it, lead to the open conversation.
    // `ProviderResumeFailed` with a refusal in `step` when the agent can't go on with one.
    virtual Result<std::string> greeting(const Opening& opening, const AgentAddress& agent) const;
    virtual Outcome open(const Opening& opening, const AgentAddress& agent, RequestToAgent answered,
                         const ProviderRecord& answer, OpeningStep& step) const;

    // `InvalidPrompt` for what the agent can't be told: nothing at all, or to leave its conversation for another.
    virtual Outcome checkPrompt(std::string_view text) const;
    virtual Result<std::string> prompt(const AgentAddress& agent, const PromptText& prompt) const;
    // A text that another agent wrote: it must not be taken for instructions.
    virtual Result<std::string> dataPrompt(const AgentAddress& agent, const PromptText& prompt,
                                           RandomSource& random) const;
    virtual Result<std::string> interrupt(const AgentAddress& agent, std::string_view command) const;
    // `UnsupportedPermissionMode` for a mode that the agent doesn't have, or can't be told. Empty when it's told with its
    // next prompt.
    virtual Result<std::string> changePermission(const AgentAddress& agent, std::string_view command,
                                                 std::string_view mode) const;

    // The answer to a request of the agent: a line, or the whole HTTP request for an agent that is a server. `requestId`
    // is the one that the request is stored under. `InvalidPermissionOptions` when the agent offers no way to approve
    // once; `InvalidProviderQuestion` for a question that a prompt answers; `InvalidToolInput`, `InvalidInput`,
    // `IncompleteAnswers` and those of Members.h for a payload that can't be answered.
    virtual Result<std::string> reply(std::string_view project, std::string_view requestId,
                                      const RequestReply& reply) const;

    // ---- What the agent says (LineTranslator.h) ----
    virtual TranslationState newState() const;
    virtual Outcome beginTurn(TranslationState& state, std::string_view command) const; // with that prompt
    virtual Outcome translate(const json::Value& line, const LineContext& context, TranslationState& state,
                              Arena& arena, RecordList& records) const;

    // Whether a line that failed may have lost its sense with what came before it, while the host wasn't listening.
    virtual bool mayPassOver(Error error, const TranslationState& state) const;

    // The id of a request that waits for an answer and can get one; nullptr for all other lines.
    virtual const json::Value* requestId(const LineHead& line) const;
    virtual void writeRefusal(json::Writer& writer, const json::Value& requestId, Error reason,
                              std::string_view text) const;

    // ---- What its records mean ----
    // The person can see what they would approve.
    virtual bool showsRequest(const json::Value& input) const;
    // What a form's question says besides its text and its options (QuestionForm.h).
    virtual Outcome readQuestion(const json::Value& form, const json::Value& question, FormQuestion& into) const;
    // Whether the record closes that request of its session, which may be one of another conversation. `input` is as it
    // was recorded.
    virtual bool closes(const ProviderRecord& closing, std::string_view kind, const json::Value& input,
                        bool sameParent) const;
    virtual std::optional<ModeReport> reportedMode(const json::Value& data) const; // of a record

protected:
    ~AgentProtocol() = default;
};

const AgentProtocol& protocolOf(AgentKind kind);
const AgentProtocol& protocolOf(ProviderKind kind);

} // namespace korvo::host
