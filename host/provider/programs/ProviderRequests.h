#pragma once

#include "host/provider/programs/ProgramSearch.h"
#include "host/request/Call.h"

namespace korvo {
class RandomSource;
}

namespace korvo::host {

class Answers;
class Store;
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
    // The reply's text, or why there is none.
    using Work = std::function<Result<std::string>()>;
    Result<Answer> answerLater(Call& call, bool runsPrograms, Work work);

    Services services_;
};

} // namespace korvo::host
