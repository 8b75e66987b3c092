#pragma once

#include "host/request/Call.h"
#include "host/request/Requester.h"

#include <functional>

namespace korvo {
class Store;
}

// Who may ask the host for what. The owner's own programs may do all that their connection is good for; agents what
// concerns themselves and those that they started; other computers' devices what the owner allowed them. Whoever may
// come from an agent in disguise only watches, and asks the owner for everything else.
namespace korvo::host {

class OwnerConfirmations;
class SessionProcesses;

// When the owner's administration takes more than being the owner's program.
struct OwnerAppRule {
    bool isEnforced = false; // only the owner's app may do it, or the owner has to confirm it
    std::function<bool(const Requester&)> isOwnerApp = isSignedOwnerApp;

    // Who gets into a container from outside has no parent there, which nothing that was started inside can bring about.
    std::function<bool(const Requester&)> isFromOutside = hasNoParentHere;

    // The app's own key, once it has one: then it has to prove on each connection that it holds it. See OwnerAppProof.h.
    bool hasKey = false;
    std::uint32_t keyRevision = 0; // raised with each key

    static bool isSignedOwnerApp(const Requester& requester);
    static bool hasNoParentHere(const Requester& requester);
};

class Access {
public:
    // All of it outlives this.
    struct Services {
        Store& store;
        const HostId& host;
        const SessionProcesses& sessions;
        OwnerConfirmations& confirmations;
        const OwnerAppRule& ownerApp;
    };

    explicit Access(const Services& services) : services_(services) {}

    // Whether the call may be made. The refusal of a command tells whether an earlier try of it did something.
    Outcome check(Call& call);

    // The owner themselves may see what waits for their word. Giving it can take more.
    bool isOwner(const Requester& requester) const;
    bool mayDecide(const Requester& requester) const;

    // Lets the call pass once with the owner's word, and asks them for it if it names a new confirmation.
    Outcome askOwner(Call& call);

private:
    Outcome judge(Call& call);
    Outcome judgeLocal(Call& call);
    Outcome judgeAgent(Call& call);
    Outcome judgeDevice(Call& call);
    Outcome judgeDeviceReceipt(Call& call, const RemoteDevice& device);
    Outcome judgeOwnerApp(const Requester& requester) const;
    bool mayPairUnasked(const Call& call) const;
    Outcome askOwnerToRemoveDevice(Call& call);
    Outcome passOnce(Call& call, const std::array<Byte, 32>& digest);
    Result<bool> wasStored(const Call& call);

    const Services services_;
};

} // namespace korvo::host
