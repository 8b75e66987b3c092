/*
 * Turns requests, their endings and the state of decisions into maps and lists of plain values
 * that QML can read. Each conversion copies, so a view holds a snapshot and gets a new map when
 * something changes. The keys and the order within the inner lists are what the QML side relies
 * on, so both sides have to change together.
 */
#include "app/requests/views/ShownRequests.h"

namespace korvo::views {
namespace {

QString text(const std::string& value)
{
    return QString::fromStdString(value);
}

QVariantMap shown(const RequestContent::Question& question)
{
    QVariantList options; // as `Question` takes them
    for (const RequestContent::Option& option : question.options)
        options.push_back(QVariantList{text(withMarks(option.label)), text(option.detail), option.isRisky});
    return {{"header", text(question.header)}, {"text", text(question.text)},         {"options", options},
            {"several", question.several},     {"isSecret", question.isSecret}, {"allowsOther", question.allowsOther}};
}

QVariantMap shown(const Decisions::State& state)
{
    QVariantList given;
    for (const AnswerDraft::Given& one : state.draft.given) {
        QVariantList picked;
        for (const std::int32_t option : one.picked)
            picked.push_back(option);
        given.push_back(QVariantMap{{"picked", picked}, {"typed", text(one.typed)}});
    }
    return {{"phase", Shape<Decisions::Phase>::toQml(state.phase)},
            {"kind", Shape<Decisions::Kind>::toQml(state.kind)},
            {"subject", text(state.subject)},
            {"problem", text(state.problem)},
            {"time", state.time},
            {"left", state.left},
            {"until", state.until},
            {"rests", state.rests},
            {"given", given},
            {"isAnswered", state.isAnswered},
            {"isTooLong", state.isTooLong}};
}

} // namespace

QVariantMap Shape<RequestContent>::toQml(const RequestContent& content)
{
    QVariantList longParts, shortParts, questions;
    for (const RequestContent::Part& part : content.parts)
        (part.isShort() ? shortParts : longParts).push_back(QVariantList{text(part.name), text(part.value)});
    for (const RequestContent::Question& question : content.questions)
        questions.push_back(shown(question));
    return {{"isApproval", content.isApproval},
            {"tool", text(content.tool)},
            {"text", text(content.text)},
            {"command", text(content.command)},
            {"longParts", longParts},
            {"shortParts", shortParts},
            {"canApprove", content.canApprove},
            {"isRisky", content.isRisky},
            {"action", text(content.action)},
            {"warning", text(content.warning)},
            {"reason", text(content.reason)},
            {"wasRejected", content.wasRejected},
            {"questions", questions},
            {"isSimple", content.isSimple()},
            {"canAnswer", content.canAnswer()}};
}

QVariantMap Shape<RequestEnding>::toQml(const RequestEnding& ending)
{
    return {{"kind", Shape<RequestEnding::Kind>::toQml(ending.kind)},
            {"subject", text(ending.subject)},
            {"place", text(ending.place)}};
}

QVariantMap Shape<std::map<std::string, Decisions::State>>::toQml(const std::map<std::string, Decisions::State>& states)
{
    QVariantMap all;
    // A request without a state has no entry, so a view has to expect a missing key.
    for (const auto& [request, state] : states)
        all.insert(text(request), shown(state));
    return all;
}

} // namespace korvo::views
