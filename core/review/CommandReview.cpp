/*
 * Splits a line with CommandReader and hands its commands in order to reviewSimpleCommand, with a
 * PipelineState that carries facts from one command to the next. FirstFinding gathers the results
 * and tells when the loop can stop.
 */
#include "core/review/CommandReview.h"

#include "core/review/CommandReader.h"
#include "core/review/NestedReview.h"

namespace korvo::core {
namespace {

bool onlyExpandsAgentClient(std::string_view line)
{
    constexpr std::string_view name = "KORVO";
    for (std::size_t place = line.find(name); place != line.npos; place = line.find(name, place + name.size())) {
        const std::string_view before = line.substr(0, place);
        if (!before.ends_with('$') && !before.ends_with("${"))
            return false;
    }
    return true;
}

Finding reviewLine(std::string_view line, ReviewContext& context, unsigned depth, bool nested)
{
    if (depth >= maximumReviewDepth)
        return found(Risk::TooComplex);
    FirstFinding finding(context);
    PipelineState pipeline{.nested = nested};
    CommandReader reader(line);
    while (const auto command = reader.next()) {
        if (command->fault && finding.add(found(*command->fault)))
            return finding.get();
        if (finding.add(reviewSimpleCommand(command->words, context, depth, pipeline)))
            return finding.get();
        // Set after the review, so that it tells the next command about this one.
        pipeline.readsPipe = command->feedsPipe;
    }
    // A trusted call of the agent's client is trusted only by itself.
    if (pipeline.selfInvocation && pipeline.ordinaryCommand)
        finding.add(found(Risk::CannotRead));
    return finding.get();
}

} // namespace

std::optional<CommandFinding> reviewCommandLine(std::string_view line, ReviewContext& context, unsigned depth)
{
    // Nested lines keep the answer that was found for the outermost line.
    if (depth == 0)
        context.onlyExpandsAgentCommand = onlyExpandsAgentClient(line);
    return reviewLine(line, context, depth, false);
}

Finding reviewNestedLine(std::string_view line, const ReviewContext& context, unsigned depth, bool nested)
{
    // A `cd` in the nested line changes only this copy, so the outer line goes on in its own
    // directory.
    ReviewContext inner = context;
    return reviewLine(line, inner, depth, nested);
}

} // namespace korvo::core
