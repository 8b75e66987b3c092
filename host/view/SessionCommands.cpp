/*
 * Collects the slash commands that lie as files in an agent's project and home. findCommands walks
 * a fixed table of folders and hands each fitting one to addSkills or addCommandFiles. Both run
 * the directory loop in addFound and differ only in how an entry becomes text and a default name.
 * readFrontMatter turns that text into a command, and addCommand merges it into the list. The
 * order of the table decides whose command stays when two have the same name.
 */
#include "host/view/SessionCommands.h"

#include "base/FileDescriptor.h"
#include "base/Text.h"
#include "host/provider/CommandCatalogue.h"
#include "host/view/ProjectFiles.h"

#include <dirent.h>
#include <fcntl.h>

namespace korvo::host {
namespace {

constexpr std::size_t readOfFile = 2'048;
constexpr std::size_t longestDescription = 80;
constexpr std::string_view skillFile = "SKILL.md";
constexpr std::string_view commandEnding = ".md";

struct CommandFolder {
    std::string_view provider; // empty: every agent looks there
    bool isInHome;
    bool holdsSkills;
    std::string_view path;
};

// Project folders come before those in the home, so a project's command keeps its place and
// description against one of the same name from the home, which can only fill in a missing
// description.
constexpr CommandFolder folders[] = {
    {"", false, true, ".agents/skills"},
    {"claude", false, true, ".claude/skills"},
    {"claude", false, false, ".claude/commands"},
    {"codex", false, true, ".codex/skills"},
    {"opencode", false, true, ".opencode/skills"},
    {"opencode", false, false, ".opencode/commands"},
    {"", true, true, ".agents/skills"},
    {"claude", true, true, ".claude/skills"},
    {"claude", true, false, ".claude/commands"},
    {"codex", true, true, ".codex/skills"},
    {"codex", true, false, ".codex/prompts"},
    {"acp", true, true, ".gemini/config/skills"},
    {"opencode", true, true, ".config/opencode/skills"},
    {"opencode", true, false, ".config/opencode/commands"},
};

std::string_view unquoted(std::string_view text)
{
    // A lone quote mark has equal ends too, but size() - 2 would wrap around for it.
    const bool isQuoted =
        text.size() >= 2 && text.front() == text.back() && (text.front() == '\'' || text.front() == '"');
    return isQuoted ? text.substr(1, text.size() - 2) : text;
}

std::string_view withoutSlash(std::string_view name)
{
    return name.starts_with('/') ? name.substr(1) : name;
}

bool isPlainText(std::string_view text)
{
    // The byte is taken as unsigned, because with a signed char the bytes of a multi-byte
    // character would be negative and count as below 0x20.
    return isUtf8(text) && std::ranges::none_of(text, [](unsigned char c) { return c < 0x20 || c == 0x7F; });
}

// Takes the first line off.
std::string_view takeLine(std::string_view& text)
{
    const std::size_t end = text.find('\n');
    const std::string_view line = text.substr(0, end);
    // Without a line end the rest is used up here. npos + 1 would wrap to 0 and give the same text
    // again, and the loop in readFrontMatter would not end.
    text = end == text.npos ? std::string_view() : text.substr(end + 1);
    return trimmed(line);
}

std::optional<std::string_view> valueOf(std::string_view line, std::string_view name)
{
    if (!line.starts_with(name))
        return std::nullopt;
    return unquoted(trimmed(line.substr(name.size())));
}

struct CloseFolder {
    void operator()(DIR* folder) const { ::closedir(folder); }
};
using Folder = std::unique_ptr<DIR, CloseFolder>;

Folder openFolder(int parent, const char* path)
{
    const int folder = ::openat(parent, path, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder < 0)
        return nullptr;
    // Only a successful fdopendir takes the descriptor over, to be closed by closedir; after a
    // failure it still belongs to this function.
    DIR* const opened = ::fdopendir(folder);
    if (!opened)
        FileDescriptor{folder}; // closes it
    return Folder(opened);
}

// `read` gives an entry's text and default name, or nothing for what isn't one.
struct FoundFile {
    std::string text;
    std::string_view name;
};

template <class Read>
void addFound(SlashCommands& list, std::size_t most, std::string_view base, std::string_view path, Read read)
{
    if (list.size() >= most)
        return;
    // "/a//" becomes "/a", and "/" becomes empty since npos + 1 is 0, so the format below puts
    // exactly one slash before the path.
    const std::string root(base.substr(0, base.find_last_not_of('/') + 1));
    const Folder folder = openFolder(AT_FDCWD, fmt::format("{}/{}", root, path).c_str());
    while (folder && list.size() < most) {
        const dirent* const entry = ::readdir(folder.get());
        if (!entry)
            break;
        if (entry->d_name[0] == '.')
            continue;
        // The name found may point into the entry, which the next readdir can overwrite;
        // readFrontMatter copies it into the command before that.
        const std::optional<FoundFile> found = read(::dirfd(folder.get()), *entry);
        if (auto command = found ? readFrontMatter(found->text, found->name) : std::nullopt)
            addCommand(list, most, std::move(*command));
    }
}

// Some file systems don't tell.
bool mayBe(const dirent& entry, unsigned char type)
{
    return entry.d_type == type || entry.d_type == DT_LNK || entry.d_type == DT_UNKNOWN;
}

} // namespace

void addCommand(SlashCommands& list, std::size_t most, SlashCommand command)
{
    const auto known = std::ranges::find(list, command.name, &SlashCommand::name);
    if (known == list.end()) {
        // A full list takes no new name, but a known one can still get its description.
        if (list.size() < most)
            list.push_back(std::move(command));
    } else if (known->description.empty()) {
        known->description = std::move(command.description);
    }
}

std::optional<SlashCommand> readFrontMatter(std::string_view text, std::string_view defaultName)
{
    constexpr std::string_view fence = "---";
    std::string_view name = defaultName;
    std::string_view description;
    // Text that doesn't open with a fence has no front matter, so the default name and an empty
    // description remain.
    if (takeLine(text) == fence)
        while (!text.empty()) {
            const std::string_view line = takeLine(text);
            if (line == fence)
                break;
            if (const auto value = valueOf(line, "name:")) {
                // An unusable name leaves the earlier one standing, while an unusable description
                // below clears an earlier one.
                if (isCommandName(withoutSlash(*value)))
                    name = withoutSlash(*value);
            } else if (const auto about = valueOf(line, "description:")) {
                const std::string_view plain = trimmed(*about, " \t\r\n");
                // The limit is in bytes but cuts between characters: 79 letters and a two-byte one
                // make 81, so only the 79 stay.
                description = isPlainText(plain) ? utf8Prefix(plain, longestDescription) : std::string_view();
            }
        }
    name = withoutSlash(name);
    if (!isCommandName(name))
        return std::nullopt;
    return SlashCommand{std::string(name), std::string(description), {}};
}

void addSkills(SlashCommands& list, std::size_t most, std::string_view base, std::string_view path)
{
    addFound(list, most, base, path, [](int folder, const dirent& entry) -> std::optional<FoundFile> {
        const Folder skill = mayBe(entry, DT_DIR) ? openFolder(folder, entry.d_name) : nullptr;
        auto text = skill ? readFileHead(::dirfd(skill.get()), skillFile.data(), readOfFile) : std::nullopt;
        if (!text)
            return std::nullopt;
        return FoundFile{std::move(*text), entry.d_name};
    });
}

void addCommandFiles(SlashCommands& list, std::size_t most, std::string_view base, std::string_view path)
{
    addFound(list, most, base, path, [](int folder, const dirent& entry) -> std::optional<FoundFile> {
        std::string_view name = entry.d_name;
        if (!mayBe(entry, DT_REG) || !name.ends_with(commandEnding))
            return std::nullopt;
        name.remove_suffix(commandEnding.size());
        auto text = readFileHead(folder, entry.d_name, readOfFile);
        if (!text)
            return std::nullopt;
        return FoundFile{std::move(*text), name};
    });
}

SlashCommands findCommands(std::string_view provider, std::string_view project, std::string_view home,
                           std::size_t most)
{
    SlashCommands found;
    for (const CommandFolder& folder : folders) {
        const std::string_view base = folder.isInHome ? home : project;
        // An unknown home is empty and is passed over here, as is a relative path.
        if (!base.starts_with('/') || (!folder.provider.empty() && folder.provider != provider))
            continue;
        const auto add = folder.holdsSkills ? addSkills : addCommandFiles;
        add(found, most, base, folder.path);
    }
    return found;
}

} // namespace korvo::host
