/*
 * Holds what is told about a request that waits for its owner, in two forms: a ConfirmationView
 * for the owner who decides, and a ConfirmationStateView for the program that asked. Both carry
 * the phrase and the requester, but only the second carries a state.
 */
#pragma once

#include "core/protocol/ErrorDetail.h"
#include "core/protocol/SessionMembers.h"

// Requests that only the owner can let through wait for the owner's word.
namespace korvo::protocol {

// Confirmed and Used are separate, so a confirmation that has served its request can be told from
// one that is still to be used.
enum class ConfirmationState : std::uint8_t { Pending, Confirmed, Declined, Used };

constexpr auto names(Enumeration<ConfirmationState>)
{
    using enum ConfirmationState;
    return enumeration<ConfirmationState>(
        {{"pending", Pending}, {"confirmed", Confirmed}, {"declined", Declined}, {"used", Used}});
}

// The program that asked.
struct RequesterView {
    std::int32_t process = 0;
    std::string_view name;
};

constexpr auto members(Record<RequesterView>)
{
    return record(required("pid", &RequesterView::process), required("name", &RequesterView::name));
}

// A request that waits for the owner, as the owner reads it.
struct ConfirmationView {
    // checkConfirmations in ReplyChecks.cpp accepts only 32 lower-case hexadecimal digits here,
    // and no id twice in a list.
    std::string_view id;
    std::string_view operation;
    std::string_view phrase;
    RequesterView requester;
    // Time left, not a moment, so the reader's clock needn't agree with the host's.
    std::uint32_t expiresIn = 0; // seconds
    std::optional<CurrentSession> target;
    // When present, it must be 64 characters long to pass checkConfirmations.
    std::optional<std::string_view> device;
    std::optional<SessionPermission> permission;
};

constexpr auto members(Record<ConfirmationView>)
{
    return record(required("id", &ConfirmationView::id), required("operation", &ConfirmationView::operation),
                  required("phrase", &ConfirmationView::phrase), required("requester", &ConfirmationView::requester),
                  required("expires_in", &ConfirmationView::expiresIn), optional("target", &ConfirmationView::target),
                  optional("device", &ConfirmationView::device), optional("permission", &ConfirmationView::permission));
}

// What the requester learns of it.
struct ConfirmationStateView {
    ConfirmationState state = ConfirmationState::Pending;
    std::string_view id;
    std::string_view phrase;
    std::uint32_t expiresIn = 0;
    RequesterView requester;
};

constexpr auto members(Record<ConfirmationStateView>)
{
    using View = ConfirmationStateView;
    // The id travels as confirmation_id here but as plain id in ConfirmationView, so the two
    // records can't be read as each other.
    return record(required("state", &View::state), required("confirmation_id", &View::id),
                  required("phrase", &View::phrase), required("expires_in", &View::expiresIn),
                  required("requester", &View::requester));
}

} // namespace korvo::protocol
