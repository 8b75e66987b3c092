/*
 * Takes in whoever connects to the watched listeners, gives each a number of its own and decides
 * whether there is a full place for it, a short stay in which one request is refused, or nothing
 * at all. Answers that come late and news find their client by that number, while changes of the
 * store go to everyone in the table. A client that ends calls back, leaves the table at once and
 * is destroyed later from a timer. The number of those beyond capacity is kept beside the table
 * and has to change together with it.
 */
#include "host/serve/Clients.h"

#include "host/platform/Sockets.h"
#include "host/request/HostEvent.h"
#include "host/request/Reply.h"
#include "host/request/RequestReader.h"
#include "host/request/figures/ServiceFigures.h"
#include "host/serve/Dispatcher.h"
#include "host/view/follow/Followers.h"

#include <cerrno>

namespace korvo::host {
namespace {

// In bytes. A client that will only be refused gets a wire with this limit in place of
// largestRequest, so that a full host spends little on it.
constexpr std::size_t largestBeyondCapacity = 1'024;

} // namespace

Clients::Clients(const ClientServices& services, Identify identify) : services_(services), identify_(std::move(identify))
{
    bury_ = services_.loop.timer([this] { ended_.clear(); });
    listenAgain_ = services_.loop.timer([this] { listen(Readiness::readable); });
}

Clients::~Clients() = default;

Outcome Clients::acceptFrom(int listener, Requester::Road road)
{
    listeners_.push_back(
        TRY(services_.loop.watch(listener, Readiness::readable, [=, this](Readiness) { accept(listener, road); })));
    return {};
}

// The counter is reset along with the table because count() subtracts it from the table's size:
// with 2 left over and no clients, the unsigned result would wrap to a huge number.
void Clients::dismissAll()
{
    listeners_.clear();
    clients_.clear();
    beyondCapacity_ = 0;
}

void Clients::accept(int listener, Requester::Road road)
{
    FileDescriptor socket = korvo_host_accept(listener);
    if (!socket) {
        // The client stays in the listener's queue, which would wake the loop again and again.
        if (errno == EMFILE || errno == ENFILE || errno == ENOBUFS || errno == ENOMEM) {
            // All listeners rest for a second, not just this one, since descriptors and memory are
            // short for every one of them.
            listen(Readiness::none);
            listenAgain_.at(services_.loop.now() + seconds(1));
        }
        return;
    }
    Requester requester{.road = road, .connection = ++lastConnection_};
    if (identify_)
        identify_(socket.get(), requester);
    admit(std::move(socket), requester);
}

void Clients::listen(Readiness wanted)
{
    for (EventLoop::Watch& listener : listeners_)
        listener.want(wanted);
}

// With 120 limited clients a 121st is kept out, while one that isn't limited still gets in until
// there are 128 in all. Clients beyond capacity count towards neither limit.
bool Clients::hasRoomFor(const Requester& requester) const
{
    if (count() >= most)
        return false;
    const auto isLimited = [](const auto& entry) {
        return entry.second->hasPlace() && entry.second->requester().limited;
    };
    return !requester.limited || std::ranges::count_if(clients_, isLimited) < std::ptrdiff_t{mostLimited};
}

// When both stays beyond capacity are taken too, the socket goes out of scope here and the client
// hears nothing.
void Clients::admit(FileDescriptor socket, Requester requester)
{
    const bool isFull = !hasRoomFor(requester);
    if (isFull && beyondCapacity_ >= mostBeyondCapacity)
        return;
    const std::uint64_t connection = requester.connection;
    auto client = Client::open(services_, openClearWire(std::move(socket), isFull ? largestBeyondCapacity : largestRequest),
                               requester, isFull ? Client::Admission::beyondCapacity : Client::Admission::full,
                               [this, connection, isFull] {
                                   // The flag was captured at admission and counts as 1 or 0, so
                                   // this takes back just what was added then, even if places have
                                   // become free since.
                                   beyondCapacity_ -= isFull;
                                   forget(connection);
                               });
    if (!client)
        return;
    beyondCapacity_ += isFull;
    if (isFull && requester.limited)
        logHostEvent({.kind = HostEventKind::agentCapacityFull, .failure = FailureCategory::agentLimit});
    else
        logHostEvent({.kind = HostEventKind::clientConnect});
    clients_.emplace(connection, std::move(*client));
}

// The place is free as soon as the entry is erased. Only the object lives on in ended_, because
// the call comes from the client's own code.
void Clients::forget(std::uint64_t connection)
{
    logHostEvent({.kind = HostEventKind::clientDrop});
    const auto place = clients_.find(connection);
    ended_.push_back(std::move(place->second));
    clients_.erase(place);
    bury_.soon();
}

void Clients::answer(const ReplyAddress& address, std::string_view reply)
{
    answer(address, reply, std::nullopt);
}

// A client that has left is simply not found, and as numbers only go up, its answer can't reach
// someone who came later. Every success waits for the disk, and so does an error unless
// isToldAtOnce() exempts it.
void Clients::answer(const ReplyAddress& address, std::string_view reply, std::optional<Error> error)
{
    if (const auto place = clients_.find(address.connection); place != clients_.end())
        place->second->answerLater(address.correlation, reply, !error || !isToldAtOnce(*error), error);
}

void Clients::refuse(const ReplyAddress& address, Error error, bool notDispatched, const ErrorDetail& detail)
{
    // Room on the stack for the usual short reply; a longer one takes its memory from the heap.
    std::array<Byte, 4'096> scratch;
    Arena arena(scratch, std::pmr::new_delete_resource());
    if (const auto text = writeErrorReply(arena, address.request, error, notDispatched, detail))
        answer(address, *text, error);
}

bool Clients::haveUnserved() const
{
    return std::ranges::any_of(clients_, [](const auto& entry) { return entry.second->hasUnserved(); });
}

ConnectionFigures Clients::figures() const
{
    ConnectionFigures figures{.mostClients = most,
                              .mostRemoteChannels = mostRemote,
                              .mostAgentClients = mostLimited,
                              .mostRefusals = mostBeyondCapacity};
    for (const auto& [connection, client] : clients_)
        client->addTo(figures);
    if (services_.followers)
        services_.followers->addTo(figures);
    return figures;
}

void Clients::lookAgain()
{
    for (const auto& [connection, client] : clients_)
        client->lookAgain();
}

void Clients::newsCame(std::uint64_t connection)
{
    if (const auto place = clients_.find(connection); place != clients_.end())
        place->second->newsCame();
}

bool Clients::isInFlight(std::string_view command) const
{
    return std::ranges::any_of(clients_, [=](const auto& entry) { return entry.second->isAwaiting(command); });
}

void Clients::storeMoved()
{
    for (const auto& [connection, client] : clients_)
        client->storeMoved();
}

} // namespace korvo::host
