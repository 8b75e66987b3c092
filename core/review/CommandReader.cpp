#include "core/review/CommandReader.h"

#include "base/Text.h"

#include <algorithm>

namespace korvo::core {
namespace {

constexpr bool isDigit(char character)
{
    return character >= '0' && character <= '9';
}

// Bytes that can end a word or change how it goes on.
constexpr auto special = [] {
    std::array<bool, 256> table{};
    for (const char character : std::string_view("\t\n ();&|<>\"'\\"))
        table[static_cast<unsigned char>(character)] = true;
    return table;
}();

// Longest first where one begins like another.
constexpr std::string_view operators[] = {"&>>", "&>",  ">>|", ">>", ">|", ">&", ">",
                                          "<<<", "<<-", "<<",  "<&", "<>", "<"};

constexpr bool isNamePart(char character)
{
    const char letter = lowered(character);
    return (letter >= 'a' && letter <= 'z') || isDigit(character) || character == '_';
}

// 2> and {log}> redirect a descriptor; every other word before an operator stands for itself, {a,b}> too.
bool namesDescriptor(std::string_view word)
{
    return std::ranges::all_of(word, isDigit) || (word.size() > 2 && word.starts_with('{') && word.ends_with('}') &&
                                                  std::ranges::all_of(word.substr(1, word.size() - 2), isNamePart));
}

} // namespace

std::optional<CommandReader::Command> CommandReader::next()
{
    if (atEnd_)
        return std::nullopt;
    fault_.reset();
    copyEnd_ = 0;
    std::size_t count = 0;
    while (skipBlanks()) {
        const ShellWord word = readWord();
        if (count == words_.size())
            fault_ = fault_.value_or(Risk::TooComplex);
        else
            words_[count++] = word;
        if (isAt("(") && word.raw.ends_with('$'))
            fault_ = fault_.value_or(Risk::CannotRead);
    }
    return Command{.words = {words_.data(), count}, .feedsPipe = endSeparator(), .fault = fault_};
}

// True when a word follows, false at a separator or the end.
bool CommandReader::skipBlanks()
{
    while (position_ < line_.size()) {
        if (line_[position_] == ' ' || line_[position_] == '\t')
            ++position_;
        else if (isAtContinuation())
            position_ += 2;
        else
            return !std::string_view("\n();|&").contains(line_[position_]) || isAt("&>");
    }
    return false;
}

// Passes the separator and tells whether it is a pipe.
bool CommandReader::endSeparator()
{
    if (position_ == line_.size()) {
        atEnd_ = true;
        return false;
    }
    inComment_ &= !isAt("\n");
    const bool isPipe = isAt("|") && !isAt("||");
    position_ += isAt("||") || isAt("&&") || isAt("|&") ? 2 : 1;
    return isPipe;
}

ShellWord CommandReader::readWord()
{
    const std::size_t begin = position_;
    std::size_t redirection = 0;
    bool quotedOnly = true; // in single quotes
    bool doubleQuoted = false;
    copied_ = false;
    copyBegin_ = copyEnd_;
    inComment_ |= line_[begin] == '#';

    while (position_ < line_.size()) {
        const std::size_t plain = position_;
        while (position_ < line_.size() && !special[static_cast<unsigned char>(line_[position_])])
            ++position_;
        append(line_.substr(plain, position_ - plain));
        quotedOnly &= position_ == plain;
        if (position_ == line_.size())
            break;

        const char character = line_[position_];
        if (character == '\'') {
            copyWord(begin);
            readSingleQuoted();
        } else if (character == '"') {
            copyWord(begin);
            readDoubleQuoted();
            quotedOnly = false;
            doubleQuoted = true;
        } else if (character == '\\') {
            copyWord(begin);
            readEscape();
            quotedOnly = false;
        } else if (character == '<' || character == '>' || isAt("&>")) {
            if (redirection != 0 || copied_ || !namesDescriptor(line_.substr(begin, position_ - begin)))
                break;
            redirection = readOperator(begin);
            if (redirection == 0)
                break;
            quotedOnly = false;
        } else {
            break;
        }
    }

    const std::string_view raw = line_.substr(begin, position_ - begin);
    return {.text = copied_ ? std::string_view(copies_.data() + copyBegin_, copyEnd_ - copyBegin_) : raw,
            .raw = raw,
            .quote = quotedOnly ? '\'' : doubleQuoted ? '"' : '\0',
            .redirection = static_cast<std::uint32_t>(redirection)};
}

// The length of the word so far, operator included, or 0 when the operator begins a word of its own.
std::size_t CommandReader::readOperator(std::size_t wordBegin)
{
    if (line_[position_] == '&' && position_ != wordBegin)
        return 0;
    const std::string_view found = *std::ranges::find_if(operators, [&](std::string_view text) { return isAt(text); });
    hasHereDocument_ |= found == "<<" || found == "<<-";
    position_ += found.size();
    return position_ - wordBegin;
}

void CommandReader::readDoubleQuoted()
{
    const std::size_t begin = position_++;
    while (position_ < line_.size()) {
        const std::size_t end = std::min(line_.find_first_of("\"\\", position_), line_.size());
        append(line_.substr(position_, end - position_));
        position_ = end;
        if (end == line_.size())
            break;
        ++position_;
        if (line_[end] == '"')
            return doubtQuote(begin);
        if (isAt("\n"))
            ++position_;
        else if (position_ < line_.size() && std::string_view("\"$\\`").contains(line_[position_]))
            append(line_.substr(position_++, 1));
        else
            append("\\");
    }
    fault_ = fault_.value_or(Risk::TooComplex);
}

void CommandReader::readSingleQuoted()
{
    const std::size_t begin = position_ + 1;
    const std::size_t end = line_.find('\'', begin);
    if (end == line_.npos) {
        fault_ = fault_.value_or(Risk::TooComplex);
        position_ = line_.size();
        return;
    }
    // After $ some shells take a backslash before the closing quote for an escape and read on, others don't.
    if (position_ > 0 && line_[position_ - 1] == '$' && end > begin && line_[end - 1] == '\\')
        fault_ = fault_.value_or(Risk::CannotRead);
    append(line_.substr(begin, end - begin));
    position_ = end + 1;
    doubtQuote(begin);
}

// In comments and here-documents a quote is a character like any other. One that seems to go on over the end of its
// line would hide the commands that stand there.
void CommandReader::doubtQuote(std::size_t begin)
{
    if ((inComment_ || hasHereDocument_) && line_.substr(begin, position_ - begin).contains('\n'))
        fault_ = fault_.value_or(Risk::CannotRead);
}

void CommandReader::readEscape()
{
    if (isAtContinuation()) {
        position_ += 2;
        return;
    }
    if (position_ + 1 < line_.size() && !isAt("\\\n"))
        ++position_;
    append(line_.substr(position_++, 1));
}

// From here on the word's text differs from the line.
void CommandReader::copyWord(std::size_t wordBegin)
{
    if (std::exchange(copied_, true))
        return;
    append(line_.substr(wordBegin, position_ - wordBegin));
}

void CommandReader::append(std::string_view text)
{
    if (!copied_)
        return;
    if (text.size() > copies_.size() - copyEnd_) {
        fault_ = fault_.value_or(Risk::TooComplex);
        return;
    }
    copyEnd_ = std::ranges::copy(text, copies_.begin() + copyEnd_).out - copies_.begin();
}

} // namespace korvo::core
