/*
 * Searches the JSON input of a tool call for commands and paths and returns the first risk it
 * meets. The constructor learns from the tool's name and the ACP kind what the tool does to files;
 * `run` then settles the working directory, on which relative paths depend, and walks the input.
 * `reviewMember` decides by a member's name whether its value is a command, a place or just
 * something to descend into. The rules themselves are those of core/review, and a risk is also
 * returned for input that can't be read or is too large.
 */
#include "host/ingest/requests/ToolRisk.h"

#include "core/review/ProjectPaths.h"
#include "core/review/Words.h"
#include "host/ingest/requests/RequestInput.h"
#include "host/provider/Members.h"

namespace korvo::host {
namespace {

using core::Risk;
using Finding = std::optional<Risk>;

// The input itself is at depth 0, and each array or object adds one for what it holds. A value at
// depth 16 is still reviewed, one at 17 ends the review as `TooComplex`.
constexpr unsigned deepest = 16;
constexpr std::size_t mostWords = 64; // of a command

// Holds both tool names and ACP kinds, as the constructor looks up either in it.
constexpr core::WordList writingTools = "Write Edit MultiEdit NotebookEdit fileChange edit write patch delete move";
constexpr core::WordList commandNames = "command cmd argv CommandLine";
// A `cwd` isn't listed: being outside is no finding by itself, it only moves the place from which
// relative paths count.
constexpr core::WordList pathNames =
    "file_path path Path filePath filepath notebook_path abs_path move_path movePath source_path destination_path "
    "directory destination new_path newPath target_path";

Finding riskOf(const std::optional<core::CommandFinding>& finding)
{
    return finding ? Finding(finding->risk) : std::nullopt;
}

// One review of one request.
class ToolReview {
public:
    explicit ToolReview(const ToolRequest& request) : request_(request)
    {
        project_.roots = request.roots;
        project_.resolver = request.resolver;
        // Temporary files count as inside, so that writing `/tmp/a` raises nothing.
        project_.scratchInside = true;
        if (const json::Value* const call = request.input.find("toolCall"))
            toolCall_ = *call;
        // Without a `toolCall` nothing is found here, the kind stays empty and the tool's name
        // alone decides.
        const std::string_view kind = textAt(toolCall_, "kind").value_or("");
        opensFolder_ = request.tool == "external_directory";
        writes_ = containsWord(writingTools, request.tool) || containsWord(writingTools, kind);
        deletes_ = request.tool == "delete" || kind == "delete";
    }

    // To be called once for each object, since it sets the working directory that `absolute`
    // starts from.
    Finding run()
    {
        if (!enterDirectory())
            return Risk::CannotRead;
        // The member's presence is enough, even with null as its value. It comes before the walk,
        // so it wins over any risk of the command.
        if (request_.input.find("networkApprovalContext"))
            return Risk::AllowsNetwork;
        const Finding finding = reviewValue(request_.input, 0);
        // A request to open a folder is a finding even if it names no path, as with an input of
        // `{}`.
        return !finding && opensFolder_ ? Risk::OpensOutsideProject : finding;
    }

private:
    // Where the tool runs. False when only a shell could tell.
    bool enterDirectory()
    {
        // At this point no working directory is set, so a relative one counts from the first root
        // that isn't empty: `../other` with the root `/p` lies outside the project.
        const std::string_view directory = findDirectory();
        if (core::hasExpansion(directory))
            return false;
        if (directory.empty())
            return true;
        const auto whole = absolute(directory, directory_);
        // May be a view into `directory_`, which is why that buffer is a member and not local.
        project_.workingDirectory = whole.value_or("");
        return whole.has_value();
    }

    std::string_view findDirectory() const
    {
        const json::Value* const rawInput = toolCall_.find("rawInput");
        const json::Value* const metadata = request_.input.find("metadata");
        // The order is the precedence: the input's own directory, then that of the ACP call, then
        // that of the metadata. A null member counts as absent, and the search goes on.
        const std::pair<const json::Value*, std::string_view> places[] = {{&request_.input, "cwd"},
                                                                          {&request_.input, "Cwd"},
                                                                          {rawInput, "cwd"},
                                                                          {rawInput, "Cwd"},
                                                                          {metadata, "cwd"}};
        for (const auto& [object, name] : places)
            if (const json::Value* const directory = object ? optionalMember(*object, name) : nullptr)
                return directory->string().value_or("");
        return {};
    }

    // A relative path counts from where the tool runs, or else from the project. None when it's too long.
    std::optional<std::string_view> absolute(std::string_view path, std::span<char, 4096> buffer) const
    {
        // The result views either `path` or `buffer`, so both must outlive it. An absolute path
        // comes back as it is and leaves the buffer alone.
        std::string_view base = project_.workingDirectory;
        if (base.empty())
            if (const auto root = std::ranges::find_if_not(request_.roots, &std::string_view::empty);
                root != request_.roots.end())
                base = *root;
        return path.starts_with('/') || base.empty() ? path : core::joinPath(base, path, buffer);
    }

    // Goes depth first in the order of the input and stops at the first finding. A text or number
    // has neither elements nor members and so ends a branch.
    Finding reviewValue(const json::Value& value, unsigned depth)
    {
        if (depth > deepest)
            return Risk::TooComplex;
        for (const json::Value& element : value.elements())
            if (const Finding finding = reviewValue(element, depth + 1))
                return finding;
        for (const json::Member& member : value.members())
            if (const Finding finding = reviewMember(value, member, depth + 1))
                return finding;
        return std::nullopt;
    }

    Finding reviewMember(const json::Value& object, const json::Member& member, unsigned depth)
    {
        const auto& [name, value] = member;
        // The name alone isn't enough: without `ownReview` this member is walked like any other.
        // With it, only its `item` is reviewed.
        if (name == "korvoReview" && request_.ownReview) {
            const json::Value* const item = value.find("item");
            return item ? reviewValue(*item, depth) : std::nullopt;
        }
        // Commands are checked before places and not descended into, since `reviewCommand` has
        // then seen the whole value.
        if (containsWord(commandNames, name))
            return reviewCommand(object, name, value);
        if (const Finding finding = reviewPlace(object, name, value))
            return finding;
        return reviewValue(value, depth);
    }

    // ---- Commands ---------------------------------------------------------------------------------------------------

    Finding reviewCommand(const json::Value& object, std::string_view name, const json::Value& command)
    {
        // `args` matters only beside `command`, and null counts as none: `rm -rf a` with null
        // `args` is read as a whole line. With a list, `rm` must be the bare program, and `rm x`
        // is `CannotRead`. The list has to stay below `mostWords` because the program takes one
        // place.
        const json::Value* const arguments = optionalMember(object, "args");
        // An array is already split into words, so nothing in it is taken apart again and `a b`
        // stays one argument.
        if (!command.string())
            return reviewWords({}, command.elements());
        if (name != "command" || !arguments)
            return reviewLine(*command.string());
        // The program's name stands alone here. One that only a shell could take apart is something else.
        if (!arguments->isArray() || arguments->elements().size() >= mostWords ||
            command.string()->find_first_of("\t\n &();|") != std::string_view::npos)
            return Risk::CannotRead;
        const core::ShellWord program = core::ShellWord::literal(*command.string());
        return reviewWords({&program, 1}, arguments->elements());
    }

    // Every line starts from the project's own context, so a `cd` in one pattern has no effect on
    // the next.
    Finding reviewLine(std::string_view line)
    {
        core::ReviewContext context = project_; // a `cd` in the line changes it
        return riskOf(core::reviewCommandLine(line, context));
    }

    Finding reviewWords(std::span<const core::ShellWord> program, std::span<const json::Value> more)
    {
        // Must come before the copying below, which fills an array of exactly `mostWords` without
        // further checks.
        if (program.size() + more.size() > mostWords)
            return Risk::TooComplex;
        std::array<core::ShellWord, mostWords> words;
        auto end = std::ranges::copy(program, words.begin()).out;
        for (const json::Value& word : more) {
            if (!word.string())
                return Risk::TooComplex;
            *end++ = core::ShellWord::literal(*word.string());
        }
        // A copy for the same reason as in `reviewLine`: the review of one command must not move
        // the directory for the next.
        core::ReviewContext context = project_;
        core::PipelineState pipeline;
        return riskOf(core::reviewSimpleCommand({words.begin(), end}, context, 0, pipeline));
    }

    // ---- Paths ------------------------------------------------------------------------------------------------------

    Finding reviewPlace(const json::Value& object, std::string_view name, const json::Value& value)
    {
        if (name == "patterns")
            return reviewPatterns(object, value);
        if (name == "grantRoot" && value.string())
            return reviewGrant(*value.string());
        // `pattern` is a path only for Glob. For Grep it is the text to look for, so `/etc` there
        // means nothing, while its `glob` does select files.
        const bool isGlob = (request_.tool == "Glob" || request_.tool == "glob") && name == "pattern";
        const bool isFilter = (request_.tool == "Grep" || request_.tool == "grep") && name == "glob";
        // Null means that the parameter isn't used, like the `move_path` of a change that moves
        // nothing. Any other value that isn't a string can't be judged and is `CannotRead`.
        if ((!isGlob && !isFilter && !containsWord(pathNames, name)) || value.isNull())
            return std::nullopt;
        if (!value.string())
            return Risk::CannotRead;
        return isGlob || isFilter ? reviewSearch(object, *value.string())
                                  : reviewPath(object, *value.string(), project_);
    }

    // What OpenCode asks to be allowed: commands for its shell, else files.
    Finding reviewPatterns(const json::Value& object, const json::Value& patterns)
    {
        for (const json::Value& pattern : patterns.elements()) {
            if (!pattern.string())
                continue;
            const Finding finding = request_.tool == "bash" ? reviewLine(*pattern.string())
                                                            : reviewPath(object, *pattern.string(), project_);
            if (finding)
                return finding;
        }
        return std::nullopt;
    }

    // Has a risk of its own, because a grant goes beyond the one call: whether the tool reads,
    // writes or deletes plays no part.
    Finding reviewGrant(std::string_view root) const
    {
        if (core::hasExpansion(root))
            return Risk::CannotRead;
        return core::isOutsideProject(project_, root) ? Finding(Risk::GrantsOutsideProject) : std::nullopt;
    }

    // A pattern of files counts from the folder that is searched.
    Finding reviewSearch(const json::Value& object, std::string_view pattern) const
    {
        core::ReviewContext folder = project_;
        // `folder` may view this buffer, so it has to live until `reviewPath` is done.
        std::array<char, 4096> buffer;
        if (const json::Value* const path = optionalMember(object, "path")) {
            const auto base = path->string() ? absolute(*path->string(), buffer) : std::nullopt;
            if (!base)
                return Risk::CannotRead;
            folder.workingDirectory = *base;
        }
        return reviewPath(object, pattern, folder);
    }

    Finding reviewPath(const json::Value& object, std::string_view path, const core::ReviewContext& context) const
    {
        // Comes first, since a path that a shell would still change can't be placed inside or
        // outside.
        if (core::hasExpansion(path))
            return Risk::CannotRead;
        if (!core::isOutsideProject(context, path))
            return std::nullopt;
        // From here on the path is outside, and the most specific description wins: opening, then
        // deleting, then writing. A tool that is none of these counts as reading.
        if (opensFolder_)
            return Risk::OpensOutsideProject;
        // Codex tells what happens to a file in an object beside its path, `{"type":"delete"}`.
        // Such a change is a deletion even though the tool `fileChange` is listed as writing.
        const json::Value* const change = object.find("kind");
        if (deletes_ || (change && textAt(*change, "type") == "delete"))
            return Risk::DeletesFileOutsideProject;
        return writes_ ? Risk::WritesOutsideProject : Risk::ReadsOutsideProject;
    }

    // Only referred to, so the request must outlive the review.
    const ToolRequest& request_;
    json::Value toolCall_; // of ACP
    // Set up by the constructor and `enterDirectory`, then left as it is during the walk; whoever
    // needs another directory copies it.
    core::ReviewContext project_;
    std::array<char, 4096> directory_;
    // This and the next two are settled in the constructor and hold for every path in the input,
    // whereas a change's own `kind` holds only for its path.
    bool opensFolder_ = false;
    bool writes_ = false;
    bool deletes_ = false;
};

} // namespace

std::optional<Risk> reviewToolRisk(const ToolRequest& request)
{
    return ToolReview(request).run();
}

} // namespace korvo::host
