#include "host/serve/Listening.h"

#include "host/platform/Signals.h"
#include "host/platform/StateEntries.h"

namespace korvo::host {

Result<ListeningSocket> ListeningSocket::open(const StateFolder& folder, std::string name)
{
    TRY(korvo_host_state_remove_socket(folder.folder(), name));
    FileDescriptor socket = TRY(korvo_host_listen(folder.path() + "/" + name));
    return ListeningSocket(folder, std::move(name), std::move(socket));
}

ListeningSocket::~ListeningSocket()
{
    if (folder_)
        (void)korvo_host_state_remove_socket(folder_->folder(), name_); // the next start would remove it as well
}

Result<std::unique_ptr<StopWatch>> StopWatch::begin(EventLoop& loop, std::int64_t grace)
{
    TRY(korvo_host_signals());
    auto stop = std::make_unique<StopWatch>();
    StopWatch* self = stop.get();
    stop->timer_ = loop.timer([&loop] { loop.stop(); });
    stop->watch_ = TRY(loop.watch(korvo_host_stop_descriptor(), Readiness::readable, [self, &loop, grace](Readiness) {
        self->watch_.end();
        self->timer_.at(loop.now() + grace);
    }));
    return stop;
}

} // namespace korvo::host
