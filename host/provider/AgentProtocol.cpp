/*
 * Picks the protocol object for a kind of agent and supplies the behaviour that holds when its
 * class doesn't override a method. `protocolOf` hands out references to shared objects, so callers
 * own nothing. Base methods that would have to write a line for an agent or translate one return
 * an error; those that are asked about a line or record give a neutral answer. A caller needn't
 * check the kind first, as a launch or prompt for a kind without a protocol comes back as an
 * error.
 */
#include "host/provider/AgentProtocol.h"

#include "host/provider/AgentLine.h"
#include "host/provider/acp/Protocol.h"
#include "host/provider/claude/Protocol.h"
#include "host/provider/codex/Protocol.h"
#include "host/provider/opencode/Protocol.h"

namespace korvo::host {
namespace {

// For programs that no host talks to.
class NoProtocol final : public AgentProtocol {
public:
    using AgentProtocol::AgentProtocol;
};

// Initialised at compile time, so a reference to it is good even while the globals of other files
// are still being set up.
constinit const NoProtocol none{{.kind = AgentKind::Terminal}};

} // namespace

const AgentProtocol& protocolOf(AgentKind kind)
{
    // There is no default label, so a compiler can warn when a new kind has no case. Terminal and
    // values outside the enumerators end at `none`.
    switch (kind) {
    case AgentKind::Claude: return claude::protocol;
    case AgentKind::Acp: return acp::protocol;
    case AgentKind::Codex: return codex::protocol;
    case AgentKind::OpenCode: return opencode::protocol;
    case AgentKind::Terminal: break;
    }
    return none;
}

const AgentProtocol& protocolOf(ProviderKind kind)
{
    // The two enumerations are matched by the spelling of their names, not by value; a provider
    // whose name no `AgentKind` bears gets `none`.
    return protocolOf(valueNamed<AgentKind>(nameOf(kind)).value_or(AgentKind::Terminal));
}

std::span<const std::string_view> AgentProtocol::usualArguments(std::string_view) const
{
    return {};
}

Result<LaunchArguments> AgentProtocol::launchArguments(const HostPlaces&, const AgentLaunch&) const
{
    return Error::ProviderNotInThisBuild;
}

Result<std::string> AgentProtocol::greeting(const Opening&, const AgentAddress&) const
{
    return Error::ProviderNotInThisBuild;
}

Outcome AgentProtocol::open(const Opening&, const AgentAddress&, RequestToAgent, const ProviderRecord&,
                            OpeningStep&) const
{
    return Error::ProviderNotInThisBuild;
}

Outcome AgentProtocol::checkPrompt(std::string_view text) const
{
    return checkSentText(text);
}

Result<std::string> AgentProtocol::prompt(const AgentAddress&, const PromptText&) const
{
    return Error::ProviderNotInThisBuild;
}

Result<std::string> AgentProtocol::dataPrompt(const AgentAddress& agent, const PromptText& text, RandomSource&) const
{
    // The call is virtual: a class that overrides only `prompt` gets its own line here, and one
    // that overrides neither gets the error.
    return prompt(agent, text);
}

Result<std::string> AgentProtocol::interrupt(const AgentAddress&, std::string_view) const
{
    return Error::ProviderNotInThisBuild;
}

Result<std::string> AgentProtocol::changePermission(const AgentAddress&, std::string_view, std::string_view) const
{
    return Error::ProviderNotInThisBuild;
}

Result<std::string> AgentProtocol::reply(std::string_view, std::string_view, const RequestReply&) const
{
    return Error::UnsupportedProvider;
}

TranslationState AgentProtocol::newState() const
{
    return {};
}

Outcome AgentProtocol::beginTurn(TranslationState&, std::string_view) const
{
    return {};
}

Outcome AgentProtocol::translate(const json::Value&, const LineContext&, TranslationState&, Arena&, RecordList&) const
{
    return Error::ProviderNotInThisBuild;
}

bool AgentProtocol::mayPassOver(Error, const TranslationState&) const
{
    return false;
}

const json::Value* AgentProtocol::requestId(const LineHead&) const
{
    return nullptr;
}

void AgentProtocol::writeRefusal(json::Writer&, const json::Value&, Error, std::string_view) const {}

bool AgentProtocol::showsRequest(const json::Value&) const
{
    return false;
}

Outcome AgentProtocol::readQuestion(const json::Value&, const json::Value&, FormQuestion&) const
{
    return Error::InvalidProviderQuestion;
}

bool AgentProtocol::closes(const ProviderRecord&, std::string_view, const json::Value&, bool sameParent) const
{
    // Kind and input don't count here: the caller's finding about the parent decides alone.
    return sameParent;
}

std::optional<ModeReport> AgentProtocol::reportedMode(const json::Value&) const
{
    return std::nullopt;
}

} // namespace korvo::host
