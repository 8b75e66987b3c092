#pragma once

#include "host/provider/programs/ProgramSearch.h"
#include "host/request/Answers.h"

#include <unordered_map>

namespace korvo {
class RandomSource;
class Store;
}

namespace korvo::host {

class Workers;

// What clients ask about the agent programs of this computer, before they start one. The answers follow later, as files
// and programs are slow.
class ProviderRequests {
public:
    // All of it outlives this object and the work that it has given out; the pins don't change any more.
    struct Services {
        Workers& workers;
        Answers& answers;
        Store& store;
        RandomSource& random;
        const ExecutablePins& pins;
        HostId host;
        ProgramPlaces places = ProgramPlaces::ofHost();
    };
    explicit ProviderRequests(Services services) : services_(std::move(services)) {}

    Result<Answer> catalogue(Call& call);    // "host.catalog": what is installed; starts no program
    Result<Answer> installation(Call& call); // "host.provider": whether one can be used
    Result<Answer> models(Call& call);       // "host.models": what one offers in a project

private:
    // What it finds is a JSON object: the members that the reply has besides those of all replies.
    using Work = std::function<Result<std::string>()>;

    // `question` names what the work finds out. Whoever asks the same while that is under way gets the same answer: who
    // loses patience with a slow program and asks again adds no work.
    Result<Answer> answerLater(Call& call, std::string question, bool runsPrograms, Work work);
    void answerAll(const std::string& question, const Result<std::string>& found);

    Services services_;
    std::unordered_map<std::string, std::vector<ReplyAddress>> waiting_; // by question
};

} // namespace korvo::host
