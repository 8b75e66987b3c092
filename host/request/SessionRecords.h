/*
 * Ties enumerations and records about sessions to the names they are written with. Each `names`
 * pairs values with texts, and each `members` pairs fields with member names. Their argument only
 * carries the type: it selects the overload, and lets code in other namespaces find it here by
 * argument-dependent lookup. The records own none of their texts, so whoever fills one must keep
 * these alive.
 */
#pragma once

#include "base/Record.h"

// What replies and stored values tell about sessions.
namespace korvo::host {

enum class AttentionKind : std::uint8_t { Approval, Question };

// These texts are what is stored and sent. Changing one cuts off values written before, whereas
// the C++ name can change freely.
constexpr auto names(Enumeration<AttentionKind>)
{
    return enumeration<AttentionKind>({{"approval", AttentionKind::Approval}, {"question", AttentionKind::Question}});
}

enum class RequestSourceKind : std::uint8_t { Session, KorvoChild, HarnessSubagent };

constexpr auto names(Enumeration<RequestSourceKind>)
{
    return enumeration<RequestSourceKind>({{"session", RequestSourceKind::Session},
                                           {"korvo_child", RequestSourceKind::KorvoChild},
                                           {"harness_subagent", RequestSourceKind::HarnessSubagent}});
}

// A question or approval that waits for the person, and who below the session asks it.
struct AttentionRequest {
    // Texts here are views, valid only as long as what they were read from.
    std::string_view id;
    AttentionKind kind = AttentionKind::Approval;
    RequestSourceKind source = RequestSourceKind::Session;
    std::string_view sourceId;
    std::optional<std::string_view> sourceHost;
    std::optional<std::string_view> sourceName;
};

// The members declared `optional` are just the `std::optional` fields; the other four have to be
// there.
constexpr auto members(Record<AttentionRequest>)
{
    return record(required("id", &AttentionRequest::id), required("kind", &AttentionRequest::kind),
                  required("source", &AttentionRequest::source), required("source_id", &AttentionRequest::sourceId),
                  optional("source_host", &AttentionRequest::sourceHost),
                  optional("source_name", &AttentionRequest::sourceName));
}

enum class MessageRole : std::uint8_t { User, Assistant };

constexpr auto names(Enumeration<MessageRole>)
{
    return enumeration<MessageRole>({{"user", MessageRole::User}, {"assistant", MessageRole::Assistant}});
}

// Which run a session continues, and why it was started anew.
struct SessionOrigin {
    std::string_view from;
    std::string_view sourceRun;
    std::string_view reason;
    std::optional<std::string_view> queuedTask;
};

// Only `queued_task` may be missing, so an origin without a `reason` isn't complete.
constexpr auto members(Record<SessionOrigin>)
{
    return record(required("from", &SessionOrigin::from), required("source_run", &SessionOrigin::sourceRun),
                  required("reason", &SessionOrigin::reason), optional("queued_task", &SessionOrigin::queuedTask));
}

} // namespace korvo::host
