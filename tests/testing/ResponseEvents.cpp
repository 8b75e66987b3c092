/*
 * Writes a model's answer as the text of a server-sent event stream. The stream opens with
 * "response.created", goes through the blocks in their order and, for a whole answer, closes with
 * "response.completed". A text block first arrives in pieces and then once more as a finished
 * item; other blocks come as finished items without pieces. The pieces and the finished item carry
 * the same id, made of the answer's number and the block's place, so that a reader can match them.
 */
#include "tests/testing/ResponseEvents.h"

#include "base/JsonWriter.h"

namespace korvo::testing {
namespace {

using Block = ProviderApi::Block;

// The result brings its own quotation marks, so the formats that take it have none around that
// place.
std::string quoted(std::string_view text)
{
    std::string json;
    json::Writer writer(json);
    writer.value(text);
    (void)writer.finish().value();
    return json;
}

// A comma follows the type, so `members` must hold at least one member. The empty line at the end
// is what closes an event in such a stream.
std::string event(std::string_view type, std::string_view members)
{
    return fmt::format("event: {0}\ndata: {{\"type\":\"{0}\",{1}}}\n\n", type, members);
}

std::string beginText(std::string_view id, std::string_view words)
{
    std::string events = event("response.output_item.added",
                               fmt::format(R"("item":{{"type":"message","role":"assistant","id":"{}","content":[]}})", id));
    // "Hello" goes out as "He" and "llo". An empty text still gives two deltas, both empty.
    const std::size_t half = words.size() / 2;
    for (const std::string_view piece : {words.substr(0, half), words.substr(half)})
        events += event("response.output_text.delta", fmt::format(R"("item_id":"{}","delta":{})", id, quoted(piece)));
    return events;
}

std::string wholeItem(std::string_view id, const Block& block)
{
    switch (block.kind) {
    case Block::text:
        return fmt::format(R"({{"type":"message","role":"assistant","id":"{}","content":[{{"type":"output_text","text":{}}}]}})",
                           id, quoted(block.words));
    case Block::thinking:
        return fmt::format(R"({{"type":"reasoning","id":"{}","summary":[{{"type":"summary_text","text":{}}}]}})", id,
                           quoted(block.words));
    default: break;
    }
    // "multi_agent_v1.spawn_agent" is a tool in a namespace.
    const std::size_t dot = block.name.find('.');
    // Without a dot, `dot + 1` wraps round from npos to 0, so the name below stays whole and no
    // namespace is written. With one, "multi_agent_v1.spawn_agent" gives the namespace
    // "multi_agent_v1" and the name "spawn_agent".
    const std::string space =
        dot == std::string_view::npos ? "" : fmt::format(R"("namespace":"{}",)", block.name.substr(0, dot));
    return fmt::format(R"({{"type":"function_call","id":"{0}","call_id":"call-{0}",{1}"name":"{2}","arguments":{3}}})", id,
                       space, block.name.substr(dot + 1), quoted(block.words));
}

} // namespace

std::string responseEvents(const std::vector<Block>& blocks, int number, bool isWhole)
{
    std::string events = event("response.created", fmt::format(R"("response":{{"id":"response-{}"}})", number));
    for (std::size_t place = 0; place < blocks.size(); ++place) {
        const std::string id = fmt::format("item-{}-{}", number, place);
        if (blocks[place].kind == Block::text)
            events += beginText(id, blocks[place].words);
        // In an answer that breaks off, the last block gets no finished item: a text ends after
        // its deltas, and a block of another kind leaves no trace.
        if (isWhole || place + 1 < blocks.size())
            events += event("response.output_item.done", fmt::format(R"("item":{})", wholeItem(id, blocks[place])));
    }
    if (isWhole)
        events += event("response.completed",
                        fmt::format(R"("response":{{"id":"response-{}","usage":{{"input_tokens":10,)"
                                    R"("input_tokens_details":null,"output_tokens":5,"output_tokens_details":null,)"
                                    R"("total_tokens":15}}}})",
                                    number));
    return events;
}

} // namespace korvo::testing
