/*
 * Holds a host's reply against the question that it should answer. The overloads for pages first
 * compare the page's own fields with what was asked, then pass its rows to shared helpers that
 * check targets, order and repetition. The first mismatch ends the check with WrongResponse, so a
 * reply is accepted whole or not at all.
 */
#include "core/protocol/ReplyChecks.h"

#include <algorithm>
#include <set>

namespace korvo::protocol {
namespace {

constexpr std::size_t mostOnPage = 128;
constexpr std::size_t mostFollowed = 256;
constexpr std::size_t mostConfirmations = 16;
constexpr std::size_t longestSetting = 256;

Outcome expect(bool holds)
{
    return holds ? Outcome() : Error::WrongResponse;
}

// Parses the three texts by way of SessionReference. Empty means that they name no valid target,
// so callers test the result before they look into it.
std::optional<core::SessionTarget> read(const CurrentSession& session)
{
    const auto target = SessionReference{session.host, session.session, session.incarnation}.target();
    return target ? std::optional(*target) : std::nullopt;
}

Outcome checkSessions(const std::vector<SessionRow>& sessions, const HostId& host)
{
    TRY(expect(sessions.size() <= mostOnPage));
    std::set<std::pair<SessionId, core::IncarnationId>> seen;
    for (const SessionRow& session : sessions) {
        const auto target = read(session.target);
        // Only the pair has to be unique: one session may appear under two incarnations, but not
        // twice under the same one.
        TRY(expect(target && target->host == host && seen.emplace(target->session, target->incarnation).second));
    }
    return {};
}

Outcome checkItems(const std::vector<AttentionItem>& items, const AskedPage& asked)
{
    // Ids must rise strictly from where the last page ended: after 10, the ids 11 and 14 pass,
    // while 10 or a second 11 fails.
    std::uint64_t last = asked.after;
    for (const AttentionItem& item : items) {
        const auto target = read(item.target);
        TRY(expect(target && target->host == asked.host && (!asked.scope || target == asked.scope)));
        // The sign is tested before the cast, since -1 would turn into the largest unsigned number
        // and pass as greater than `last`.
        TRY(expect(item.id > 0 && static_cast<std::uint64_t>(item.id) > last && item.sequence > 0));
        last = static_cast<std::uint64_t>(item.id);
    }
    return {};
}

Outcome checkConfirmations(const std::optional<std::vector<ConfirmationView>>& list, const HostId& host)
{
    if (!list)
        return {};
    // Views into the list, which outlives the set.
    std::set<std::string_view> seen;
    for (const ConfirmationView& each : *list) {
        const bool isNamed = each.id.size() == 32 && each.id.find_first_not_of("0123456789abcdef") == each.id.npos;
        TRY(expect(isNamed && seen.insert(each.id).second && !each.phrase.empty()));
        TRY(expect(!each.device || each.device->size() == 64));
        TRY(expect(!each.target || each.target->host == host.text()));
    }
    // Each insertion succeeded, so the size of the set is the length of the list.
    return expect(seen.size() <= mostConfirmations);
}

// Sizes count bytes, not characters. The name comes without its slash and can't contain blanks,
// which would end it when typed.
bool isCommand(const SlashCommand& command)
{
    const std::string& name = command.name;
    return !name.empty() && name.size() <= 64 && name.find_first_of(" /\t\n") == name.npos &&
           command.description.size() <= 512 && command.hint.size() <= 256;
}

} // namespace

Outcome checkReply(const StatusView& status, const core::SessionTarget& asked)
{
    TRY(expect(read(status.target) == asked));
    // Unpacking names every member, so a setting added to the record stops this from compiling
    // until it is checked too. An absent setting passes, an empty text doesn't.
    const auto& [model, effort, provider, variant, permission] = status.settings;
    for (const auto& each : {model, effort, provider, variant, permission})
        TRY(expect(!each || (!each->empty() && each->size() <= longestSetting)));
    if (!status.commands)
        return {};
    const std::vector<SlashCommand>& commands = status.commands->commands;
    return expect(commands.size() <= mostOnPage && std::ranges::all_of(commands, isCommand));
}

Outcome checkReply(const SessionOverview<>& page, const AskedPage& asked)
{
    TRY(expect(page.host == asked.host.text() && page.after == asked.after && page.revision != 0));
    // A revision of 0 asks for whatever is current. Any other must come back unchanged, so that
    // pages read one after the other belong to the same state.
    TRY(expect(asked.revision == 0 || page.revision == asked.revision));
    TRY(expect(!page.next || (*page.next > asked.after && !page.sessions.empty())));
    return checkSessions(page.sessions, asked.host);
}

Outcome checkReply(const SessionList<>& page, const AskedPage& asked)
{
    TRY(expect(page.after == asked.after));
    if (page.next) {
        const std::uint64_t next = *page.next;
        // This list runs downwards, unlike the overview: after 50, a next of 31 passes and 50
        // fails. An `after` of 0 is the first page and sets no upper bound.
        TRY(expect(next >= 1 && (asked.after == 0 || next < asked.after) && !page.sessions.empty()));
        // The next page starts from the last row of this one, so a different number would skip or
        // repeat rows.
        TRY(expect(page.sessions.back().order == static_cast<std::int64_t>(next)));
    }
    return checkSessions(page.sessions, asked.host);
}

Outcome checkReply(const AttentionOverview<>& page, const AskedPage& asked)
{
    TRY(expect(page.host == asked.host.text() && page.after == asked.after && page.revision != 0));
    TRY(expect(asked.revision == 0 || page.revision == asked.revision));
    TRY(expect(page.attention.size() <= mostOnPage));
    // The emptiness test must come first, because back() of an empty vector is undefined.
    if (page.next)
        TRY(expect(!page.attention.empty() && page.attention.back().id == static_cast<std::int64_t>(*page.next)));
    TRY(checkItems(page.attention, asked));
    return checkConfirmations(page.confirmations, asked.host);
}

Outcome checkReply(const AttentionPage& page, const AskedPage& asked)
{
    TRY(expect(page.attention.size() <= mostFollowed && page.after == asked.after));
    // Compares two optionals, so a page without a scope answers only a question without one.
    TRY(expect((page.scope ? read(*page.scope) : std::nullopt) == asked.scope));
    TRY(checkItems(page.attention, asked));
    return checkConfirmations(page.confirmations, asked.host);
}

Outcome checkReply(const ClearedList& page, std::uint64_t since)
{
    // With `since` 7 and `next` 9, the sequences 8 and 9 pass, while 7 and 10 fail. An empty list
    // passes whatever `next` is.
    for (const ClearedAttention& each : page.cleared)
        TRY(expect(each.target.target() && each.sequence > since && each.sequence <= page.next));
    return {};
}

} // namespace korvo::protocol
