#include "core/terminal/TerminalInputReview.h"

#include "core/CallFrame.h"
#include "core/terminal/TypedLine.h"

namespace korvo::core {
namespace {

// A path inside the project is told from there.
std::string_view relativeTo(std::string_view project, std::string_view path)
{
    if (!path.starts_with('/') || project.empty())
        return path;
    while (project.ends_with('/'))
        project.remove_suffix(1);
    if (path == project)
        return ".";
    if (path.starts_with(project) && path[project.size()] == '/')
        return path.substr(project.size() + 1);
    return path;
}

} // namespace

Result<std::optional<InputVerdict>> reviewTypedInput(std::string_view input, std::string_view project,
                                                     std::span<char, 64> scratch)
{
    if (input.size() > maximumTypedInput)
        return Error::InputLimit;
    TypedLine line;
    for (const char key : input) {
        if (!feedTypedLine(line, static_cast<Byte>(key)))
            continue;
        ReviewContext context{.roots = {&project, 1}, .workingDirectory = {}, .scratchInside = true};
        if (const auto finding = reviewSubmittedLine(line.view(), line.unknown, context))
            return InputVerdict{reasonOf(finding->risk),
                                riskActionLine(finding->risk, relativeTo(project, finding->detail), scratch)};
        line.clear();
    }
    return std::nullopt;
}

} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

static_assert(sizeof(korvo_review_verdict) == 40 && offsetof(korvo_review_verdict, reason) == 8 &&
              offsetof(korvo_review_verdict, action) == 24);

korvo_status korvo_terminal_input_review(const uint8_t* input, size_t length, const uint8_t* project,
                                         size_t project_length, uint8_t* scratch, size_t scratch_length,
                                         korvo_review_verdict* verdict)
{
    if (scratch_length < 64 || !areSeparate({{scratch, scratch_length}, memoryOf(verdict)}) ||
        !isSound({input, length}) || !isSound({project, project_length}))
        return KORVO_INVALID_ARGUMENT;
    const auto risk = reviewTypedInput(asText({input, length}), asText({project, project_length}),
                                       std::span<char, 64>(reinterpret_cast<char*>(scratch), 64));
    if (!risk)
        return KORVO_INVALID_ARGUMENT;
    const InputVerdict told = risk->value_or(InputVerdict{"", ""});
    *verdict = {.destructive = risk->has_value(),
                .reason = {told.reason.data(), told.reason.size()},
                .action = {told.action.data(), told.action.size()}};
    return KORVO_SUCCESS;
}
