#pragma once

#include "base/JsonRecord.h"
#include "client/host/HostConnection.h"
#include "client/host/Refusal.h"
#include "core/protocol/ReplyHead.h"

#include <memory>

namespace korvo {

namespace detail {

// The refusal that a reply begins with; an empty one when the host did as it was asked.
Result<Refusal> readRefusal(std::string_view reply, Arena& arena);

// A newer host may tell more, and in words that are new.
inline constexpr Accept acceptedInReplies = Accept::UnknownMembers | Accept::NullAsAbsent | Accept::UnknownWords;

} // namespace detail

// What a host answered: a record of core/protocol, or why it refused.
//
//     const HostReply<protocol::StatusView> status = co_await host.ask<protocol::StatusView>(request);
//     if (!status)
//         co_return show(status.refusal().words());
//     show(status->project);
//
// The record's texts lie in the reply. Copies share it, on all threads, and it never changes. Take out what you keep,
// or hold on to a part: `std::shared_ptr<const protocol::SessionRow> row = reply.keep(reply->sessions.front())`.
template <class Type>
class HostReply {
public:
    explicit operator bool() const { return held_->refusal.code.empty(); }

    const Type& operator*() const { return held_->record; }
    const Type* operator->() const { return &held_->record; }
    const Refusal& refusal() const { return held_->refusal; }

    template <class Part>
    std::shared_ptr<const Part> keep(const Part& part) const
    {
        return {held_, &part};
    }

    // What else stands in a refusal, such as a protocol::PrunedHistory. Its texts must be its own.
    template <class Detail>
    std::optional<Detail> detail() const
    {
        Arena arena;
        const auto read = json::read<Detail>(held_->message.payload(), arena, {.accept = detail::acceptedInReplies});
        return read ? std::optional(*read) : std::nullopt;
    }

    // `WrongResponse` for what is no such reply.
    static Result<HostReply> read(HostMessage message);

    // The same for what comes without being asked for.
    static Result<HostReply> readNotice(HostMessage message);

private:
    struct Held {
        explicit Held(HostMessage given) : message(std::move(given)) {}

        const HostMessage message;
        Arena arena;
        Type record;
        Refusal refusal;
    };

    std::shared_ptr<Held> held_;
};

template <class Type>
Result<HostReply<Type>> HostReply<Type>::read(HostMessage message)
{
    HostReply reply;
    reply.held_ = std::make_shared<Held>(std::move(message));
    Held& held = *reply.held_;
    const std::string_view text = held.message.payload();
    held.refusal = TRY(detail::readRefusal(text, held.arena));
    if (reply && !json::readInto(held.record, text, held.arena, {.accept = detail::acceptedInReplies}))
        return Error::WrongResponse;
    return reply;
}

template <class Type>
Result<HostReply<Type>> HostReply<Type>::readNotice(HostMessage message)
{
    HostReply notice;
    notice.held_ = std::make_shared<Held>(std::move(message));
    Held& held = *notice.held_;
    if (!json::readInto(held.record, held.message.payload(), held.arena, {.accept = detail::acceptedInReplies}))
        return Error::WrongResponse;
    return notice;
}

} // namespace korvo
