/*
 * Turns a description of a program's surroundings into the ordered list of rules for its walls, or
 * refuses the whole description when a path or an id doesn't fit. Since later rules go over
 * earlier ones, the state directory is hidden first, then the parts the program needs are opened
 * in it, and personal folders that overlap the project are hidden last. The checks compare paths
 * as text and look at no files, so they depend on paths in their plainest form.
 */
#include "host/process/guardian/ConfinementProfile.h"

#include "base/Text.h"

#include <array>

namespace korvo::host {
namespace {

using Access = WallRule::Access;

constexpr std::size_t longestPath = 1024;
constexpr std::size_t idSize = 32;
constexpr std::size_t mostPracticeDigits = 6;

// A login's secrets, and what would be run outside of the walls later.
constexpr std::array hiddenAtHome = {".local/share/keyrings", ".config/autostart", ".config/systemd/user"};

bool isInsideOrSame(std::string_view path, std::string_view folder)
{
    // The slash keeps `/a/bc` from counting as inside `/a/b`. An equal path has matched before, so
    // there is a character at that index.
    return folder == "/" || path == folder || (path.starts_with(folder) && path[folder.size()] == '/');
}

std::string_view withoutEndingSlashes(std::string_view path)
{
    while (path.size() > 1 && path.ends_with('/'))
        path.remove_suffix(1);
    return path;
}

bool isId(std::string_view text)
{
    // 32 hex digits make 16 bytes. The bytes themselves aren't used, only whether the text could
    // be read into them.
    std::array<Byte, idSize / 2> bytes;
    return readHex(text, bytes).has_value();
}

// Takes what follows the state directory in a path. `/workspaces/w1` and anything below it will
// do, but not `/workspaces/` itself. `/practice/12` will do, but not `/practice/12/a`, as only one
// to six digits may follow.
bool isForAgents(std::string_view rest)
{
    constexpr std::string_view practice = "/practice/";
    constexpr std::string_view workspaces = "/workspaces/";
    if (rest.starts_with(workspaces))
        return rest.size() > workspaces.size();
    if (!rest.starts_with(practice))
        return false;
    rest.remove_prefix(practice.size());
    return !rest.empty() && rest.size() <= mostPracticeDigits &&
           std::ranges::all_of(rest, [](char digit) { return digit >= '0' && digit <= '9'; });
}

bool isHomeOf(const ConfinementSpec& spec)
{
    const std::string folder = spec.root == "/" ? "/" : spec.root + '/';
    if (!spec.home.starts_with(folder))
        return false;
    const std::string_view name = std::string_view(spec.home).substr(folder.size());
    // The name must carry the session's own id, so one session can't be given the home of another.
    if (spec.sessionId)
        return isId(*spec.sessionId) && name == "session-home-" + *spec.sessionId;
    // Without the check for a slash, a folder deeper down such as `qualify-a/b` would pass.
    return name.starts_with("qualify-") && !name.contains('/');
}

bool isAcceptable(const ConfinementSpec& spec)
{
    // The size rules out `/`, which `isProfileSafePath` accepts.
    const auto isGiven = [](const std::string& path) { return path.size() > 1 && isProfileSafePath(path); };
    return isGiven(spec.root) && isGiven(spec.home) && (!spec.project || isGiven(*spec.project)) &&
           std::ranges::all_of(spec.readable, isGiven) && isHomeOf(spec) &&
           (!spec.project || !touchesHostState(*spec.project, spec.root)) &&
           (!spec.credentialId || isId(*spec.credentialId));
}

// Needs a session id, and relies on `isAcceptable` having checked both ids: hex digits can't bring
// a slash or dots into the paths built here.
void addSessionRules(const ConfinementSpec& spec, std::vector<WallRule>& rules)
{
    rules.push_back({Access::readable, spec.root + "/assets/" + *spec.sessionId});
    rules.push_back({Access::readable, spec.root + "/assets/agent-plugin"});
    if (spec.credentialId)
        rules.push_back({Access::writable, spec.root + "/korvo-credential-" + *spec.credentialId});
    // The socket is a new file after each start of the host, so its folder is what stays.
    rules.push_back({Access::readable, spec.root + "/agent"});
    // The target is relative to the link's own folder, so it leads to `agent/agent.sock` in the
    // state directory.
    rules.push_back({Access::link, spec.root + "/agent.sock", "agent/agent.sock"});
}

} // namespace

bool isProfileSafePath(std::string_view path)
{
    if (path == "/")
        return true;
    if (path.empty() || path.size() > longestPath || path[0] != '/' || path.ends_with('/'))
        return false;
    // `char` may be signed. Without the cast, the bytes of letters outside ASCII would be negative
    // and count as control characters.
    if (std::ranges::any_of(path, [](char c) {
            return static_cast<unsigned char>(c) < 0x20 || c == 0x7f || c == '"' || c == '\\';
        }))
        return false;
    for (const std::string_view part : {"//", "/./", "/../"})
        if (path.contains(part))
            return false;
    // `/a/..` has no slash after the dots, so the search above doesn't find it. A name of three
    // dots is an ordinary one and passes.
    return !path.ends_with("/.") && !path.ends_with("/..");
}

bool touchesHostState(std::string_view path, std::string_view stateDirectory)
{
    const std::string_view state = withoutEndingSlashes(stateDirectory);
    const std::size_t slash = state.rfind('/');
    if (state == "/" || slash == std::string_view::npos)
        return true;
    // For a state directory right below the root, such as `/state`, the parent is `/`, and then
    // any absolute path but an agent's folder counts as touching.
    const std::string_view parent = slash == 0 ? "/" : state.substr(0, slash);
    // Whoever reaches the parent or a folder above it reaches the state directory through it.
    if (isInsideOrSame(parent, path))
        return true;
    if (!isInsideOrSame(path, parent))
        return false;
    return !isInsideOrSame(path, state) || !isForAgents(path.substr(state.size()));
}

Result<std::vector<WallRule>> buildConfinementProfile(const ConfinementSpec& spec)
{
    if (!isAcceptable(spec))
        return Error::UnrepresentablePath;
    std::vector<WallRule> rules;
    for (const std::string& path : spec.readable)
        rules.push_back({Access::readable, path});
    // Comes after the readable paths, so one of them inside the state directory is hidden again,
    // and before the project and the home, which may lie in there and must stay open.
    rules.push_back({Access::hidden, spec.root});
    if (spec.project)
        rules.push_back({spec.projectReadOnly ? Access::readable : Access::writable, *spec.project});
    rules.push_back({Access::writable, spec.home});
    if (spec.sessionId)
        addSessionRules(spec, rules);
    // These come last to go over the project's rule. The overlap counts both ways: the project may
    // contain such a folder, or lie inside it and then be hidden as a whole.
    for (const char* name : hiddenAtHome) {
        const std::string path = spec.personHome + '/' + name;
        if (spec.project && !spec.personHome.empty() &&
            (isInsideOrSame(path, *spec.project) || isInsideOrSame(*spec.project, path)))
            rules.push_back({Access::hidden, path});
    }
    return rules;
}

} // namespace korvo::host
