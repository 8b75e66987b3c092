/*
 * Makes the environment that an agent is started with, and the record that its host keeps of the
 * token in it. makeAgentVariables draws 32 random bytes, keeps their SHA-256 digest and writes
 * their hex form into one of the variables. insertAgentCredential then stores that digest under
 * session and incarnation, so the token itself stays out of the database.
 */
#include "host/provider/programs/AgentVariables.h"

#include "base/Hash.h"
#include "base/Random.h"
#include "base/Text.h"
#include "database/Store.h"

#include <cassert>

namespace korvo::host {
namespace {

constexpr std::string_view tokenName = "KORVO_AGENT_TOKEN=";
// Where the token stands in `variables`: makeAgentVariables has to add it second, and token()
// needs an object that was filled there.
constexpr std::size_t tokenPlace = 1;

constexpr Sql insertCredential = "INSERT INTO agent_credentials(session,incarnation,digest) VALUES(?,?,?)";

void wipeText(std::string& text)
{
    wipe({reinterpret_cast<Byte*>(text.data()), text.size()});
}

} // namespace

std::string_view AgentVariables::token() const
{
    return std::string_view(variables[tokenPlace]).substr(tokenName.size());
}

AgentVariables::~AgentVariables()
{
    for (std::string& variable : variables)
        wipeText(variable);
}

Result<AgentVariables> makeAgentVariables(const HostPlaces& host, const core::SessionTarget& agent,
                                          RandomSource& random)
{
    Secret<32> token;
    TRY(random.fill(token.mutableBytes()));
    AgentVariables made;
    made.tokenDigest = digest<Sha256>(token.bytes());
    made.variables.reserve(4); // no copy of the token is left behind
    made.variables.push_back(fmt::format("KORVO_AGENT={}/{}/{}", agent.host.text(), agent.session.text(),
                                         agent.incarnation.text()));
    std::string& secret = made.variables.emplace_back(tokenName);
    // Grown to its full 18 + 64 = 82 characters before the digits go in, so no later growth can
    // leave some of them in freed memory.
    secret.resize(tokenName.size() + 2 * token.bytes().size());
    writeHex(token, secret.data() + tokenName.size());
    made.variables.push_back(fmt::format("KORVO_AGENT_SOCKET={}/agent.sock", host.stateFolder));
    made.variables.push_back(fmt::format("KORVO={}", host.executable));
    return made;
}

Outcome insertAgentCredential(Store& store, const core::SessionTarget& agent, std::span<const Byte, 32> tokenDigest)
{
    assert(store.inTransaction());
    const auto session = agent.session.text();
    const auto incarnation = agent.incarnation.text();
    const Bytes stored = tokenDigest;
    TRY(store.execute(insertCredential, session, incarnation, stored));
    return {};
}

Result<std::string> makeLaunchCredential(RandomSource& random)
{
    // 24 bytes are 192 bits, which at 6 bits a character make exactly 32 characters without
    // padding.
    Secret<24> credential;
    TRY(random.fill(credential.mutableBytes()));
    return base64UrlText(credential);
}

} // namespace korvo::host
