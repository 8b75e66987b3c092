/*
 * Records the digest of each request in a batch of lines under session, incarnation and id, before
 * the batch is sent. A line is parsed and skipped if it expects no answer; otherwise its id is
 * looked up, and only an unknown one is counted against the limits and inserted. An error ends the
 * batch with the earlier lines already inserted, so the caller's transaction has to be rolled
 * back.
 */
#include "host/ingest/requests/RequestJournal.h"

#include "database/Store.h"
#include "host/ingest/requests/RecordDigests.h"
#include "host/provider/AgentProtocol.h"
#include "host/provider/Members.h"

#include <cassert>

namespace korvo::host {
namespace {

constexpr std::int64_t mostOfSession = 131'072;
constexpr std::int64_t mostOfHost = 524'288;

constexpr Sql selectRequest = "SELECT request FROM provider_rpc WHERE session=? AND incarnation=? AND id=?";
// A session or host without a row yet counts as 0.
constexpr Sql selectCounts =
    "SELECT COALESCE((SELECT count FROM provider_authority_counts WHERE kind='rpc' AND session=?1 AND "
    "incarnation=?2),0),COALESCE((SELECT count FROM provider_authority_totals WHERE kind='rpc'),0)";
constexpr Sql insertRequest = "INSERT INTO provider_rpc(session,incarnation,id,request) VALUES(?,?,?,?)";

struct Asked {
    RequestToAgent request;
    std::string_view method;
};

// The method that belongs to each kind of request id; `journal` asserts that both agree.
constexpr Asked requests[]{
    {RequestToAgent::Initialize, "initialize"},
    {RequestToAgent::AccountRead, "account/read"},
    {RequestToAgent::AccountLimits, "account/rateLimits/read"},
    {RequestToAgent::SkillsRoots, "skills/extraRoots/set"},
    {RequestToAgent::SessionNew, "thread/start"},
    {RequestToAgent::SessionLoad, "thread/resume"},
    {RequestToAgent::Prompt, "turn/start"},
    {RequestToAgent::Steer, "turn/steer"},
    {RequestToAgent::Interrupt, "turn/interrupt"},
};

Outcome checkRoom(Store& store, std::string_view session, std::string_view incarnation)
{
    auto counts = TRY(store.prepare(selectCounts, session, incarnation));
    if (!TRY(counts.step()))
        return Error::CorruptStorage;
    // The counts are taken before the insert: a session with 131,071 requests may add one more,
    // one with 131,072 may not.
    const bool hasRoom = counts.columnInteger(0) < mostOfSession && counts.columnInteger(1) < mostOfHost;
    return hasRoom ? Outcome() : Error::ProviderIdentityLimit;
}

Outcome journal(Store& store, const core::SessionTarget& target, std::string_view line)
{
    Arena arena;
    const json::Value request = TRY(readJsonObject(line, arena));
    // A notification has no id and a reply to the agent no method; neither gets an answer.
    if (!request.find("method") || !request.find("id"))
        return {};
    const std::string_view id = TRY(requiredIdentifier(request, "id"));
    const auto* const asked = std::ranges::find(requests, classifyRequestId(id), &Asked::request);
    assert(asked != std::end(requests) && request.find("method")->string() == asked->method);

    const std::string session = target.session.text();
    const std::string incarnation = target.incarnation.text();
    // Taken from the parsed value, so the same request with other spacing or order of members is
    // no conflict.
    const RecordDigest digest = jsonDigest(request);
    {
        auto known = TRY(store.prepare(selectRequest, session, incarnation, id));
        // A repeated request returns before the limits are checked, so it can be sent again even
        // when the journal is full.
        if (TRY(known.step()))
            return std::ranges::equal(known.columnBlob(0), digest) ? Outcome() : Error::ProviderRequestConflict;
    }
    TRY(checkRoom(store, session, incarnation));
    TRY(store.execute(insertRequest, session, incarnation, id, digest));
    return {};
}

} // namespace

Outcome journalRequests(Store& store, const core::SessionTarget& session, AgentKind agent, std::string_view lines)
{
    if (!protocolOf(agent).answersOnce)
        return {};
    while (!lines.empty()) {
        const std::string_view line = lines.substr(0, lines.find('\n'));
        // The last line may lack its newline; `min` then keeps the step within the text.
        lines.remove_prefix(std::min(lines.size(), line.size() + 1));
        if (!line.empty())
            TRY(journal(store, session, line));
    }
    return {};
}

} // namespace korvo::host
