/*
 * Works out what to call a project and which slash commands its files offer, so that a request
 * needn't read the disk itself. Both lookups ask a KeptAnswers with a text as the key; the
 * function given to it in the constructor turns that key back into paths and reads the files.
 * While no answer is known, place falls back on the path alone and commands on an empty list.
 */
#include "host/view/SessionProjects.h"

#include "host/view/ProjectFiles.h"

namespace korvo::host {
namespace {

constexpr std::size_t gitFileLimit = 4'096;
constexpr std::int64_t placesStayFresh = 60'000'000'000;
constexpr std::int64_t commandsStayFresh = 5'000'000'000; // people add one and want to use it

// What an agent announces may take all places of a list but these.
constexpr std::size_t mostOnDisk = 192;

std::string_view withoutSlashes(std::string_view path)
{
    // When there is no other character, npos + 1 wraps to 0, so "/" and "" both give "".
    return path.substr(0, path.find_last_not_of('/') + 1);
}

std::string_view parentOf(std::string_view path)
{
    const std::size_t slash = path.rfind('/');
    return slash == path.npos ? std::string_view() : withoutSlashes(path.substr(0, slash));
}

std::string_view lastName(std::string_view path)
{
    return path.substr(path.rfind('/') + 1);
}

// The repository that a working tree belongs to, by its ".git" or else by the folder that it lies in.
std::optional<std::string_view> repositoryOf(std::string_view project, std::string_view gitFile)
{
    constexpr std::string_view pointer = "gitdir:";
    constexpr std::string_view worktrees = "/.git/worktrees/";
    const std::string_view line = trimmed(gitFile.substr(0, gitFile.find('\n')));
    if (line.starts_with(pointer)) {
        const std::string_view folder = trimmed(line.substr(pointer.size()), " ");
        // A Git file with "gitdir: /src/app/.git/worktrees/fix" gives "/src/app". A pointer
        // elsewhere, as a submodule has, falls through to the folder check.
        if (const std::size_t end = folder.find(worktrees); end != folder.npos)
            return withoutSlashes(folder.substr(0, end));
    }
    if (const std::string_view parent = parentOf(project); lastName(parent) == ".worktrees")
        return parentOf(parent);
    return std::nullopt;
}

// A kind of agent and a project as one question; no kind has a colon.
std::string questionFor(std::string_view provider, std::string_view project)
{
    return fmt::format("{}:{}", provider, project);
}

} // namespace

ProjectPlace placeOfProject(std::string_view project, const std::optional<std::string>& gitFile)
{
    // Trailing slashes go first, since the name is split off at the last slash: "/src/app/" would
    // otherwise get an empty one.
    project = withoutSlashes(project);
    const auto repository = repositoryOf(project, gitFile ? std::string_view(*gitFile) : std::string_view());
    if (!repository)
        return {std::string(lastName(project)), std::nullopt};
    return {std::string(lastName(*repository)), std::string(lastName(project))};
}

SessionProjects::SessionProjects(Workers& workers, std::string home, std::function<void()> arrived)
    : places_(
          workers,
          [](const std::string& project) {
              return placeOfProject(
                  project, readSmallFile(fmt::format("{}/.git", withoutSlashes(project)), gitFileLimit));
          },
          placesStayFresh, arrived),
      commands_(
          workers,
          [home = std::move(home)](const std::string& question) {
              const std::string_view asked = question;
              // The first colon parts the two, so a project's path may hold more of them:
              // "codex:/a:b" gives "/a:b".
              const std::size_t colon = asked.find(':');
              return findCommands(asked.substr(0, colon), asked.substr(colon + 1), home, mostOnDisk);
          },
          commandsStayFresh, arrived)
{
}

ProjectPlace SessionProjects::place(std::string_view project, AnswerWait& wait)
{
    const ProjectPlace* const known = places_.find(std::string(project), wait);
    // Without the text of ".git", a working tree outside a ".worktrees" folder goes by its own
    // folder's name until the answer is there.
    return known ? *known : placeOfProject(project, std::nullopt);
}

SlashCommands SessionProjects::commands(std::string_view provider, std::string_view project, AnswerWait& wait)
{
    const SlashCommands* const known = commands_.find(questionFor(provider, project), wait);
    return known ? *known : SlashCommands();
}

} // namespace korvo::host
