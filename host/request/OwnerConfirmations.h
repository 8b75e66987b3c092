#pragma once

#include "core/protocol/OwnerConfirmation.h"
#include "host/platform/Processes.h"
#include "host/request/Command.h"

#include <functional>
#include <vector>

// Requests that only the owner can let through wait here for the owner's word. Whoever asked sends the same request
// again under the same confirmation id; once it is confirmed, it passes once.
namespace korvo::protocol {
struct ErrorDetail;
}

namespace korvo::host {

struct Requester;

// Whom a confirmation belongs to: a local process and those that it stands below, or a device.
struct ConfirmationRequester {
    ProcessIdentity process;      // an id of 0 for a device
    std::string name;             // of the program, as a person can read it
    pid_t session = 0;            // its login session
    ProcessIdentity topAncestor;  // an id of 0 when it has none
    std::string device;           // its principal; empty for a process

    bool isDevice() const { return !device.empty(); }
};

// Nothing when the process that opened the connection is gone or can't be told.
std::optional<ConfirmationRequester> findConfirmationRequester(const Requester& requester);

struct OwnerConfirmation {
    using State = ConfirmationState;

    std::string id; // 32 hexadecimal digits, which the requester has chosen
    CommandDigest request{};
    Method operation = Method::Hello;
    std::string phrase; // what the owner reads, and repeats to confirm it
    ConfirmationRequester requester;
    std::optional<core::SessionTarget> target;
    std::string namedDevice; // the key of the device that the request is about
    std::optional<SessionPermission> permission;
    std::int64_t deadline = 0; // monotonic nanoseconds, as everywhere here
    State state = State::Pending;

    bool isOpen(std::int64_t now) const { return state <= State::Confirmed && now < deadline; }
    bool isUndecided(std::int64_t now) const { return state == State::Pending && now < deadline; }
};

bool isConfirmationId(std::string_view text);

class OwnerConfirmations {
public:
    static constexpr std::size_t most = 16;
    static constexpr std::int64_t lifetime = 600'000'000'000;
    static constexpr std::size_t longestPhrase = 1'024;

    // Called after each decision, and when a requester is found gone.
    std::function<void()> changed;

    const OwnerConfirmation* find(std::string_view id) const;
    std::vector<const OwnerConfirmation*> undecided(std::int64_t now) const;

    // How far the request under this id is: not known yet, passed just now (`use` makes it used), or passed before.
    // `OwnerConfirmationMismatch` for another request, `OwnerConfirmationRequired` while the owner hasn't decided,
    // `OwnerConfirmationDeclined`, `OwnerConfirmationExpired`.
    enum class Standing : std::uint8_t { unknown, confirmed, used };
    Result<Standing> check(std::string_view id, const CommandDigest& request, std::int64_t now) const;
    void use(std::string_view id);

    // Asks the owner. `OwnerConfirmationBusy`, with the seconds to wait in `detail`, when the requester has too many
    // open or was declined too often, or when there's no room.
    Outcome ask(OwnerConfirmation confirmation, std::int64_t now, ErrorDetail& detail);

    // The owner's word. `OwnerConfirmationExpired` when there's none of this id, `OwnerConfirmationMismatch` for
    // another phrase, `OwnerConfirmationDecided` when it was decided the other way. Declining one declines all that its
    // requester has open, and the requester can't ask again for ten minutes.
    Outcome confirm(std::string_view id, std::string_view phrase, std::int64_t now);
    Outcome decline(std::string_view id, std::int64_t now);

    // The requester itself gives up. From the fourth time on it has to wait before it can ask again.
    Outcome withdraw(std::string_view id, std::int64_t now);

    // Withdraws what processes asked for that are gone: nobody is asked for them.
    void sweep(std::int64_t now);

private:
    // How often a requester has left the owner's question behind.
    struct Patience {
        ProcessIdentity requester;
        std::uint8_t declines = 0;
        std::int64_t last = 0;
        std::int64_t blockedUntil = 0;
    };

    OwnerConfirmation* locate(std::string_view id);
    Result<OwnerConfirmation*> decidable(std::string_view id, std::int64_t now);
    std::vector<const OwnerConfirmation*> inTheWayOf(const ConfirmationRequester& requester, std::int64_t now) const;
    OwnerConfirmation& makeRoom(std::int64_t now);
    Patience* patienceWith(const ConfirmationRequester& requester, std::int64_t now);
    Patience& losePatienceWith(const ConfirmationRequester& requester, std::int64_t now);
    void withdraw(OwnerConfirmation& confirmation, std::int64_t now);
    void tellOfChange();

    std::vector<OwnerConfirmation> confirmations_; // at most `most`
    std::vector<Patience> patience_;               // as many
};

} // namespace korvo::host
