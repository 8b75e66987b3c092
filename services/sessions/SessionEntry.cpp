/*
 * Turns a session's row from the host and the open requests of its computer into one unchanging
 * SessionEntry, and puts such an entry into words. makeSessionEntry settles group, failure,
 * decision and title once; stateWords and detailOf then read the entry and not the row. detailOf
 * falls back to stateWords where a lost computer or a missing step leaves it nothing better to
 * say.
 */
#include "services/sessions/SessionEntry.h"

#include "base/Text.h"
#include "localization/texts/sessions.h"

#include <algorithm>

namespace korvo {
namespace {

using Entry = SessionEntry;
using Activity = Entry::Activity;
using protocol::AttentionItem;
using protocol::SessionRow;

// A trailing slash doesn't count: "/srv/shop/" gives "shop". The root stays "/", and an empty path
// stays empty.
std::string lastFolder(std::string_view path)
{
    while (path.size() > 1 && path.ends_with('/'))
        path.remove_suffix(1);
    const std::size_t slash = path.rfind('/');
    return std::string(slash == path.npos || path == "/" ? path : path.substr(slash + 1));
}

Entry::Group groupOf(const SessionRow& row)
{
    switch (row.activity) {
    case Activity::WaitingInput: return Entry::Group::NeedsYou;
    case Activity::Idle:
    case Activity::Ended: return Entry::Group::Idle;
    // Starting, retrying, stopping, waiting for subagents and an uncertain state count as work,
    // and so does a value that isn't listed above.
    default: return Entry::Group::Working;
    }
}

// An agent that crashed isn't done.
bool endedBadly(const SessionRow& row)
{
    using enum protocol::ExitReason;
    if (row.activity == Activity::Idle)
        return row.idleOutcome == protocol::TurnOutcome::Failed;
    // Without a reason from the host an ended session doesn't count as failed.
    if (row.activity != Activity::Ended || !row.endedBy)
        return false;
    switch (*row.endedBy) {
    case ExitError:
    case Signal:
    case LaunchFailed:
    case ProviderLineLimit:
    case ProviderLimit:
    case ProviderUnqualified:
    case ProviderProtocol:
    case ProviderClosed: return true;
    default: return false;
    }
}

std::string firstOf(std::initializer_list<std::string_view> texts)
{
    const auto text = std::ranges::find_if(texts, [](std::string_view one) { return !one.empty(); });
    return text == texts.end() ? "" : std::string(*text);
}

// Counts the open questions and approvals of this session, an id once, and shows the summary with
// the highest sequence. Ids 7, 7 and 9 with sequences 3, 5 and 4 give two requests and the words
// of the second 7.
void addRequests(Entry& entry, const SessionRow& row, std::span<const AttentionItem> open)
{
    std::vector<std::int64_t> counted;
    const AttentionItem* newest = nullptr;
    for (const AttentionItem& item : open) {
        if (item.target.session != row.target.session || (item.kind != "question" && item.kind != "approval"))
            continue;
        if (std::ranges::find(counted, item.id) == counted.end())
            counted.push_back(item.id);
        if (!newest || item.sequence > newest->sequence)
            newest = &item;
    }
    entry.requests = static_cast<std::int64_t>(counted.size());
    if (newest)
        entry.request = newest->summary.value_or("");
}

} // namespace

// Case and outer spaces don't matter for a known name, but an unknown one keeps the host's
// capitals: " Foo " gives "Foo".
std::string agentName(std::string_view provider)
{
    while (!provider.empty() && std::isspace(static_cast<unsigned char>(provider.front())))
        provider.remove_prefix(1);
    while (!provider.empty() && std::isspace(static_cast<unsigned char>(provider.back())))
        provider.remove_suffix(1);
    std::string name(provider);
    std::ranges::transform(name, name.begin(), [](unsigned char letter) { return std::tolower(letter); });

    constexpr std::pair<std::string_view, std::string_view> names[] = {
        {"claude", "Claude Code"}, {"claude-native", "Claude Code"}, {"codex", "Codex"},
        {"opencode", "OpenCode"},  {"agy", "Antigravity"},           {"acp:agy", "Antigravity"},
        {"antigravity", "Antigravity"}};
    // The table comes before the prefix rule, so "acp:agy" becomes Antigravity and "acp:Foo" just
    // "Foo". Lowering keeps the length, so position 4 fits the original spelling too.
    const auto known = std::ranges::find(names, std::string_view(name), &std::pair<std::string_view, std::string_view>::first);
    if (known != std::end(names))
        return std::string(known->second);
    if (name == "acp")
        return texts::acpAgent();
    if (name == "terminal")
        return texts::terminal();
    return std::string(name.starts_with("acp:") ? provider.substr(4) : provider);
}

SessionEntryPointer makeSessionEntry(const SessionRow& row, std::span<const AttentionItem> open, const ComputerName& computer)
{
    Entry entry{.id = row.target.session, .computer = computer.name, .isLive = computer.isLive, .provider = row.provider};
    // When the three parts make no target, the entry keeps its default one.
    if (const auto target = protocol::SessionReference{row.target.host, row.target.session, row.target.incarnation}.target())
        entry.target = *target;
    entry.agent = agentName(row.provider);
    entry.project = firstOf({row.projectName, lastFolder(row.project)});
    // Needs entry.project from the line before. A row with no label, name, worktree or project
    // name and the project "/srv/shop" is titled "shop".
    entry.title = firstOf({row.label.value_or(""), row.name.value_or(""), row.worktree.value_or(""), entry.project});
    entry.folder = row.project;
    entry.isPractice = row.practice.value_or(false);
    entry.group = groupOf(row);
    entry.activity = row.activity;
    entry.sequence = row.stateSequence;
    entry.hasFailed = endedBadly(row);
    // A waiting session whose row doesn't say what for keeps its place in NeedsYou, but has no
    // decision, so needsYou() is false.
    if (row.activity == Activity::WaitingInput && row.waitingInput)
        entry.decision = row.waitingInput->kind;
    addRequests(entry, row, open);
    entry.step = row.step;
    entry.outcome = row.outcome.value_or("");
    if (row.permissionMode && row.permissionMode->risk != protocol::PermissionRisk::Normal)
        entry.permission = row.permissionMode;
    entry.startedAt = row.turnStartedAt;
    entry.createdAt = row.createdAt.value_or(0);
    entry.run = row.run.value_or(0);
    entry.queued = row.queued.value_or(std::vector<protocol::QueuedInput>());
    // Wider than hasFailed: an idle session whose turn ended in any way but Finished is stopped,
    // while hasFailed asks for Failed. Without an outcome it is neither.
    entry.isStopped = row.activity == Activity::Idle && row.idleOutcome && *row.idleOutcome != protocol::TurnOutcome::Finished;
    return std::make_shared<const Entry>(std::move(entry));
}

std::string stateWords(const Entry& entry)
{
    // Must come before the activity: a lost computer's "working" is just the last thing that it
    // said.
    if (entry.group == Entry::Group::Working && !entry.isLive)
        return texts::lastSeenWorking();
    if (!entry.activity)
        return texts::unknownState();
    switch (*entry.activity) {
    case Activity::Starting: return texts::starting();
    case Activity::Working: return texts::sessionWorking();
    case Activity::WaitingInput: return texts::needsYou();
    case Activity::WaitingSubagents: return texts::waitingOnSubagents();
    case Activity::Retrying: return texts::retrying();
    case Activity::Stopping: return texts::stopping();
    case Activity::Idle: return entry.hasFailed ? texts::failed() : texts::idle();
    case Activity::Uncertain: return texts::stateUncertain();
    case Activity::Ended: return texts::ended();
    }
    return texts::unknownState();
}

std::string detailOf(const Entry& entry, bool isUnseen, bool namesComputers)
{
    // The order is the rank: an open decision beats a failure, a failure beats a lost connection,
    // and after these come the step, the last words and at the end the names.
    if (entry.decision) {
        if (!entry.request.empty())
            return entry.request;
        return entry.decision == Entry::Decision::Question ? texts::hasQuestion() : texts::waitingForApproval();
    }
    if (entry.hasFailed)
        return entry.outcome.empty() ? texts::failed() : texts::failedBecause(entry.outcome);
    if (!entry.isLive)
        return stateWords(entry);
    if (entry.group == Entry::Group::Working) {
        if (!entry.step)
            return stateWords(entry);
        if (entry.step->kind == "command")
            return texts::runningStep(entry.step->title);
        return entry.step->kind == "edit" ? texts::editingStep(entry.step->title) : entry.step->title;
    }
    if (!entry.outcome.empty())
        return isUnseen ? texts::doneWith(entry.outcome) : entry.outcome;
    std::string identity;
    // Empty parts leave no separator behind: "Codex", "" and "desk" give "Codex · desk".
    const auto add = [&identity](std::string_view part) {
        if (!part.empty())
            identity.append(identity.empty() ? "" : " · ").append(part);
    };
    add(entry.agent);
    add(entry.project);
    if (namesComputers)
        add(entry.computer);
    return identity;
}

} // namespace korvo
