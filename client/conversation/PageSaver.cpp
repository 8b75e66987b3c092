/*
 * Collects pages in memory and writes them in batches through one saving task. `add` starts that
 * task when none runs; the task takes the whole list, saves it, rests, and goes on until nothing
 * waits. Three slots hold whoever waits for a rest to end, for room or for the finish. The first
 * failed save is kept in `state_`, and later calls of `add` and `finish` end with it.
 */
#include "client/conversation/PageSaver.h"

#include "client/log/Log.h"
#include "client/log/timing/Timing.h"
#include "client/store/SavedConversations.h"

namespace korvo {
namespace {

using namespace std::chrono_literals;

constexpr auto restBetweenSaves = 1s;
constexpr std::size_t mostWaiting = 64;

Task<> untilEnded(std::optional<Answer<void>>& waiting)
{
    return answered<void>([&](Answer<void> answer) { waiting.emplace(std::move(answer)); });
}

void end(std::optional<Answer<void>>& waiting)
{
    // Emptied before the answer, so whoever wakes can wait in the same slot again. It holds one
    // answer, so one task at a time may wait there.
    if (std::optional<Answer<void>> answer = std::exchange(waiting, std::nullopt))
        (*answer)({});
}

} // namespace

PageSaver::PageSaver(const core::SessionTarget& target, SavedConversations& saved,
                     std::function<void(Result<std::uint64_t>)> wasSaved)
    : target_(target), saved_(saved), wasSaved_(std::move(wasSaved))
{
}

bool PageSaver::isFull() const
{
    return waiting_.size() >= mostWaiting;
}

Task<> PageSaver::add(ByteVector page)
{
    if (isFull())
        co_await untilEnded(adding_);
    // Looked at after the wait, since a failed save also wakes whoever waits for room.
    co_await Outcome(state_);
    waiting_.push_back(std::move(page));
    if (!isSaving_)
        tasks_.start(saveAll());
    else if (isFull())
        end(resting_);
}

Task<> PageSaver::saveAll()
{
    isSaving_ = true;
    while (!waiting_.empty()) {
        std::vector<ByteVector> pages = std::exchange(waiting_, {});
        end(adding_);
        const Result<std::uint64_t> through =
            co_await outcome(timing::timed(timing::Stage::receiveSave, saved_.save(target_, std::move(pages))));
        if (!through) {
            logs::storage.failure("Save conversation", through.error());
            state_ = through.error();
            waiting_.clear();
            end(adding_);
        }
        wasSaved_(through);
        if (through && !isFinishing_ && !isFull())
            co_await rest();
    }
    isSaving_ = isFinishing_ = false;
    end(finishing_);
}

Task<> PageSaver::rest()
{
    timer_.start(endRest());
    co_await untilEnded(resting_);
    timer_.stop();
}

Task<> PageSaver::endRest()
{
    co_await pause(restBetweenSaves);
    end(resting_);
}

Task<> PageSaver::finish()
{
    // Stays false when nothing is being saved, or the next run of saveAll would skip its rests.
    isFinishing_ = isSaving_;
    end(resting_);
    if (isSaving_)
        co_await untilEnded(finishing_);
    co_await Outcome(state_);
}

} // namespace korvo
