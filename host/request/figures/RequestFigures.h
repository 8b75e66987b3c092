#pragma once

#include "host/request/ServedRequest.h"
#include "host/request/figures/ErrorTotals.h"
#include "host/request/figures/StageTimes.h"

namespace korvo::host {

// What the host's requests came to and how long they took. For the event loop's thread.
class RequestFigures {
public:
    void begin(const Call& call);
    void add(const ServedRequest& request);

    // Of the handlers alone, without what they left for later.
    const LatencyHistogram& handling(Method method) const { return handling_[static_cast<std::size_t>(method)]; }
    const LatencyHistogram& handlingOfAll() const { return handlingOfAll_; }

    // For requests that are answered later: from their arrival to the answer.
    const LatencyHistogram& answering(Method method) const { return answering_[static_cast<std::size_t>(method)]; }
    struct AnswersLater {
        std::uint64_t promised = 0;
        std::uint64_t given = 0;
        std::uint64_t abandoned = 0; // the client was gone
        TimedAttempts elapsed;
    };
    const AnswersLater& answersLater() const { return answersLater_; }

    const ErrorTotals& errors() const { return errors_; }
    const StageTimes& stages() const { return stages_; }
    StageTimes& stages() { return stages_; } // for the steps inside of handlers

private:
    std::array<LatencyHistogram, methodCount> handling_{};
    std::array<LatencyHistogram, methodCount> answering_{};
    LatencyHistogram handlingOfAll_;
    AnswersLater answersLater_;
    ErrorTotals errors_;
    StageTimes stages_;
};

} // namespace korvo::host
