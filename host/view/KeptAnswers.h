#pragma once

#include "host/process/Workers.h"
#include "host/request/Call.h"

#include <algorithm>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

namespace korvo::host {

// Until when one reply waits for answers that are under way. Whoever looks for one in vain extends it, within bounds.
class AnswerWait {
public:
    static constexpr std::int64_t longest = 250'000'000; // nanoseconds

    explicit AnswerWait(const Call& call)
        : now_(call.now.monotonic), latest_(call.waitingSince.value_or(now_) + longest)
    {
    }

    std::int64_t now() const { return now_; }
    std::int64_t until() const { return until_; }
    bool isWorthwhile() const { return until_ > now_; }
    void extend(std::int64_t until) { until_ = std::max(until_, std::min(until, latest_)); }

private:
    std::int64_t now_;
    std::int64_t latest_;
    std::int64_t until_ = 0;
};

// Answers that take slow files to find. They are looked for by a worker and kept, and one that has grown old still
// serves while it is looked for again. So at worst something is missing for a moment, and the event loop never waits.
//
//     AnswerWait wait(call);
//     const Place* place = places.find(project, wait);
//     if (wait.isWorthwhile())
//         return Answer::wait(wait.until());
template <class Found>
class KeptAnswers {
public:
    static constexpr std::size_t most = 16'384;

    using Find = std::function<Found(const std::string& question)>; // runs on the worker's thread

    // `arrived` is called when there is something new and nothing more under way. The workers go before this does.
    KeptAnswers(Workers& workers, Find find, std::int64_t freshFor, std::function<void()> arrived)
        : workers_(workers), find_(std::move(find)), freshFor_(freshFor), arrived_(std::move(arrived))
    {
    }

    // The latest answer, or nullptr. Nobody waits for a question that has been waited for in vain.
    const Found* find(const std::string& question, AnswerWait& wait)
    {
        if (entries_.size() >= most && !entries_.contains(question))
            std::erase_if(entries_, [](const auto& entry) { return !entry.second.isWanted; });
        Entry& entry = entries_[question];
        if (!entry.isWanted && wait.now() >= entry.askAgain) {
            entry.isWanted = true;
            entry.askAgain = wait.now() + freshFor_;
            entry.waitUntil = wait.now() + AnswerWait::longest;
            wanted_.push_back(question);
            lookForWanted();
        }
        if (!entry.answer && entry.isWanted)
            wait.extend(entry.waitUntil);
        return entry.answer ? &*entry.answer : nullptr;
    }

private:
    struct Entry {
        std::optional<Found> answer;
        bool isWanted = false; // waits for the worker or is with it
        std::int64_t askAgain = 0;
        std::int64_t waitUntil = 0;
    };
    using AllFound = std::vector<std::pair<std::string, Found>>;

    // All that has come together since the last time, at once.
    void lookForWanted()
    {
        if (isLooking_ || wanted_.empty())
            return;
        const std::vector<std::string> questions = std::exchange(wanted_, {});
        const auto look = [find = find_, questions] {
            AllFound found;
            for (const std::string& question : questions)
                found.emplace_back(question, find(question));
            return found;
        };
        isLooking_ = workers_.submit(WorkerLane::Projects, look, [this](AllFound found) { take(std::move(found)); })
                         .has_value();
        if (!isLooking_) // the workers have too much to do: whoever asks next tries again
            for (const std::string& question : questions)
                entries_[question] = {.answer = std::move(entries_[question].answer)};
    }

    void take(AllFound found)
    {
        isLooking_ = false;
        for (auto& [question, answer] : found) {
            Entry& entry = entries_[question];
            entry.answer = std::move(answer);
            entry.isWanted = false;
        }
        lookForWanted();
        if (!isLooking_)
            arrived_();
    }

    Workers& workers_;
    const Find find_;
    const std::int64_t freshFor_;
    const std::function<void()> arrived_;
    std::unordered_map<std::string, Entry> entries_;
    std::vector<std::string> wanted_;
    bool isLooking_ = false;
};

} // namespace korvo::host
