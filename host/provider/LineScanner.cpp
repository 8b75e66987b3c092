/*
 * Reads one line of JSON in pieces of any size: checks its syntax, builds a bounded copy in copy_
 * and captures the few members that go into head_. add hands the bytes to step, which passes them
 * to the string, the word or the structure in progress; token_ says which, and next_ what the
 * grammar allows there. What a piece cuts off waits in members for the next one: an escape, a
 * character, a word. The first failure stops the scan but is told only by finish, which has to
 * come after the last piece.
 */
#include "host/provider/LineScanner.h"

#include "base/JsonScan.h"
#include "base/Text.h"
#include "host/provider/HalfCharacters.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestCapture = 258; // an identifier with its quotes
constexpr std::size_t longestWord = 1024;   // no number has more digits
constexpr std::size_t deepestNesting = 4096;

bool isBlank(char character)
{
    return character == ' ' || character == '\t' || character == '\r' || character == '\n';
}

bool isWordCharacter(char character)
{
    const char low = lowered(character);
    return (low >= 'a' && low <= 'z') || (low >= '0' && low <= '9') || character == '-' || character == '+' ||
           character == '.';
}

// How many bytes the character has that begins with this one; 1 for what begins none.
std::size_t characterSize(char first)
{
    const auto byte = static_cast<Byte>(first);
    return byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : byte >= 0xc0 ? 2 : 1;
}

// Where a character begins that the end of the piece cuts, or the end.
std::size_t lastWholeCharacter(std::string_view text)
{
    // A cut character has at most 3 of its 4 bytes here. With e2 82 at the end, 82 is passed over
    // and e2 wants 3 bytes but has 2, so the place of e2 is returned.
    for (std::size_t back = 1; back <= std::min<std::size_t>(3, text.size()); ++back) {
        const std::size_t place = text.size() - back;
        if ((static_cast<Byte>(text[place]) & 0xc0) != 0x80)
            return characterSize(text[place]) > back ? place : text.size();
    }
    return text.size();
}

} // namespace

Outcome LineScanner::add(std::string_view bytes)
{
    if (closed_)
        return Error::ReaderClosed;
    // Hash and size go on after a failure, so they cover all bytes that were added.
    hash_.add(bytes);
    size_ += bytes.size();
    if (size_ > longestLine)
        fail(Error::ProviderLineLimit);
    while (!bytes.empty() && !failure_) {
        const std::size_t taken = step(bytes);
        bytes.remove_prefix(taken);
        at_ += taken;
    }
    return {};
}

Outcome LineScanner::finish()
{
    closed_ = true;
    // Only what follows a word ends it, so one still open at the end of the line is checked here.
    if (token_ == Token::Word && !failure_)
        endWord();
    if (failure_)
        return *failure_;
    if (next_ != Next::Nothing)
        return Error::UnexpectedEndOfInput;
    return copy_.hasFailed() ? Outcome(Error::ProviderLineLimit) : Outcome();
}

std::size_t LineScanner::step(std::string_view rest)
{
    if (token_ == Token::String)
        return takeString(rest);
    if (token_ == Token::Word)
        return takeWord(rest);
    if (!isBlank(rest.front()))
        takeStructure(rest.front());
    // The first character of a word is left for takeWord.
    return token_ == Token::Word ? 0 : 1;
}

void LineScanner::takeStructure(char character)
{
    const bool wantsValue = next_ == Next::Value || next_ == Next::ValueOrEnd;
    const bool wantsName = next_ == Next::Name || next_ == Next::NameOrEnd;
    if (copy_.depth() == 0 && next_ == Next::Value && character != '{')
        return fail(Error::InvalidProviderMessage);
    if (character == '"' && (wantsValue || wantsName)) {
        isName_ = wantsName;
        return beginString();
    }
    if ((character == '{' || character == '[') && wantsValue) {
        if (copy_.depth() == deepestNesting)
            return fail(Error::NestingLimit);
        copy_.open(character == '[', at_);
        next_ = character == '[' ? Next::ValueOrEnd : Next::NameOrEnd;
        return;
    }
    if (character == '}' || character == ']')
        return close(character);
    if (character == ':' && next_ == Next::Colon) {
        next_ = Next::Value;
        return copy_.put(":");
    }
    if (character == ',' && next_ == Next::CommaOrEnd) {
        // No end is allowed right after a comma, so "[1,]" is refused.
        next_ = copy_.isInArray() ? Next::Value : Next::Name;
        return copy_.put(",");
    }
    if (!wantsValue || !isWordCharacter(character))
        return fail(Error::SyntaxError);
    token_ = Token::Word;
    word_.clear();
}

void LineScanner::close(char bracket)
{
    const bool mayEnd = next_ == Next::CommaOrEnd || next_ == Next::ValueOrEnd || next_ == Next::NameOrEnd;
    // mayEnd has to be tested first: behind the line's last bracket next_ is Nothing, and there is
    // no open container for isInArray to look at.
    if (!mayEnd || copy_.isInArray() != (bracket == ']'))
        return fail(Error::SyntaxError);
    copy_.close(at_ + 1);
    endValue();
}

void LineScanner::beginString()
{
    token_ = Token::String;
    start_ = at_;
    decoded_ = keptBytes_ = 0;
    isKept_ = true;
    word_ = '"';
    copy_.put("\"");
}

std::size_t LineScanner::takeString(std::string_view rest)
{
    if (!escape_.empty())
        return takeEscape(rest.front());
    std::uint64_t seen = 0;
    const char* const special = json::findSpecial(rest.data(), rest.data() + rest.size(), seen);
    const auto size = static_cast<std::size_t>(special - rest.data());
    // An empty run matters too when the last piece cut a character and a quote or backslash
    // follows: takeRun then has to refuse the unfinished character.
    if (size != 0 || (!character_.empty() && size != rest.size())) {
        takeRun(rest.substr(0, size), (seen & json::highBits) == 0, size != rest.size());
        if (size != 0)
            return size;
    }
    if (failure_)
        return 0;
    if (rest.front() == '"')
        endString();
    else if (rest.front() == '\\')
        escape_ = '\\';
    else
        fail(Error::SyntaxError);
    return 1;
}

// Plain text up to a quote or backslash, or up to the end of the piece, which may cut a character.
void LineScanner::takeRun(std::string_view run, bool isAscii, bool isEnd)
{
    // Completes the character that the last piece cut. Of c3 a9, c3 waited in character_ and a9 is
    // the first byte of this run; only together do they pass isUtf8.
    while (!character_.empty() && !run.empty() && character_.size() < characterSize(character_.front())) {
        character_ += run.front();
        run.remove_prefix(1);
    }
    if (!character_.empty()) {
        if (character_.size() < characterSize(character_.front()) && !isEnd)
            return;
        takeCharacters(std::exchange(character_, {}));
    }
    if (isAscii)
        return keep(run, run.size());
    const std::size_t whole = isEnd ? run.size() : lastWholeCharacter(run);
    character_ = run.substr(whole);
    takeCharacters(run.substr(0, whole));
}

void LineScanner::takeCharacters(std::string_view characters)
{
    if (!isUtf8(characters))
        return fail(Error::InvalidUtf8);
    keep(characters, characters.size());
}

// 0 when the character doesn't belong to the escape.
std::size_t LineScanner::takeEscape(char character)
{
    constexpr std::size_t half = replacedHalf.size();
    const std::size_t place = escape_.size() % half;
    const bool isSecond = escape_.size() >= half;
    if (isSecond && place < 2 && character != "\\u"[place]) { // no second half follows
        keepHalf();
        return 0;
    }
    escape_ += character;
    if (place == 1 && character != 'u') {
        if (!std::string_view(R"("\/bfnrt)").contains(character))
            fail(Error::SyntaxError);
        else
            keep(std::exchange(escape_, {}), 1);
        return 1;
    }
    if (place > 1 && !std::isxdigit(static_cast<unsigned char>(character))) {
        fail(Error::SyntaxError);
        return 1;
    }
    if (place == half - 1)
        endEscape();
    return 1;
}

// Whatever the first half of a character is followed by stands for itself.
void LineScanner::endEscape()
{
    constexpr std::size_t half = replacedHalf.size();
    if (escape_.size() > half && !isSecondHalf(std::string_view(escape_).substr(half)))
        keepHalf();
    if (escape_.size() == half && isFirstHalf(escape_))
        return;
    if (escape_.size() == half && isSecondHalf(escape_))
        return keepHalf();

    // The reader knows how long they are.
    Byte memory[64];
    Arena arena(memory);
    const std::string quoted = fmt::format("\"{}\"", std::exchange(escape_, {}));
    const auto text = json::Reader(quoted, arena).string();
    if (!text)
        return fail(Error::SyntaxError);
    keep(std::string_view(quoted).substr(1, quoted.size() - 2), text->size());
}

void LineScanner::keepHalf()
{
    constexpr std::size_t decoded = 3;
    escape_.erase(0, replacedHalf.size());
    keep(replacedHalf, decoded);
}

void LineScanner::keep(std::string_view raw, std::size_t decoded)
{
    if (word_.size() < longestCapture)
        word_ += raw.substr(0, longestCapture - word_.size());
    // Counted beyond the cut as well, for endString reports the full length.
    decoded_ += decoded;
    if (!isKept_)
        return;
    if (keptBytes_ + decoded > longestString) {
        isKept_ = false;
        // Only the copy fails. The scan goes on and can still fill head_, and finish returns
        // ProviderLineLimit.
        if (isName_) // what a member is can't be cut
            return copy_.fail();
        // Plain text is as long raw as decoded and can be cut to the bytes that are left; an
        // escape is longer raw and is dropped whole, since a part of it would break the JSON.
        raw = raw.size() == decoded ? utf8Prefix(raw, longestString - keptBytes_) : std::string_view();
        decoded = raw.size();
    }
    keptBytes_ += decoded;
    copy_.put(raw);
}

void LineScanner::endString()
{
    token_ = Token::None;
    copy_.put("\"");
    if (word_.size() < longestCapture)
        word_ += '"';
    if (isName_)
        return endName();
    const std::uint64_t end = at_ + 1;
    if (!isKept_)
        copy_.cut({.start = start_, .end = end, .decodedBytes = decoded_, .keptBytes = keptBytes_,
                   .wireBytes = end - start_});
    // word_ stops growing at longestCapture, so it is the whole string only if it is as long as
    // the string in the line: 256 bytes and two quotes still fit, 257 don't.
    if (capturesValue() && word_.size() == end - start_)
        capture(word_);
    endValue();
}

void LineScanner::endName()
{
    constexpr std::size_t longestName = 64;
    next_ = Next::Colon;
    // One byte more than the longest name, to see whether the closing quote is in it. Names beyond
    // 64 bytes or with an escape are set as empty and so match none of headFields.
    const std::string_view name = std::string_view(word_).substr(1, std::min(word_.size() - 1, longestName + 1));
    copy_.setName(name.ends_with('"') && !name.contains('\\') ? name.substr(0, name.size() - 1) : std::string_view());
    if (copy_.depth() != 1)
        return;
    const auto* const known = std::ranges::find(headFields, copy_.nameAt(0));
    if (known == headFields.end())
        return;
    const unsigned field = 1u << (known - headFields.begin());
    if (head_.hasAny(field))
        return fail(Error::DuplicateField);
    head_.fields |= static_cast<std::uint16_t>(field);
}

std::size_t LineScanner::takeWord(std::string_view rest)
{
    std::size_t size = 0;
    while (size < rest.size() && isWordCharacter(rest[size]))
        ++size;
    // Adding at most longestWord bytes at a time keeps word_ small however long the piece is. A
    // word that reaches the end of the piece stays open, as the next may continue it.
    word_ += rest.substr(0, std::min(size, longestWord));
    if (word_.size() > longestWord)
        fail(Error::ProviderLineLimit);
    else if (size < rest.size())
        endWord();
    return size;
}

void LineScanner::endWord()
{
    token_ = Token::None;
    // isWordCharacter also lets through words such as "1-2"; the reader decides whether it is a
    // JSON value.
    json::Reader reader(word_, arena_);
    if (!reader.skip() || !reader.finish())
        return fail(Error::SyntaxError);
    copy_.put(word_);
    if (capturesValue() && word_.size() <= longestCapture)
        capture(word_);
    endValue();
}

void LineScanner::endValue()
{
    next_ = copy_.depth() == 0 ? Next::Nothing : Next::CommaOrEnd;
}

bool LineScanner::capturesValue() const
{
    // Depth 1 means a member of the line itself, whose name is at level 0.
    return copy_.depth() == 1;
}

void LineScanner::capture(std::string_view json)
{
    const std::string_view name = copy_.nameAt(0);
    if (name != "id" && name != "request_id" && name != "method" && name != "type" && name != "subtype")
        return;
    // The others are names of headFields, which can't come twice. This one could fill the memory with its values.
    if (name == "subtype" && head_.subtype.data() != nullptr)
        return fail(Error::DuplicateField);
    // word_ is overwritten by the next token while head_ stays, so a copy in arena_ is parsed.
    const auto text = arena_.copy(json);
    const auto value = text ? json::parse(*text, arena_) : Result<json::Value>(text.error());
    if (!value)
        return fail(value.error());
    // A subtype that is no string becomes "", whose data() isn't null, so it still counts as seen
    // in the test above.
    if (name == "id")
        head_.id = *value;
    else if (name == "request_id")
        head_.requestId = *value;
    else
        (name == "method" ? head_.method : name == "type" ? head_.type : head_.subtype) = value->string().value_or("");
}

void LineScanner::fail(Error error)
{
    if (!failure_)
        failure_ = error;
    copy_.fail();
}

} // namespace korvo::host
