#pragma once

#include "host/serve/Client.h"

#include <unordered_map>
#include <vector>

namespace korvo::host {

// Everyone who is connected. Accepts from the host's listeners, one client a pass each, and turns away whom there's no
// room for: with a reason, as long as someone is left to give it.
class Clients final : public Answers {
public:
    static constexpr std::size_t most = 128;
    static constexpr std::size_t mostRemote = 28;
    static constexpr std::size_t mostLimited = 120; // agents, and what may come from them: the owner still gets in
    static constexpr std::size_t mostBeyondCapacity = 2; // of each kind

    // Fills in who is at the other end of a local socket.
    using Identify = std::function<void(int socket, Requester& requester)>;

    Clients(const ClientServices& services, Identify identify);
    ~Clients() override;

    // Takes clients from a Unix listener, which must outlive this.
    Outcome acceptFrom(int listener, Requester::Road road);

    void answer(const ReplyAddress& address, std::string_view reply) override;
    void refuse(const ReplyAddress& address, Error error, bool notDispatched, const ErrorDetail& detail = {}) override;

    // Nobody is served any more. What others still answer is dropped.
    void dismissAll();

    // See Client::storeMoved and Client::lookAgain.
    void storeMoved();
    void lookAgain();

    // See Client::newsCame.
    void newsCame(std::uint64_t connection);

    // Whether an answer to this command was promised and isn't there yet.
    bool isInFlight(std::string_view command) const;

    // Whether someone has sent a request that is yet to be served.
    bool haveUnserved() const;

    ConnectionFigures figures() const;

    std::size_t count() const { return clients_.size() - beyondCapacity_; }

private:
    void accept(int listener, Requester::Road road);
    void answer(const ReplyAddress& address, std::string_view reply, std::optional<Error> error);
    void admit(FileDescriptor socket, Requester requester);
    void forget(std::uint64_t connection);
    void listen(Readiness wanted);
    bool hasRoomFor(const Requester& requester) const;

    const ClientServices& services_;
    Identify identify_;
    std::vector<EventLoop::Watch> listeners_;
    EventLoop::Timer listenAgain_;
    std::unordered_map<std::uint64_t, std::unique_ptr<Client>> clients_;
    std::vector<std::unique_ptr<Client>> ended_; // until nothing of theirs is on the stack any more
    EventLoop::Timer bury_;
    std::uint64_t lastConnection_ = 0;
    std::size_t beyondCapacity_ = 0;
};

} // namespace korvo::host
