/*
 * Decides from a path and the file's first bytes whether a program is the one that its kind stands
 * for. A native ELF file has to match by name or place, and anything else must be the known
 * package's script, run by Node. Kinds without a row in the table are refused. No file is opened
 * here, so the caller supplies both path and bytes.
 */
#include "host/provider/programs/GenuineProgram.h"

#include <algorithm>

namespace korvo::host {
namespace {

// Split in two because a hex escape takes in every hex digit behind it, and the E would count as
// one.
constexpr std::string_view nativeMark = "\x7f"
                                        "ELF";

struct Family {
    ProviderKind kind;
    std::string_view name;
    std::string_view nativePackage; // where a package keeps the native program under another name
    std::string_view script;
};
constexpr Family families[] = {
    {ProviderKind::Claude, "claude", "/@anthropic-ai/claude-code/bin/claude.exe", "/@anthropic-ai/claude-code/cli.js"},
    {ProviderKind::Codex, "codex", "", "/@openai/codex/bin/codex.js"},
    {ProviderKind::Opencode, "opencode", "/opencode-ai/bin/opencode.exe", "/opencode-ai/bin/opencode"},
};

bool isNumeric(std::string_view text)
{
    // "0" is a number here, "03" isn't.
    return !text.empty() && text.find_first_not_of("0123456789") == std::string_view::npos &&
           (text.size() == 1 || text[0] != '0');
}

// Letters, digits and hyphens between dots.
bool areIdentifiers(std::string_view text)
{
    for (;;) {
        const std::size_t dot = text.find('.');
        const std::string_view identifier = text.substr(0, dot);
        const auto fits = [](char character) {
            return (character >= '0' && character <= '9') || (character >= 'a' && character <= 'z') ||
                   (character >= 'A' && character <= 'Z') || character == '-';
        };
        if (identifier.empty() || !std::ranges::all_of(identifier, fits))
            return false;
        if (dot == std::string_view::npos)
            return true;
        text.remove_prefix(dot + 1);
    }
}

// "2.1.303", perhaps with "-beta.1" or "+build" behind it.
bool isSemanticVersion(std::string_view text)
{
    // The build part is cut off first, since it may hold hyphens: "2.1.303+a-b" has no pre-release
    // part.
    const std::size_t plus = text.find('+');
    if (plus != std::string_view::npos && !areIdentifiers(text.substr(plus + 1)))
        return false;
    text = text.substr(0, plus);
    const std::size_t hyphen = text.find('-');
    if (hyphen != std::string_view::npos && !areIdentifiers(text.substr(hyphen + 1)))
        return false;
    text = text.substr(0, hyphen);
    const std::size_t first = text.find('.');
    const std::size_t last = text.rfind('.');
    return first != std::string_view::npos && first != last && isNumeric(text.substr(0, first)) &&
           isNumeric(text.substr(first + 1, last - first - 1)) && isNumeric(text.substr(last + 1));
}

bool isRunByNode(std::string_view head)
{
    const std::size_t end = head.find('\n');
    if (end == std::string_view::npos)
        return false;
    std::string_view line = head.substr(0, end);
    line = line.substr(0, line.find_last_not_of('\r') + 1);
    if (line == "#!/usr/bin/env node")
        return true;
    // Any blank refuses the line, so node can't be given arguments here.
    return line.starts_with("#!/") && line.find_first_of(" \t") == std::string_view::npos && line.ends_with("/node");
}

} // namespace

bool isGenuineProgram(ProviderKind kind, std::string_view realPath, std::string_view head)
{
    const auto family = std::ranges::find(families, kind, &Family::kind);
    if (family == std::end(families))
        return false;
    if (!head.starts_with(nativeMark))
        return realPath.ends_with(family->script) && isRunByNode(head);

    const std::size_t slash = realPath.rfind('/');
    // Without a slash, `npos + 1` wraps to 0 and the whole path is the name.
    const std::string_view name = realPath.substr(slash + 1);
    const std::string_view folder = slash == std::string_view::npos ? std::string_view() : realPath.substr(0, slash);
    // An empty `nativePackage` must be skipped, because every path ends with the empty text.
    return name == family->name || (!family->nativePackage.empty() && realPath.ends_with(family->nativePackage)) ||
           // Claude Code keeps each version that it installs under that version's number.
           (kind == ProviderKind::Claude && folder.ends_with("/claude/versions") && isSemanticVersion(name));
}

} // namespace korvo::host
