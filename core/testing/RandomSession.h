/*
 * Builds a session of provider records from a seed. The constructor makes all the lines and groups
 * them into messages; `events` draws nothing more, so it can be called again with another piece
 * size and cuts the same bytes. The order of the draws is part of the result: one more `below`
 * anywhere shifts those after it.
 */
#pragma once

#include "core/testing/RecordEvents.h"

#include <random>

namespace korvo::core {

// Messages of a session that might have been: turns with answers that stream, tools that run and end, requests that are
// answered or not. The same seed makes the same session, however it is cut afterwards.
class RandomSession {
public:
    explicit RandomSession(std::uint32_t seed, int turns = 6) : random_(seed)
    {
        for (int turn = 0; turn < turns; ++turn)
            addTurn(fmt::format("turn-{}", turn));
    }

    // The session as events of at most so many bytes.
    RecordEvents events(std::size_t piece, std::uint64_t after = 0) const
    {
        // The first event gets the number `after` + 1, but the session is told from its beginning
        // all the same.
        RecordEvents events(targetOf(1, 1), after);
        for (const std::string& message : messages_)
            events.bytes(message, piece);
        return events;
    }

private:
    // The C++ standard fixes the numbers of this generator, but not those of the library's
    // distributions, so a plain remainder keeps a seed's session the same everywhere. The limit
    // mustn't be 0.
    std::uint32_t below(std::uint32_t limit) { return static_cast<std::uint32_t>(random_() % limit); }

    template <class Set>
    void add(ProviderRecordKind kind, Set set)
    {
        // Turn and time are filled in first, so `set` could still replace them.
        const std::string line = recordLine(kind, [&](ProviderRecord& record) {
            record.turnId = turn_;
            record.at = ++time_;
            set(record);
        });
        // A new message begins by chance, one time in three, and at the latest once the last one
        // has 30 lines.
        if (messages_.empty() || below(3) == 0 || std::ranges::count(messages_.back(), '\n') == 30)
            messages_.emplace_back();
        messages_.back() += line + "\n";
    }

    void addTurn(const std::string& name)
    {
        using enum ProviderRecordKind;
        turn_ = name;
        add(Turn, [](ProviderRecord& r) { r.phase = TurnPhase::Working, r.name = "korvo-turn-state"; });
        add(Message,
            [&](ProviderRecord& r) { r.role = MessageRole::User, r.text = turn_, r.origin = RecordOrigin::Human; });
        // 3 to 7 steps, with ids made from turn and step, such as "turn-0-2".
        for (std::uint32_t step = 0, steps = 3 + below(5); step < steps; ++step) {
            const std::string id = fmt::format("{}-{}", name, step);
            switch (below(4)) {
            case 0: addAnswer(id); break;
            case 1: addTool(id); break;
            case 2: addRequest(id); break;
            default: add(Status, [&](ProviderRecord& r) { r.name = "notify", r.text = id; }); break;
            }
        }
        add(Turn, [&](ProviderRecord& r) { r.phase = TurnPhase::Finished, r.name = "end_turn"; });
    }

    void addAnswer(const std::string& id)
    {
        for (std::uint32_t i = 0, pieces = 1 + below(8); i < pieces; ++i)
            add(ProviderRecordKind::Message, [&](ProviderRecord& r) {
                r.text = "\xc3\xa9 piece ", r.mode = RecordMode::Delta, r.role = MessageRole::Assistant;
                // Decided by the length of the id: "turn-3-2" has 8 characters and isn't set,
                // "turn-10-2" has 9 and is.
                if (id.size() % 2)
                    r.messageId = id;
            });
        if (below(3) == 0)
            add(ProviderRecordKind::Message, [&](ProviderRecord& r) { r.text = "all of it", r.eventId = id; });
    }

    void addTool(const std::string& id)
    {
        using enum ProviderRecordKind;
        const ProviderRecordKind kind = below(2) ? Command : FileEdit;
        add(kind, [&](ProviderRecord& r) {
            r.toolId = id, r.toolStatus = ToolStatus::Running, r.name = "tool";
            r.data.text =
                kind == Command ? R"({"command":["git","status"]})" : R"({"old_string":"a\nb","new_string":"a\nc"})";
        });
        // About half of the results have neither text nor data, just a status.
        const bool told = below(2) == 0;
        add(ToolResult, [&](ProviderRecord& r) {
            r.toolId = id, r.toolStatus = below(2) ? ToolStatus::Completed : ToolStatus::Failed;
            if (told)
                r.text = "result", r.data.text = R"({"exitCode":1,"stdout":"said","durationMs":5})";
        });
    }

    void addRequest(const std::string& id)
    {
        using enum ProviderRecordKind;
        const auto control = [&](ControlStatus status, std::optional<ToolStatus> tool,
                                 std::optional<RequestOutcome> outcome) {
            add(Control, [&](ProviderRecord& r) {
                r.requestId = id, r.controlStatus = status, r.toolStatus = tool, r.outcome = outcome,
                r.decidedBy = "me", r.data.text = R"({"about":"the answer"})";
            });
        };
        // What follows is drawn step by step, each on its own. So a request may get several
        // answers, even contrary ones, such as approved and then denied, or nothing at all, which
        // happens in about 2 of 27 cases: 1/2 × 2/3 × 2/3 × 1/2 × 2/3.
        add(below(2) ? Approval : Question, [&](ProviderRecord& r) {
            r.requestId = id, r.phase = TurnPhase::Waiting, r.toolStatus = ToolStatus::Pending;
        });
        if (below(2))
            control(ControlStatus::Request, ToolStatus::Running, {});
        if (below(3) == 0)
            control(ControlStatus::Failed, ToolStatus::Failed, {});
        if (below(3) == 0)
            add(ApprovalCancelled, [&](ProviderRecord& r) { r.requestId = id; });
        if (below(2))
            control(ControlStatus::Success, {}, below(2) ? std::optional(RequestOutcome::Approved) : std::nullopt);
        if (below(3) == 0)
            control(ControlStatus::Success, {}, RequestOutcome::Denied);
    }

    std::mt19937 random_;
    std::int64_t time_ = 1000;
    std::string turn_;
    std::vector<std::string> messages_;
};

} // namespace korvo::core
