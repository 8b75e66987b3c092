#include "client/store/SavedConversations.h"
#include "client/store/history/HistoryBuild.h"
#include "client/store/testing/AppStore.h"
#include "tests/records/client/HostSocket.h"

#include <fmt/format.h>

// Saves a session as the app does, in its own database, and builds its history:
//
//     saving-client SOCKET SESSION DATABASE
//
// SESSION is the 96 digits of its target. It says "step" wherever it might be killed, and ends when it has everything.

using namespace korvo;

namespace {

void step()
{
    std::puts("step");
    std::fflush(stdout);
}

// What comes after this event, as one batch; nothing when there is nothing new.
ByteVector askFor(HostSocket& host, const core::SessionTarget& target, std::uint64_t after)
{
    const std::string session = fmt::format(R"({{"host":"{}","session":"{}","incarnation":"{}"}})", target.host.text(),
                                            target.session.text(), target.incarnation.text());
    const HostSocket::Bytes answer = host.ask(fmt::format(
        R"({{"id":"sync","op":"session.sync","after":{},"binary_sync":true,"target":{}}})", after, session));
    ByteVector scratch(131'072), batch(core::maximumBatchSize);
    korvo_target exported;
    std::memcpy(&exported, &target, sizeof exported);
    korvo_fleet_page_result page;
    const korvo_status status =
        korvo_fleet_page(answer.data(), answer.size(), reinterpret_cast<const std::uint8_t*>("sync"), 4, &exported,
                         after, scratch.data(), scratch.size(), batch.data(), batch.size(), &page);
    if (status != KORVO_SUCCESS)
        std::exit(1);
    batch.resize(page.length);
    return batch;
}

} // namespace

int main(int, char** arguments)
{
    core::SessionTarget target;
    readHex(arguments[2], {reinterpret_cast<Byte*>(&target), sizeof target}).value();
    HostSocket host(arguments[1]);
    testing::AppStore store(arguments[3]);
    SavedConversations conversations(*store);
    HistoryBuild build(*store);

    std::uint64_t cursor = store.wait(conversations.cursor(target)).value();
    for (ByteVector page; !(page = askFor(host, target, cursor)).empty();) {
        auto saving = store.ask(conversations.save(target, {std::move(page)}));
        step();
        cursor = saving.get().value();
        step();
        auto building = store.ask(build.run(target));
        step();
        building.get().value();
    }
    store.wait(build.run(target)).value(); // the one before may have been killed over it
}
