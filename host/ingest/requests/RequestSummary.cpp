/*
 * Turns a request into the one line by which people recognise it. `summarizeRequest` picks the
 * source by the record's kind: the first question, the command, the tool with its path, or the
 * record's text. Whatever it picks goes through `summarizeText`, which joins blanks, drops what
 * can't be seen and cuts to the limit.
 */
#include "host/ingest/requests/RequestSummary.h"

#include "base/Text.h"
#include "core/records/items/ToolValues.h"
#include "host/provider/QuestionForm.h"
#include "host/request/ToolPath.h"

namespace korvo::host {
namespace {

// Counted in bytes and with the ellipsis, which takes three: a text that is cut keeps at most 157
// bytes of its own.
constexpr std::size_t longest = 160;
constexpr std::string_view ellipsis = "…";

bool isBlank(char32_t character)
{
    return character == '\t' || character == '\n' || character == '\r' || character == ' ' || character == 0xa0;
}

// Control characters, and those that only change how others are shown.
bool isInvisible(char32_t character)
{
    // The first range includes tab and line breaks. `summarizeText` asks `isBlank` as well, so
    // that these leave a gap instead of vanishing.
    constexpr std::pair<char32_t, char32_t> ranges[] = {
        {0x00, 0x1f},     {0x7f, 0x9f},     {0xad, 0xad},     {0x61c, 0x61c},   {0x180e, 0x180e},
        {0x200b, 0x200f}, {0x202a, 0x202e}, {0x2060, 0x206f}, {0xfeff, 0xfeff}, {0xfff9, 0xfffb},
    };
    return std::ranges::any_of(
        ranges, [=](const auto& range) { return character >= range.first && character <= range.second; });
}

std::string_view questionText(const ProviderRecord& request, const json::Value& data)
{
    const auto form = parseQuestionForm(request.provider, data);
    return form ? form->front().question : request.text.value_or("");
}

} // namespace

std::string summarizeText(std::string_view text)
{
    std::string summary;
    if (!isUtf8(text))
        return summary;
    // A blank is only remembered here and written before the next visible character. Runs so
    // become one space, and none is left at either end.
    bool blank = false;
    while (!text.empty()) {
        const CodePoint character = firstCodePoint(text);
        const std::string_view bytes = text.substr(0, character.length);
        text.remove_prefix(character.length);
        if (isBlank(character.value))
            blank = !summary.empty();
        if (isBlank(character.value) || isInvisible(character.value))
            continue;
        const std::size_t length = summary.size() + blank + bytes.size();
        // Cuts only if the ellipsis would no longer fit after this character and the rest doesn't
        // fit either. With 160 letters, the 158th gives 158 + 2 = 160 and is kept; with 200 it
        // gives 158 + 42 and the ellipsis follows the 157th. The rest is counted raw, blanks
        // included.
        if (length + ellipsis.size() > longest && length + text.size() > longest)
            return summary += ellipsis;
        summary.append(std::exchange(blank, false), ' ').append(bytes);
    }
    return summary;
}

std::string nameWithPath(const ProviderRecord& record, const json::Value& data)
{
    const std::string_view name = record.name.value_or("");
    const std::string_view path = record.path.value_or(primaryToolPath(data).value_or(""));
    return fmt::format("{}{}{}", name, name.empty() || path.empty() ? "" : " ", path);
}

std::string summarizeRequest(const ProviderRecord& request, const json::Value& data)
{
    if (request.kind == ProviderRecordKind::Question)
        return summarizeText(questionText(request, data));
    if (request.kind != ProviderRecordKind::Approval)
        return summarizeText(request.text.value_or(""));
    Arena arena;
    // The command may lie in `arena`, which therefore has to live until `summarizeText` has made
    // its own string.
    const std::string_view command = core::readToolCommand(request, data, arena);
    return summarizeText(command.empty() ? nameWithPath(request, data) : command);
}

} // namespace korvo::host
