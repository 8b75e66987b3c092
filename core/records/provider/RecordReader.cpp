/*
 * Reads a JSON record line in two stages. RecordLine walks the line once and files each member's
 * token and text at that member's place in the table; RecordBuilder then turns those fields into
 * values in a fixed order and ends with the rules that span several members. If the first stage
 * fails, the line is scanned again to find the most telling error. The record's texts are views,
 * so line and arena must outlive it. Bare `data` values go through the same checked reading, while
 * the test for a whole object uses the plain reader alone.
 */
#include "core/records/provider/RecordReader.h"

#include "base/Text.h"
#include "core/records/provider/CheckedJson.h"
#include "core/records/provider/RecordFields.h"

namespace korvo::core {
namespace {

using R = ProviderRecord;

// Sizes the field array, and is also what placeOf gives for a member that isn't in the table,
// being one past the last place.
constexpr std::size_t memberCount = memberTable<R>.size;

// Compares member pointers while compiling, so naming a member costs nothing at run time. The
// place counts table entries, not the order of the struct.
template <auto member>
consteval std::size_t placeOf()
{
    std::size_t place = 0;
    std::size_t found = memberCount;
    forEachMember<R>([&](const auto& each) {
        // Pointers to members of different types can't be compared, so those entries have to drop
        // out before the comparison is compiled.
        if constexpr (std::is_same_v<std::remove_cvref_t<decltype(each.place)>, std::remove_cv_t<decltype(member)>>)
            if (each.place == member)
                found = place;
        ++place;
    });
    return found;
}

// One bit for each place: 0 and 3 give 1 | 8 = 9, and no place at all gives 0. A place must stay
// below 64, the width of the mask.
constexpr std::uint64_t maskOf(auto... place)
{
    return (std::uint64_t{0} | ... | (std::uint64_t{1} << place));
}

// Members that may hold an object or a list. What the host writes for its own use may hold anything: clients pass over
// it.
constexpr std::uint64_t passedOver = maskOf(placeOf<&R::lifecycleDigest>(), placeOf<&R::nativeThread>(),
                                            placeOf<&R::nativeTurn>(), placeOf<&R::output>(), placeOf<&R::costBasis>(),
                                            placeOf<&R::costMicrousd>(), placeOf<&R::tokenUsageError>());
// `data` is in both sets because it may be any value. The notice is in this one only, so a list
// there is refused while the line is still being split.
constexpr std::uint64_t objects =
    passedOver | maskOf(placeOf<&R::data>(), placeOf<&R::notice>(), placeOf<&R::tokenUsage>());
constexpr std::uint64_t lists =
    passedOver | maskOf(placeOf<&R::data>(), placeOf<&R::truncatedValues>(), placeOf<&R::tokenModels>());

// The line taken apart: each member's value at the member's place in the table. A line that isn't well-formed to its
// end gets no further than this.
class RecordLine {
public:
    explicit RecordLine(Arena& arena) : arena_(arena), json_(arena) {}

    // A repeated or an unknown scalar member is only remembered at first. A line that is also cut
    // short or malformed further on is therefore refused for that, as both verdicts wait for the
    // end of the line.
    Outcome split(std::string_view line)
    {
        json::Reader reader(line, arena_, {.nesting = maximumRecordNesting});
        // Asked before the object is opened, so that a well-formed value of another kind, such as
        // [], is an InvalidRecord and no syntax error.
        if (TRY(reader.peek()) != json::Token::Object)
            return Error::InvalidRecord;
        TRY(reader.beginObject());
        std::uint64_t seen = 0;
        bool repeated = false;
        bool unknown = false;
        while (const auto name = TRY(reader.nextName())) {
            const std::size_t place = memberNames<R>.index().find(*name);
            if (place == NameIndex::none) {
                unknown = true;
                // The value has to be consumed even though it is of no use, or the reader wouldn't
                // stand at the next name.
                TRY(scalar(reader));
                continue;
            }
            const std::uint64_t member = maskOf(place);
            // Tested before the bit is set, or each member would count as its own repetition. The
            // later value overwrites the earlier one, but such a line is refused below.
            repeated |= (seen & member) != 0;
            seen |= member;
            fields_[place] = TRY(value(reader, line, member));
        }
        TRY(reader.finish());
        // The repetition goes first: a line with both faults is a DuplicateField.
        if (repeated)
            return Error::DuplicateField;
        if (unknown)
            return Error::InvalidRecord;
        return {};
    }

    template <auto member>
    const RecordField& field() const
    {
        return fields_[placeOf<member>()];
    }

private:
    // Gives strings unescaped and the rest as raw text, which keeps 1.0 distinct from 1 for the
    // number readers later.
    Result<RecordField> value(json::Reader& reader, std::string_view line, std::uint64_t member)
    {
        const json::Token token = TRY(reader.peek());
        const std::uint64_t allowed = token == json::Token::Object ? objects : lists;
        if ((token == json::Token::Object || token == json::Token::Array) && (allowed & member) == 0)
            return Error::InvalidRecord;
        // A string in `data` takes the path below instead, since `data` is kept as JSON text, with
        // its quotes and escapes.
        if (token == json::Token::String && member != maskOf(placeOf<&R::data>()))
            return RecordField{token, TRY(reader.string())};
        return RecordField{token, TRY(json_.value(reader, line))};
    }

    // An object or a list under an unknown name is refused on the spot, unlike a scalar, which
    // lets the walk go on.
    Outcome scalar(json::Reader& reader)
    {
        const json::Token token = TRY(reader.peek());
        if (token == json::Token::Object || token == json::Token::Array)
            return Error::InvalidRecord;
        TRY(reader.skip());
        return {};
    }

    Arena& arena_;
    CheckedJson json_;
    // Starts out with Null tokens, so a member that never came up reads as absent.
    std::array<RecordField, memberCount> fields_{};
};

// Fills the record member by member. Later steps read what earlier ones stored, and the RecordLine
// is only referred to, so it must live as long as the builder.
class RecordBuilder {
public:
    RecordBuilder(const RecordLine& line, Arena& arena) : line_(line), arena_(arena) {}

    // In this order, since a line with several faults is refused by the name of the first.
    Result<ProviderRecord> build()
    {
        // Comes before the other members so that a line of another version is refused as such,
        // even when its provider is a word unknown here.
        TRY(required<&R::version>(readWhole<std::uint16_t>));
        if (record_.version != 1)
            return Error::UnsupportedVersion;
        // Must be stored before `contentId` runs, which judges the id by the provider.
        TRY(required<&R::provider>(readWord<AgentKind>));
        TRY(required<&R::kind>(readWord<ProviderRecordKind>));
        TRY(optionalTree<&R::tokenUsage>(readTokenUsage));
        TRY(optionalTree<&R::tokenModels>(readTokenModels));
        TRY(optional<&R::providerRecordBytes>(readWhole<std::uint64_t>));
        TRY(optionalTree<&R::truncatedValues>(readTruncatedValues));
        // Only read as text here; the limit of 256 bytes and the ban on zero bytes follow in
        // `checkKind`.
        TRY(optional<&R::sessionId>(readText));
        TRY(optional<&R::turnId>(readId));
        TRY(optional<&R::scope>(readWord<ProviderRecordScope>));
        TRY(optional<&R::eventId>(readId));
        TRY(optional<&R::messageId>(readId));
        TRY(optional<&R::contentId>([&](const RecordField& field) { return contentId(field); }));
        TRY(optional<&R::parentToolId>(readId));
        TRY(optional<&R::toolId>(readId));
        TRY(optional<&R::requestId>(readId));
        TRY(optional<&R::requestNumber>(readWhole<std::int64_t>));
        TRY(optional<&R::blockIndex>(readWhole<std::uint32_t>));
        TRY(optional<&R::role>(readWord<MessageRole>));
        TRY(optional<&R::phase>(readWord<TurnPhase>));
        TRY(optional<&R::toolStatus>(readWord<ToolStatus>));
        TRY(optional<&R::controlStatus>(readWord<ControlStatus>));
        TRY(optional<&R::origin>(readWord<RecordOrigin>));
        TRY(optional<&R::mode>(readWord<RecordMode>));
        TRY(optional<&R::serverSide>(readFlag));
        TRY(optional<&R::exitStatus>(readWhole<std::int32_t>));
        TRY(optional<&R::name>(readText));
        TRY(optional<&R::text>(readText));
        // The token needn't be looked at: all kinds of value are allowed, and a null counts as
        // absent and never gets here.
        TRY(optional<&R::data>([](const RecordField& field) { return Result<json::Raw>(json::Raw{field.text}); }));
        TRY(optionalTree<&R::notice>(readNotice));
        TRY(optional<&R::at>(readWhole<std::int64_t>));
        TRY(optional<&R::outcome>(readWord<RequestOutcome>));
        TRY(optional<&R::decidedBy>(readShortText<256>));
        TRY(optional<&R::answer>(readShortText<4096>));
        TRY(optional<&R::decidedLocally>(readFlag));
        TRY(optional<&R::canApprove>(readFlag));
        TRY(optional<&R::reviewReason>(readShortText<512>));
        TRY(optional<&R::risk>(readWord<CommandRisk>));
        TRY(optional<&R::riskReason>(readShortText<512>));
        TRY(optional<&R::riskAction>(readShortText<64>));
        TRY(optional<&R::path>(readShortText<1024>));
        TRY(checkKind());
        return record_;
    }

private:
    // An absent member leaves the record's default in place, and a failed read returns before
    // anything is assigned.
    template <auto member>
    Outcome optional(auto read)
    {
        const RecordField& field = line_.field<member>();
        if (field.isPresent())
            record_.*member = TRY(read(field));
        return {};
    }

    // An explicit null is refused just like a missing member.
    template <auto member>
    Outcome required(auto read)
    {
        if (!line_.field<member>().isPresent())
            return Error::InvalidRecord;
        return optional<member>(read);
    }

    // For the few members that are objects or lists: their text becomes a tree, and that the value.
    template <auto member>
    Outcome optionalTree(auto read)
    {
        return optional<member>([&](const RecordField& field) -> decltype(read(json::Value(), arena_)) {
            // Any other value is handed on as an empty json::Value, so the member's own reader
            // picks the error: a notice that is a string becomes InvalidProviderField, not
            // InvalidRecord.
            const bool isTree = field.token == json::Token::Object || field.token == json::Token::Array;
            return read(isTree ? TRY(json::parse(field.text, arena_)) : json::Value(), arena_);
        });
    }

    // Made by the host's own translators for these providers: a digest. The others bring ids of their own.
    Result<std::string_view> contentId(const RecordField& field) const
    {
        const std::string_view id = TRY(readId(field));
        if (record_.provider == AgentKind::Codex || record_.provider == AgentKind::OpenCode)
            return id;
        const auto isLowerHex = [](char digit) {
            return (digit >= '0' && digit <= '9') || (digit >= 'a' && digit <= 'f');
        };
        // Exactly 64 digits in lower case; 64 times 'A' is refused.
        if (id.size() != 64 || !std::ranges::all_of(id, isLowerHex))
            return Error::InvalidRecord;
        return id;
    }

    // Rules that need several members at once, hence after all of them are read. A missing `at`
    // counts as 1 and passes, while 0 is refused; an exit status goes with Status only, a notice
    // with Turn or Status.
    Outcome checkKind() const
    {
        using enum ProviderRecordKind;
        const ProviderRecordKind kind = record_.kind;
        const bool needsRequest = kind == Question || kind == Approval || kind == ApprovalCancelled;
        const bool isSound = (!record_.notice || kind == Turn || kind == Status) &&
                             record_.at.value_or(1) >= 1 &&
                             record_.sessionId.size() <= 256 && !record_.sessionId.contains('\0') &&
                             (!needsRequest || record_.requestId) &&
                             (kind != ToolResult || record_.toolId) &&
                             (!record_.exitStatus || kind == Status);
        return isSound ? Outcome() : Error::InvalidRecord;
    }

    const RecordLine& line_;
    Arena& arena_;
    ProviderRecord record_;
};

// Closing brackets that never opened and nesting, told apart from other syntax errors. Brackets in strings don't count.
Outcome checkBrackets(std::string_view line)
{
    // Opening brackets not yet closed. The 33rd one is refused, the line's own brace included.
    // Whether the kinds match, as in [}, isn't checked here.
    std::size_t depth = 0;
    bool quoted = false;
    for (std::size_t i = 0; i < line.size(); ++i) {
        const char character = line[i];
        // Steps over the escaped character, so that \" doesn't end the string. A backslash at the
        // very end just ends the loop.
        if (quoted && character == '\\')
            ++i;
        else if (character == '"')
            quoted = !quoted;
        else if (!quoted && (character == '[' || character == '{') && ++depth > maximumRecordNesting)
            return Error::NestingLimit;
        else if (!quoted && (character == ']' || character == '}') && depth-- == 0)
            return Error::InvalidRequest;
    }
    return {};
}

// What is the matter with a line that can't be taken apart. Only such a line is looked at more than once.
Error explain(std::string_view line, Error error)
{
    // Says nothing about the line, so it is passed on as it is.
    if (error == Error::OutOfMemory)
        return error;
    if (!isUtf8(line))
        return Error::InvalidUtf8;
    const Outcome brackets = checkBrackets(line);
    // With the brackets in order the first error stands. A lone ] turns from a syntax error into
    // InvalidRequest.
    return brackets ? error : brackets.error();
}

} // namespace

Result<ProviderRecord> readProviderRecord(std::string_view line, Arena& arena)
try {
    if (line.empty() || line.size() > maximumRecordLine)
        return Error::RecordLimit;
    RecordLine split(arena);
    // Only errors of the splitting are explained. Those of the builder concern a well-formed line
    // and are final.
    if (const Outcome outcome = split.split(line); !outcome)
        return explain(line, outcome.error());
    return RecordBuilder(split, arena).build();
} catch (const std::bad_alloc&) {
    return Error::OutOfMemory;
}

Outcome checkRecordData(std::string_view json, Arena& arena)
try {
    if (json.empty() || json.size() > maximumRecordLine)
        return Error::RecordLimit;
    json::Reader reader(json, arena, {.nesting = maximumRecordNesting});
    if (const auto value = CheckedJson(arena).value(reader, json); !value)
        return explain(json, value.error());
    // Anything but blanks after the value is refused under the name given here, without a second
    // look at the text.
    return reader.finish(Error::InvalidRecord);
} catch (const std::bad_alloc&) {
    return Error::OutOfMemory;
}

// Neither the member table nor CheckedJson takes part, so unknown and repeated names pass. The
// three steps run in the reader's own order, and `finish` is what refuses text after the closing
// brace.
bool isWholeObject(std::string_view line, Arena& arena)
{
    json::Reader reader(line, arena);
    return reader.peek() == json::Token::Object && reader.skip() && reader.finish();
}

} // namespace korvo::core
