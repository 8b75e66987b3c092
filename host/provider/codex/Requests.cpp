/*
 * Builds the JSON lines that the host sends to Codex's app server. Each builder checks its folder,
 * ids or text first, then gives `writeRequest` a callback that fills in the parameters. Nothing is
 * sent and no state is changed here: the caller gets finished text or an error. Model and
 * permission settings go into both the thread request and each turn request, while interrupts are
 * worked out from the turns noted in the agent's state.
 */
#include "host/provider/codex/Requests.h"

#include "host/process/Confinement.h"
#include "host/provider/AgentLine.h"
#include "host/provider/PermissionPresets.h"
#include "host/provider/programs/AgentPrompt.h"

namespace korvo::host::codex {
namespace {

template <class WriteParameters>
Result<std::string> writeRequest(std::string_view id, std::string_view method, WriteParameters writeParameters)
{
    // This is the one check that covers ids built from a command, such as the prompt's in
    // `turnRequest`, which doesn't check the command itself.
    TRY(checkSentId(id));
    return writeSentLine([&](json::Writer& writer) {
        writer.member("id", id).member("method", method).key("params").beginObject();
        writeParameters(writer);
        writer.endObject();
    });
}

Outcome checkFolder(std::string_view folder)
{
    // An empty folder fails too, as it has no leading slash. A NUL would end the path early
    // wherever it is passed on as a C string.
    return folder.starts_with('/') && !folder.contains('\0') ? Outcome() : Error::InvalidDirectory;
}

void writeText(json::Writer& writer, std::string_view text)
{
    writer.key("input").beginArray().beginObject().member("type", "text").member("text", text).endObject().endArray();
}

Result<std::string> interruptRequest(std::string_view thread, std::string_view turn, std::string_view command)
{
    return writeRequest(fmt::format("korvo-interrupt-{}", command), "turn/interrupt", [&](json::Writer& writer) {
        writer.member("threadId", thread).member("turnId", turn);
    });
}

} // namespace

std::string initializedNotice()
{
    return "{\"method\":\"initialized\"}\n";
}

Result<std::string> skillsRequest(std::string_view folder)
{
    TRY(checkFolder(folder));
    return writeRequest("korvo-skills-roots-v1", "skills/extraRoots/set", [&](json::Writer& writer) {
        writer.key("extraRoots").beginArray().value(folder).endArray();
    });
}

// Where the host itself walls its agents in, Codex's own sandbox couldn't be set up.
Result<std::string> threadRequest(const AgentAddress& agent, bool resumes)
{
    TRY(checkFolder(agent.project));
    // A new thread has no id to check yet.
    if (resumes)
        TRY(checkSentId(agent.conversation));
    const auto writeParameters = [&](json::Writer& writer) {
        if (resumes)
            writer.member("threadId", agent.conversation).member("excludeTurns", true);
        writer.member("developerInstructions", agentPrompt).member("cwd", agent.project);
        if (agent.settings.model)
            writer.member("model", *agent.settings.model);
        const CodexPreset preset = agent.permission.empty() ? CodexPreset() : codexPreset(agent.permission);
        if (!agent.permission.empty())
            writer.member("approvalPolicy", preset.approvalPolicy).member("approvalsReviewer", preset.reviewer);
        // The host's confinement goes before the preset, and is written even when no permission
        // was chosen.
        if (isSessionConfined())
            writer.member("sandbox", "danger-full-access");
        else if (!agent.permission.empty())
            writer.member("sandbox", preset.sandbox);
    };
    return resumes ? writeRequest(sessionLoadId, "thread/resume", writeParameters)
                   : writeRequest(sessionNewId, "thread/start", writeParameters);
}

Result<std::string> turnRequest(const AgentAddress& agent, const PromptText& prompt, bool isData)
{
    TRY(checkSentId(agent.conversation));
    TRY(checkSentText(prompt.text));
    return writeRequest(fmt::format("korvo-prompt-{}", prompt.command), "turn/start", [&](json::Writer& writer) {
        writer.member("threadId", agent.conversation);
        if (agent.settings.model)
            writer.member("model", *agent.settings.model);
        if (agent.settings.effort)
            writer.member("effort", *agent.settings.effort);
        const CodexPreset preset = agent.permission.empty() ? CodexPreset() : codexPreset(agent.permission);
        if (!agent.permission.empty())
            writer.member("approvalPolicy", preset.approvalPolicy).member("approvalsReviewer", preset.reviewer);
        // Without confinement this is reached only with a permission, so `preset` has been filled
        // from it when its `sandboxType` is read.
        if (isSessionConfined() || !agent.permission.empty())
            writer.key("sandboxPolicy")
                .beginObject()
                .member("type", isSessionConfined() ? "dangerFullAccess" : preset.sandboxType)
                .endObject();
        // Data isn't passed off as something the user typed: `input` stays empty and the text goes
        // in as the output of a tool.
        if (!isData)
            return writeText(writer, prompt.text);
        writer.key("input").beginArray().endArray().member("turnTrigger", "korvo_contact").key("toolOutput");
        writer.beginObject().member("name", "korvo_contact_message").member("output", prompt.text).endObject();
    });
}

Result<std::string> interruptRequests(const AgentAddress& agent, std::string_view command)
{
    // Checked up front, so that a bad command fails as such even when no turn is running.
    TRY(checkSentId(command));
    const State& state = std::get<State>(*agent.state);
    std::string lines;
    const bool isOpen = state.own.stage == TurnStage::Active || state.own.stage == TurnStage::Pending;
    if (isOpen && !state.own.turn.view().empty()) // its id is known from the answer to the prompt on
        lines = TRY(interruptRequest(agent.conversation, state.own.turn.view(), command));
    for (std::size_t place = 0; place < state.agents.size(); ++place) {
        const SubAgent& subAgent = state.agents[place];
        if (subAgent.turn.view().empty())
            continue;
        // Each line needs an id of its own. With command "c7", an open own turn and sub-agents
        // busy at places 0 and 2, the ids end in "c7", "c7.agent0" and "c7.agent2". Without the
        // own turn, place 0 gets the plain "c7" and place 2 still gets "c7.agent2".
        const std::string id = lines.empty() ? std::string(command) : fmt::format("{}.agent{}", command, place);
        // If one line can't be written, the whole batch fails and the lines before it are dropped.
        lines += TRY(interruptRequest(subAgent.thread.view(), subAgent.turn.view(), id));
    }
    return lines.empty() ? Result<std::string>(Error::NoActiveTurn) : lines;
}

} // namespace korvo::host::codex
