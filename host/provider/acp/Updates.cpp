/*
 * Turns one session update of an ACP agent into provider records and adds them to the caller's
 * list. A reader made for that one update fills a single record, which begins as a status, and the
 * word in `sessionUpdate` chooses the method that completes it. Chunks of messages and thoughts
 * become one record each, while a tool call can be followed by further results for the media in
 * its content. A field of the wrong form ends the reading with an error, but an update of an
 * unknown kind is still recorded.
 */
#include "host/provider/acp/Updates.h"

#include "base/Hash.h"
#include "base/Text.h"
#include "host/provider/CommandCatalogue.h"
#include "host/provider/Cost.h"
#include "host/provider/Members.h"
#include "host/provider/acp/Configuration.h"
#include "host/provider/acp/Content.h"

namespace korvo::host::acp {
namespace {

// One byte less than 1 MiB (1,048,576). It limits each JSON text built here except the small one
// in readCurrentMode.
constexpr std::size_t longestData = 1'048'575;
constexpr std::size_t mostMedia = 32; // of one tool call

enum class Update : std::uint8_t {
    UserMessage,
    AgentMessage,
    AgentThought,
    ToolCall,
    ToolCallUpdate,
    Plan,
    AvailableCommands,
    CurrentMode,
    ConfigOption,
    SessionInfo,
    Usage,
};

constexpr auto names(Enumeration<Update>)
{
    using enum Update;
    return enumeration<Update>({{"user_message_chunk", UserMessage},
                                {"agent_message_chunk", AgentMessage},
                                {"agent_thought_chunk", AgentThought},
                                {"tool_call", ToolCall},
                                {"tool_call_update", ToolCallUpdate},
                                {"plan", Plan},
                                {"available_commands_update", AvailableCommands},
                                {"current_mode_update", CurrentMode},
                                {"config_option_update", ConfigOption},
                                {"session_info_update", SessionInfo},
                                {"usage_update", Usage}});
}

// A word outside these four is an error, not a guess, so a tool call with an unknown status isn't
// recorded at all.
Result<ToolStatus> readToolStatus(std::string_view word)
{
    if (word == "pending")
        return ToolStatus::Pending;
    if (word == "in_progress")
        return ToolStatus::Running;
    if (word == "completed")
        return ToolStatus::Completed;
    if (word == "failed")
        return ToolStatus::Failed;
    return Error::UnsupportedProviderVariant;
}

// An omitted item gets the same title whatever its kind, so that is tested before the switch.
std::string_view contentTitle(const ContentItem& item)
{
    if (item.omitted)
        return "ACP content omitted";
    switch (item.kind) {
    case ContentKind::Image: return "ACP image";
    case ContentKind::Audio: return "ACP audio";
    case ContentKind::ResourceLink: return "ACP reference";
    default: return "ACP resource";
    }
}

// Chunks and tool media share this one shape, so an item is found under the same key in either
// kind of record.
Result<std::string_view> writeContentData(const ContentItem& item, Arena& arena)
{
    json::Writer writer(arena, {.limit = longestData});
    return writer.beginObject().member("korvoACPContent", item).endObject().finish();
}

// Serves one update only: the methods fill the shared record_ step by step, and nothing resets it
// for a second read. The update, the arena and the list are held by reference and must outlive the
// reader.
class UpdateReader {
public:
    UpdateReader(const json::Value& update, std::string_view session, Arena& arena, RecordList& records)
        : update_(update), arena_(arena), records_(records)
    {
        record_.provider = AgentKind::Acp;
        record_.kind = ProviderRecordKind::Status;
        record_.sessionId = session;
    }

    Outcome read()
    {
        const std::string_view word = TRY(requiredStringMember(update_, "sessionUpdate"));
        const auto kind = valueNamed<Update>(word);
        // An unknown word isn't kept: the record gets this fixed name and goes without data.
        record_.name = kind ? word : "provider_state_unmapped";
        if (!kind)
            return records_.add(record_);
        switch (*kind) {
        case Update::UserMessage: return readChunk(ProviderRecordKind::Message, MessageRole::User);
        case Update::AgentMessage: return readChunk(ProviderRecordKind::Message, MessageRole::Assistant);
        case Update::AgentThought: return readChunk(ProviderRecordKind::Reasoning, MessageRole::Assistant);
        case Update::ToolCall:
        case Update::ToolCallUpdate: return readToolCall();
        case Update::AvailableCommands: TRY(readCommands()); break;
        case Update::CurrentMode: TRY(readCurrentMode()); break;
        case Update::ConfigOption:
            record_.data = {TRY(writeConfigurationData(TRY(readAgentConfiguration(update_, arena_)), arena_))};
            break;
        // The cost is taken out first, then the raw update is kept as for a plan. A cost in
        // another currency can therefore still be found in the data.
        case Update::Usage: TRY(readCost()); [[fallthrough]];
        case Update::Plan:
        case Update::SessionInfo: record_.data = {update_.raw()}; break;
        }
        return records_.add(record_);
    }

private:
    Outcome readChunk(ProviderRecordKind kind, MessageRole role)
    {
        const json::Value content = TRY(requiredObject(update_, "content"));
        record_.kind = kind;
        record_.role = role;
        // Drops the update's word that read() put here. A text chunk stays without a name; other
        // content gets a title below.
        record_.name.reset();
        if (TRY(readContentKind(content)) == ContentKind::Text) {
            record_.text = TRY(requiredStringMember(content, "text"));
            // Only text is marked as a piece to be joined to others. An image or a resource comes
            // whole, and leaves the mode as it was.
            record_.mode = RecordMode::Delta;
        } else {
            const ContentItem item = TRY(readContentItem(content, arena_));
            record_.name = contentTitle(item);
            record_.data = {TRY(writeContentData(item, arena_))};
        }
        return records_.add(record_);
    }

    // Serves the first report of a call and its later updates alike. Title, status and kind may
    // each be absent, and an absent status stays unset instead of being taken for pending.
    Outcome readToolCall()
    {
        record_.toolId = TRY(requiredIdentifier(update_, "toolCallId"));
        record_.name = TRY(optionalString(update_, "title"));
        if (const auto status = TRY(optionalString(update_, "status")))
            record_.toolStatus = TRY(readToolStatus(*status));
        const auto kind = TRY(optionalString(update_, "kind"));
        // Any other kind, or none, makes a plain tool call; the agent's own word can still be read
        // in the raw data.
        record_.kind = kind == "edit"      ? ProviderRecordKind::FileEdit
                       : kind == "execute" ? ProviderRecordKind::Command
                                           : ProviderRecordKind::ToolCall;
        // Set before the content is looked at, because readToolContent replaces it only when it
        // finds media.
        record_.data = {update_.raw()};
        const json::Value* const content = optionalMember(update_, "content");
        if (!content)
            return records_.add(record_);
        if (!content->isArray())
            return Error::InvalidProviderField;
        // Media gather in a list of their own first. A fault in a late entry then leaves records_
        // untouched, and the call is added ahead of the results that name it as their parent.
        RecordList media(arena_);
        TRY(readToolContent(*content, media));
        TRY(records_.add(record_));
        for (const ProviderRecord& result : media.records())
            TRY(records_.add(result));
        return {};
    }

    // Media become results of their own; the call keeps the rest, and in their place the ids of those results.
    Outcome readToolContent(const json::Value& content, RecordList& media)
    {
        json::Writer kept(arena_, {.limit = longestData});
        kept.beginArray();
        // Counts every entry, not just media: in text, image, image the two images have the
        // positions 1 and 2.
        std::uint64_t position = 0;
        for (const json::Value& entry : content.elements())
            TRY(readToolEntry(entry, position++, kept, media));
        const std::string_view rebuilt = TRY(kept.endArray().finish());
        // Nothing was taken out, so the raw update set by readToolCall stands.
        if (media.records().empty())
            return {};
        json::Writer writer(arena_, {.limit = longestData});
        writer.beginObject();
        // Copies the members as they came and in their order, with only `content` exchanged for
        // the rebuilt array.
        for (const json::Member& member : update_.members())
            writer.key(member.name).raw(member.name == "content" ? rebuilt : member.value.raw());
        record_.data = {TRY(writer.endObject().finish())};
        return {};
    }

    // Writes exactly one entry to `kept` for each one it reads without an error, so the rebuilt
    // array has the length and order of the agent's.
    Outcome readToolEntry(const json::Value& entry, std::uint64_t position, json::Writer& kept, RecordList& media)
    {
        const std::string_view type = TRY(requiredStringMember(entry, "type"));
        if (type != "content" && type != "diff" && type != "terminal")
            return Error::UnsupportedProviderVariant;
        if (type != "content") {
            kept.raw(entry.raw());
            return {};
        }
        const json::Value block = TRY(requiredObject(entry, "content"));
        const ContentKind kind = TRY(readContentKind(block));
        if (kind == ContentKind::Text) {
            kept.raw(entry.raw());
        } else if (media.records().size() == mostMedia) {
            // From the 33rd medium on only this note remains: the item isn't read further and gets
            // no result. The text repeats the value of mostMedia, so the two must change together.
            kept.beginObject().member("type", "content").member("omitted", "tool media item limit (32)").endObject();
        } else {
            const std::string_view id = TRY(addMedia(TRY(readContentItem(block, arena_)), position, media));
            kept.beginObject().member("type", "content").member("korvo_content_item", id).member("kind", kind);
            kept.endObject();
        }
        return {};
    }

    // Its id takes in the position: the same picture twice is two results.
    Result<std::string_view> addMedia(const ContentItem& item, std::uint64_t position, RecordList& media)
    {
        // Written as eight bytes, highest first, so that the id doesn't depend on the byte order
        // of the machine.
        std::array<Byte, 8> place;
        storeBigEndian(place.data(), position);
        const std::string_view data = TRY(writeContentData(item, arena_));
        // The call's id goes in too, so one picture in two calls has two ids, while reading the
        // same update again gives the same ones. readToolCall must have set record_.toolId by now.
        const auto id = digest<Sha256>("korvo-acp-tool-content-v1", *record_.toolId, place, data, "\n");
        ProviderRecord result{.provider = AgentKind::Acp, .kind = ProviderRecordKind::ToolResult};
        result.sessionId = record_.sessionId;
        // The hexadecimal text is a temporary, so the record needs a copy that lasts as long as
        // the arena.
        result.toolId = TRY(arena_.copy(hexText(id)));
        result.parentToolId = record_.toolId;
        result.name = contentTitle(item);
        result.data = {data};
        TRY(media.add(result));
        return *result.toolId;
    }

    // A missing list is an error, but an entry that isn't an object is passed over and doesn't
    // cost the others.
    Outcome readCommands()
    {
        const json::Value* const list = update_.find("availableCommands");
        if (!list || !list->isArray())
            return Error::InvalidProviderMessage;
        CommandCatalogue commands("acp", arena_);
        for (const json::Value& entry : list->elements())
            if (entry.isObject())
                commands.add(entry);
        json::Writer writer(arena_, {.limit = longestData});
        record_.data = {TRY(writer.beginObject().member("korvoCommands", commands).endObject().finish())};
        return {};
    }

    Outcome readCurrentMode()
    {
        const std::string_view mode = TRY(requiredIdentifier(update_, "currentModeId"));
        json::Writer writer(arena_);
        record_.data = {TRY(writer.beginObject().member("currentModeId", mode).endObject().finish())};
        return {};
    }

    // Nothing is converted here, so only an amount in USD sets a cost. Without one the update is
    // recorded all the same, with no error.
    Outcome readCost()
    {
        const json::Value* const cost = optionalMember(update_, "cost");
        const json::Value* const amount = cost ? cost->find("amount") : nullptr;
        const json::Value* const currency = cost ? cost->find("currency") : nullptr;
        if (!amount || !currency || currency->string() != "USD")
            return {};
        if (const auto microdollars = costInMicrodollars(*amount))
            setSessionCost(record_, *microdollars);
        return {};
    }

    const json::Value& update_;
    Arena& arena_;
    RecordList& records_;
    ProviderRecord record_;
};

} // namespace

// The reader ends with this call. What stays is in `records` and the arena.
Outcome readUpdate(const json::Value& update, std::string_view nativeSession, Arena& arena, RecordList& records)
{
    return UpdateReader(update, nativeSession, arena, records).read();
}

} // namespace korvo::host::acp
