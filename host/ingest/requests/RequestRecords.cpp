/*
 * Stores agents' requests for answers and approvals, and recognises them when they come again. A
 * record is first brought into the form in which its row is kept, then compared with the row under
 * the same id; only an unknown id leads to an insert, together with the summary and the judgement
 * of where it may be approved. Requests that are refused from the start take the same path under
 * stricter rules for repeats. Both entries may change the record they are given, so what the
 * caller does with it afterwards depends on the result.
 */
#include "host/ingest/requests/RequestRecords.h"

#include "base/Hash.h"
#include "base/Text.h"
#include "core/records/items/CompactJson.h"
#include "host/ingest/TurnMoves.h"
#include "host/ingest/requests/RequestInput.h"
#include "host/ingest/requests/RequestSummary.h"
#include "host/provider/AgentProtocol.h"
#include "host/provider/AgentRequests.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestInput = 2'101'248;

constexpr Sql selectRequest =
    "SELECT kind,input,state,tool,parent,turn,command_id,decision,risk,approvable,summary,risk_action,action_name FROM "
    "provider_requests WHERE session=? AND incarnation=? AND id=?";
constexpr Sql insertRequest =
    "INSERT INTO provider_requests(session,incarnation,id,kind,input,tool,parent,turn,risk,approvable,summary,"
    "risk_action,action_name,state) VALUES(?,?,?,?,?,?,?,?,?,?,?,?,?,?)";

// A request as its agent made it, apart from what the host thinks of it.
struct AskedRequest {
    std::string_view kind;
    std::string_view input;
    std::string_view tool;
    std::string_view parent;
    std::string_view turn;
    std::string_view actionName;

    // Compares only what the agent said. State, decision, risk and summary are left out, so a
    // request that has been settled since is still known again.
    bool isSameAs(const StoredRequest& stored) const
    {
        return kind == stored.kind && input == stored.input && tool == stored.tool && parent == stored.parent &&
               turn == stored.turn && actionName == stored.actionName;
    }
};

// Where the digest stands by which an agent's request is known again, however it is written the second time.
std::string fingerprintKey(const core::SessionTarget& session, std::string_view id)
{
    // Includes the incarnation, so the same id in a later run of the session has a fingerprint of
    // its own.
    return "request-print/v1/" + hexText(digest<Sha256>(session.session.text(), session.incarnation.text(), id));
}

Approvable approvableOf(const ProviderRecord& record, const json::Value& data, std::string_view summary)
{
    // An absent `canApprove` counts as no.
    if (record.canApprove != true)
        return Approvable::Nowhere;
    const std::string_view shell = protocolOf(record.provider).shellTool;
    // The summary is what a notification shows. Only when it is exactly the command of a shell
    // request does the person see all that would run; everything else has to be approved in the
    // session.
    const bool isCommand = record.kind == ProviderRecordKind::Approval && !shell.empty() && record.name == shell &&
                           isExactCommandInput(data, summary);
    return isCommand ? Approvable::FromOutside : Approvable::InSession;
}

Outcome insert(Store& store, const core::SessionTarget& session, const ProviderRecord& record,
               const AskedRequest& request)
{
    Arena arena;
    // Parses the text that goes into the row, not the record's own, so summary and judgement fit
    // what is stored.
    const json::Value data = TRY(json::parse(request.input, arena));
    const std::string summary = summarizeRequest(record, data);
    // A record of kind `Status` asks nothing, so its row starts out as refused and never waits for
    // the person.
    const RequestState state =
        record.kind == ProviderRecordKind::Status ? RequestState::Refused : RequestState::Pending;
    TRY(store.execute(insertRequest, session.session.text(), session.incarnation.text(), *record.requestId,
                      request.kind, request.input, request.tool, request.parent, request.turn,
                      record.risk ? nameOf(*record.risk) : "",
                      static_cast<int>(approvableOf(record, data, summary)), summary, record.riskAction.value_or(""),
                      request.actionName, nameOf(state)));
    return {};
}

// Returns `Repeated` without writing when the request is known, and `ProviderRequestConflict` when
// its id stands for something else. `isRefused` tightens this: equal content isn't enough then,
// only an equal fingerprint.
Result<RequestRecording> recordRequest(Store& store, const core::SessionTarget& session, ProviderRecord& record,
                                       std::string_view turn, bool isRefused)
{
    if (!record.requestId)
        return Error::InvalidIdentifier;
    Arena arena;
    // These are views into the record, the arena and `turn`, so all three must outlive the
    // request. Compacting the input keeps mere spacing from counting as a difference.
    const AskedRequest request{.kind = nameOf(record.kind),
                               .input = core::compactJson(record.data.text, arena),
                               .tool = record.toolId.value_or(""),
                               .parent = record.parentToolId.value_or(""),
                               .turn = record.turnId.value_or(turn),
                               .actionName = record.name.value_or("")};
    // Measured after compacting, so spacing doesn't use up the limit.
    if (request.input.size() > longestInput)
        return Error::ResponseTooLarge;

    const auto stored = TRY(readProviderRequest(store, session, *record.requestId));
    const std::string key = fingerprintKey(session, *record.requestId);
    std::optional<std::string> fingerprint;
    // Has to be read before `lifecycleDigest` is reset below.
    if (const auto& digest = record.lifecycleDigest)
        fingerprint = hexText(asBytes({digest->data(), digest->size()}));
    if (stored) {
        // A matching fingerprint settles it even if the content is written differently. Without
        // one, or with another, the members themselves must be equal.
        const bool isKnown = fingerprint && TRY(readMetaText(store, key)) == fingerprint;
        if (!isKnown && (isRefused || !request.isSameAs(*stored)))
            return Error::ProviderRequestConflict;
        return RequestRecording::Repeated;
    }
    // Written only along with a new row; a repeat never replaces the fingerprint of the first.
    if (fingerprint)
        TRY(writeMetaText(store, key, *fingerprint));
    record.lifecycleDigest.reset(); // it has named the request; what follows would take it for a turn's
    TRY(insert(store, session, record, request));
    return RequestRecording::Recorded;
}

} // namespace

Result<std::optional<StoredRequest>> readProviderRequest(Store& store, const core::SessionTarget& session,
                                                         std::string_view id)
{
    const std::string sessionId = session.session.text();
    const std::string run = session.incarnation.text();
    auto row = TRY(store.prepare(selectRequest, sessionId, run, id));
    if (!TRY(row.step()))
        return std::nullopt;
    const auto text = [&](int column) { return std::string(row.columnText(column)); };
    const auto state = valueNamed<RequestState>(row.columnText(2));
    const std::int64_t approvable = row.columnInteger(9);
    // Checked before the cast below, which would accept any number and yield a value without a
    // name.
    if (!state || approvable < 0 || approvable > static_cast<int>(Approvable::FromOutside))
        return Error::CorruptStorage;
    return StoredRequest{.kind = text(0),
                         .input = text(1),
                         .state = *state,
                         .tool = text(3),
                         .parent = text(4),
                         .turn = text(5),
                         .command = text(6),
                         .decision = text(7),
                         .risk = valueNamed<CommandRisk>(row.columnText(8)),
                         .approvable = static_cast<Approvable>(approvable),
                         .summary = text(10),
                         .riskAction = text(11),
                         .actionName = text(12)};
}

AttentionKey attentionKeyOf(const StoredRequest& request, std::string_view conversation, std::string_view id)
{
    // A request outside any turn uses an empty digest in the turn's place, so it still gets a key
    // from conversation and id.
    return requestDigest(request.turn.empty() ? StoredDigest() : turnDigest(request.turn), conversation, id);
}

Result<RequestRecording> recordProviderRequestItem(Store& store, const core::SessionTarget& session,
                                                   ProviderRecord& record, std::string_view turn)
{
    // Other kinds pass untouched, so the caller can offer every record here.
    if (record.kind != ProviderRecordKind::Question && record.kind != ProviderRecordKind::Approval)
        return RequestRecording::NoRequest;
    return recordRequest(store, session, record, turn, false);
}

Result<RequestRecording> recordRefusedRequest(Store& store, const core::SessionTarget& session, ProviderRecord& record,
                                              std::string_view turn)
{
    const RequestRecording recording = TRY(recordRequest(store, session, record, turn, true));
    // Only the first time does the record lose its id; after a repeat it still carries it, so
    // callers must look at the result before they rely on it.
    if (recording == RequestRecording::Recorded)
        record.requestId.reset();
    return recording;
}

} // namespace korvo::host
