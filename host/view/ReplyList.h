#pragma once

#include "base/JsonRecord.h"
#include "host/request/Reply.h"

namespace korvo::host {

// The entries of a list in a reply, as far as they fit into one. The reply says where to go on with the others.
//
//     ReplyList rows(call.arena);
//     const auto next = TRY(rows.fill(numbers, readRow));
//     reply.member("rows", rows).member("next_after", next);
class ReplyList {
public:
    // For the reply's other members.
    static constexpr std::size_t reserved = 65'536;

    static constexpr std::size_t mostOnPage = 128;

    explicit ReplyList(Arena& arena) : arena_(arena) {}

    // False when the entry doesn't fit any more; `ResponseTooLarge` when it wouldn't even by itself.
    template <class Entry>
    Result<bool> add(const Entry& entry)
    {
        const auto text = stringifyJsonLimited(arena_, entry, {}, room_);
        if (!text) {
            if (text.error() == Error::ResponseTooLarge && !entries_.empty())
                return false;
            return text.error();
        }
        room_ -= std::min(room_, text->size() + 1); // and a comma
        entries_.push_back(*text);
        return true;
    }

    // One page of a longer list: the entries of these numbers, as `build` makes them, or none for one that is gone. The
    // last entry's number when others follow.
    template <class Build>
    Result<std::optional<std::uint64_t>> fill(const std::vector<std::int64_t>& numbers, Build build)
    {
        std::optional<std::uint64_t> last;
        for (const std::int64_t number : numbers) {
            if (entries_.size() == mostOnPage)
                return last;
            const auto entry = TRY(build(number));
            if (entry && !TRY(add(*entry)))
                return last;
            if (entry)
                last = static_cast<std::uint64_t>(number);
        }
        return std::nullopt;
    }

    friend void writeJson(json::Writer& writer, const ReplyList& list)
    {
        writer.beginArray();
        for (const std::string_view entry : list.entries_)
            writer.raw(entry);
        writer.endArray();
    }

private:
    Arena& arena_;
    std::size_t room_ = largestReply - reserved;
    std::vector<std::string_view> entries_;
};

} // namespace korvo::host
