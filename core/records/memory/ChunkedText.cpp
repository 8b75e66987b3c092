/*
 * Keeps growing text as a list of shared chunks. append joins short pieces and adds long ones as
 * they are; makeRoomFor and take do the same for a whole other text, with everything that can fail
 * in the first. keepLast drops whole chunks from the front and notes in skipped_ what is gone from
 * the first one left.
 */
#include "core/records/memory/ChunkedText.h"

namespace korvo::core {
namespace {

// Answers come in pieces of a few letters. Short ones are joined, so that the list stays shorter than the text.
constexpr std::size_t shortChunk = 1024;

constexpr std::size_t listEntry = 24;

} // namespace

std::size_t ChunkedText::footprint() const
{
    // Skipped bytes count, as their chunk is still held.
    return size_ + skipped_ + listEntry * chunks_.capacity();
}

bool ChunkedText::canJoin(std::size_t more) const
{
    // A lone chunk with a dropped front isn't joined: the copy would take the dropped bytes along.
    return !chunks_.empty() && chunks_.back().size() + more <= shortChunk && (skipped_ == 0 || chunks_.size() > 1);
}

void ChunkedText::append(std::string_view text)
{
    if (text.empty())
        return;
    // The joined chunk is complete before it replaces the old one, so a failure changes nothing.
    if (canJoin(text.size()))
        chunks_.back() = SharedText(chunks_.back().view(), memory(), text);
    else
        chunks_.emplace_back(text, memory());
    size_ += text.size();
}

void ChunkedText::makeRoomFor(ChunkedText& more)
{
    if (more.empty())
        return;
    if (const std::size_t needed = chunks_.size() + more.chunks_.size(); needed > chunks_.capacity())
        chunks_.reserve(std::max(needed, chunks_.capacity() * 2));
    if (canJoin(more.chunks_.front().size())) {
        more.chunks_.front() = SharedText(chunks_.back().view(), memory(), more.chunks_.front().view());
        // With "ab" here and "cd" in `more`, its first chunk is now "abcd" and 2 are borrowed.
        // take then removes "ab", so nothing may be appended in between.
        more.borrowed_ = chunks_.back().size();
    }
}

void ChunkedText::take(ChunkedText&& more) noexcept
{
    if (more.borrowed_ != 0)
        chunks_.pop_back();
    std::ranges::move(more.chunks_, std::back_inserter(chunks_)); // into room that was made
    size_ += more.size_;
    more.clear();
}

void ChunkedText::keepLast(std::size_t size) noexcept
{
    if (size_ <= size)
        return;
    std::size_t drop = skipped_ + size_ - size;
    auto first = chunks_.begin();
    while (drop >= first->size())
        drop -= first++->size();
    chunks_.erase(chunks_.begin(), first);
    const std::string_view chunk = chunks_.front().view();
    const auto continuesCharacter = [&] {
        return drop < chunk.size() && (static_cast<unsigned char>(chunk[drop]) & 0xC0) == 0x80;
    };
    skipped_ = drop;
    size_ = size;
    // Moves past the remaining bytes of a cut character, so fewer than `size` bytes may stay.
    while (continuesCharacter())
        ++drop;
    size_ -= drop - skipped_;
    skipped_ = drop;
}

void ChunkedText::clear() noexcept
{
    chunks_.clear();
    skipped_ = size_ = borrowed_ = 0;
}

void ChunkedText::copyTo(char* to) const
{
    forEachChunk([&](std::string_view chunk) { to = std::ranges::copy(chunk, to).out; });
}

SharedText ChunkedText::joinedWith(std::string_view more) const
{
    return SharedText(size_ + more.size(), memory(), [&](char* to) {
        copyTo(to);
        std::ranges::copy(more, to + size_);
    });
}

} // namespace korvo::core
