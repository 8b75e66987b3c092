/*
 * Turns the list of sessions into the rows of the sidebar: headings, each followed by its
 * sessions. For every entry a state is worked out, the search decides whether it passes, and it
 * goes into one of three sections and, within that, one of three buckets. Entries keep their given
 * order inside a bucket. The sections are then written out one after another, folded ones as a
 * heading with a count. An open session that the search leaves out gets a heading of its own on
 * top.
 */
#include "workspace/SidebarRows.h"

#include "localization/RelativeTime.h"
#include "localization/texts/sessions.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>
#include <unicode/unistr.h>

namespace korvo {
namespace {

// The order matters: `rowOf` uses the number as an index into its words.
enum class State : std::uint8_t { NeedsYou, Failed, Working, Idle, Offline };

// The first check that fits wins: a session that isn't live is offline even if it failed, and one
// that needs the person counts as such before its failure does.
State stateOf(const SessionEntry& entry)
{
    if (!entry.isLive)
        return State::Offline;
    if (entry.needsYou())
        return State::NeedsYou;
    if (entry.hasFailed)
        return State::Failed;
    switch (entry.group) {
    case SessionEntry::Group::NeedsYou: return State::NeedsYou;
    case SessionEntry::Group::Working: return State::Working;
    case SessionEntry::Group::Idle: return State::Idle;
    }
    return State::Idle;
}

// What a computer last said decides the place until it answers again, so that nothing jumps when a line breaks.
std::size_t sectionOf(const SessionEntry& entry, State state)
{
    // Takes the group's number as the section's index, so the groups have to be numbered in the
    // order of `sections`: needs you, working, idle.
    if (state == State::Offline)
        return static_cast<std::size_t>(entry.group);
    // Failed and idle sessions share the last section.
    return state == State::NeedsYou ? 0 : state == State::Working ? 1 : 2;
}

std::string foldCase(std::string_view text)
{
    std::string folded;
    icu::UnicodeString::fromUTF8(text).foldCase().toUTF8String(folded);
    return folded;
}

// The wanted states are alternatives, but the text must fit as well. "is:idle" also lets offline
// sessions through, and "is:unread" goes by the mark, whatever the state is. The text is looked
// for as one piece within a single field; it has been case-folded already, so only the fields are
// folded here.
bool passes(const SidebarSearch& search, const SessionEntry& entry, State state, bool isUnseen, const std::string& detail)
{
    const auto wants = [&](const char* word) { return search.states.contains(word); };
    if (!search.states.empty()) {
        const bool isWanted = (state == State::NeedsYou && wants("needs-you")) || (state == State::Working && wants("working")) ||
                              ((state == State::Idle || state == State::Offline) && wants("idle")) ||
                              (state == State::Failed && wants("failed")) || (isUnseen && wants("unread"));
        if (!isWanted)
            return false;
    }
    const auto has = [&](std::string_view text) { return foldCase(text).find(search.text) != std::string::npos; };
    return search.text.empty() || has(entry.title) || has(detail) || has(entry.project) || has(entry.computer);
}

std::string spokenState(State state, bool isUnseen)
{
    if (isUnseen)
        return texts::sessionDone();
    switch (state) {
    case State::NeedsYou: return texts::needsYou();
    case State::Working: return texts::sessionWorking();
    case State::Failed: return texts::failed();
    case State::Offline: return texts::offline();
    case State::Idle: return "";
    }
    return "";
}

// Empty parts leave no stray comma: "Fix", "" and "offline" give "Fix, offline".
std::string join(std::initializer_list<std::string_view> parts)
{
    std::string all;
    for (const std::string_view part : parts)
        if (!part.empty())
            all.append(all.empty() ? "" : ", ").append(part);
    return all;
}

struct Section {
    const char* id;
    std::string title;
    // Failed ones come first, then those that finished unseen, then the rest. The first two
    // buckets fill only in the last section, since failed and idle sessions go nowhere else.
    std::array<std::vector<SidebarRowPointer>, 3> rows{}; // by how soon they want to be seen

    std::size_t size() const { return rows[0].size() + rows[1].size() + rows[2].size(); }
};

SidebarRow rowOf(const SessionEntry& entry, State state, const SidebarView& view, bool namesComputers, std::string detail)
{
    const bool isUnseen = view.unseen.contains(entry.id);
    // A session at rest that the person has already seen shows no detail. The search still finds
    // it by that detail, because `passes` gets the text before it is dropped here.
    const bool isQuiet = !isUnseen && entry.group == SessionEntry::Group::Idle && !entry.hasFailed;
    SidebarRow row{.id = entry.id, .title = entry.title};
    row.detail = isQuiet ? "" : std::move(detail);
    row.computer = namesComputers ? entry.computer : "";
    if (entry.startedAt && entry.group == SessionEntry::Group::Idle && !entry.hasFailed)
        row.time = relativeTime(*entry.startedAt, view.now);
    constexpr std::string_view words[] = {"waiting", "failed", "working", "idle", "offline"};
    // The words stand in the order of `State`. Only an idle session becomes "done"; a failed one
    // that is unseen stays "failed".
    row.doing = isUnseen && state == State::Idle ? "done" : words[static_cast<std::size_t>(state)];
    // The computer is spoken even where the row doesn't show it. This comes after the detail and
    // time are set, as it reads them from the row.
    row.spoken = join({row.title, entry.computer, spokenState(state, isUnseen), row.detail, row.time});
    row.isSelected = entry.id == view.selected;
    return row;
}

} // namespace

// Splits the typed text at white space and takes out the known "is:" words. "Fix is:Idle  Bug"
// gives the state "idle" and the text "fix bug". An unknown one, such as "is:done", stays part of
// the text, so it is searched for like any other word.
SidebarSearch::SidebarSearch(std::string_view typed)
{
    constexpr std::string_view known[] = {"needs-you", "working", "idle", "failed", "unread"};
    std::string words;
    while (!typed.empty()) {
        const std::size_t start = typed.find_first_not_of(" \t\n\r");
        if (start == typed.npos)
            break;
        // The last word has no space after it; npos then becomes the end of the text.
        const std::size_t end = std::min(typed.find_first_of(" \t\n\r", start), typed.size());
        const std::string_view word = typed.substr(start, end - start);
        typed.remove_prefix(end);
        const std::string folded = foldCase(word);
        if (folded.starts_with("is:") && std::ranges::find(known, folded.substr(3)) != std::end(known))
            states.insert(folded.substr(3));
        else
            words.append(words.empty() ? "" : " ").append(word);
    }
    text = foldCase(words);
}

std::vector<SidebarRowPointer> sidebarRows(std::span<const SessionEntryPointer> sessions, const SidebarView& view)
{
    Section sections[] = {{"needs-you", texts::waitingForYou()}, {"working", texts::sessionWorking()}, {"stopped", texts::stopped()}};
    // Computers are named as soon as one entry differs from the first. With no sessions the
    // comparison isn't run, so `front` isn't called on an empty list.
    const bool namesComputers =
        std::ranges::any_of(sessions, [&](const auto& entry) { return entry->computer != sessions.front()->computer; });

    SidebarRowPointer hidden; // the open session, where the search leaves it out
    for (const SessionEntryPointer& entry : sessions) {
        const State state = stateOf(*entry);
        const bool isUnseen = view.unseen.contains(entry->id);
        const std::string detail = detailOf(*entry, isUnseen, namesComputers);
        const bool isShown = passes(view.search, *entry, state, isUnseen, detail);
        // The selected session goes on even when the search leaves it out, to be kept in `hidden`.
        if (!isShown && entry->id != view.selected)
            continue;
        auto row = std::make_shared<const SidebarRow>(rowOf(*entry, state, view, namesComputers, detail));
        if (!isShown) {
            hidden = std::move(row);
            continue;
        }
        Section& section = sections[sectionOf(*entry, state)];
        section.rows[state == State::Failed ? 0 : state == State::Idle && isUnseen ? 1 : 2].push_back(std::move(row));
    }

    std::vector<SidebarRowPointer> rows;
    const auto addHeading = [&](std::string id, std::string title, std::string count, bool isFolded) {
        SidebarRow heading{.id = std::move(id), .isHeading = true, .title = std::move(title), .count = std::move(count)};
        heading.isFolded = isFolded;
        heading.spoken = join({heading.title, heading.count});
        rows.push_back(std::make_shared<const SidebarRow>(std::move(heading)));
    };
    for (const Section& section : sections) {
        if (section.size() == 0)
            continue;
        const bool isFolded = view.folded.contains(section.id);
        // The count appears when the section is folded, in place of the rows that can't be seen.
        addHeading(section.id, section.title, isFolded ? fmt::format("{}", section.size()) : "", isFolded);
        if (!isFolded)
            for (const auto& bucket : section.rows)
                rows.insert(rows.end(), bucket.begin(), bucket.end());
    }
    // If the search finds nothing, the list stays empty rather than showing just the open session,
    // so `Sidebar::isEmpty` tells that there was no match.
    if (hidden && !rows.empty()) {
        // Headings are appended to `rows`, so the found rows are set aside first and put back
        // below the open session.
        auto found = std::exchange(rows, {});
        addHeading("open", texts::openSession(), "", false);
        rows.push_back(std::move(hidden));
        rows.insert(rows.end(), found.begin(), found.end());
    }
    return rows;
}

} // namespace korvo
