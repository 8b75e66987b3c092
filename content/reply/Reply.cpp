/*
 * Makes replies, each of them a shared Reading of text and blocks. While a text is being written,
 * grown reads on from the place where the last reading settled, or from the beginning if the text
 * before that place has changed; finished reads all of it once more. Both end in share, which puts
 * the earlier pointers back where the content is equal.
 */
#include "content/reply/Reply.h"

#include "content/reply/ReadBlocks.h"
#include "content/reply/SteadyText.h"

#include <algorithm>

namespace korvo::content {

struct Reply::Reading {
    std::string markdown;
    Blocks blocks;
    Settled settled;
    bool isBeingWritten = false;
};

namespace {

// Takes over blocks that say the same, so that whoever shows them sees which ones are new.
void share(const Blocks& before, Blocks& now)
{
    const auto isSame = [](const auto& one, const auto& other) { return one == other || *one == *other; };
    const auto [old, changed] = std::ranges::mismatch(before, now, isSame);
    std::copy(before.begin(), old, now.begin());

    // Goes backwards from the end and stops at what the first pass took, so no old block is used
    // twice: with A B C before and A X C now, A and C are kept.
    auto last = before.end();
    for (auto block = now.end(); block != changed && last != old && isSame(*std::prev(last), *std::prev(block));)
        *--block = *--last;
}

} // namespace

Reply Reply::read(std::string markdown)
{
    auto reading = std::make_shared<Reading>();
    reading->markdown = std::move(markdown);
    readBlocks(reading->markdown, 0, reading->blocks);
    return Reply(std::move(reading));
}

Reply Reply::ofCode(std::string code, std::string language)
{
    auto block = std::make_shared<Block>();
    block->kind = Block::Kind::Code;
    block->label = std::move(language);
    // Has to come before code is moved away below. The text keeps the line breaks that the block
    // loses.
    block->text = withoutLastBreaks(code);
    auto reading = std::make_shared<Reading>();
    reading->markdown = std::move(code);
    reading->blocks.push_back(std::move(block));
    return Reply(std::move(reading));
}

Reply Reply::grown(std::string markdown) const
{
    if (isBeingWritten() && markdown == reading_->markdown)
        return *this;
    auto reading = std::make_shared<Reading>();
    reading->isBeingWritten = true;
    Settled start;
    if (isBeingWritten() && markdown.starts_with(std::string_view(reading_->markdown).substr(0, reading_->settled.text))) {
        start = reading_->settled;
        reading->blocks.reserve(reading_->blocks.size() + 8);
        reading->blocks.assign(reading_->blocks.begin(), reading_->blocks.begin() + static_cast<std::ptrdiff_t>(start.blocks));
    }
    reading->settled = readBlocks(steadyText(std::string_view(markdown).substr(start.text)), start.number, reading->blocks);
    // The place was counted from where reading began: "a\n\nb" settles at byte 3, so growing it to
    // "a\n\nbc" reads only "bc". The number of blocks already includes those taken over.
    reading->settled.text += start.text;
    reading->markdown = std::move(markdown);
    share(blocks(), reading->blocks);
    return Reply(std::move(reading));
}

Reply Reply::finished() const
{
    if (!isBeingWritten())
        return *this;
    Reply whole = read(reading_->markdown);
    // The reading was made a line ago and nobody else holds it, so it can still be changed.
    share(blocks(), const_cast<Reading&>(*whole.reading_).blocks);
    return whole;
}

const Blocks& Reply::blocks() const
{
    static const Blocks none;
    return reading_ ? reading_->blocks : none;
}

const std::string& Reply::markdown() const
{
    static const std::string none;
    return reading_ ? reading_->markdown : none;
}

bool Reply::isBeingWritten() const
{
    return reading_ && reading_->isBeingWritten;
}

} // namespace korvo::content
