#pragma once

#include "core/protocol/OwnerConfirmation.h"
#include "host/request/Call.h"

#include <vector>

namespace korvo::host {

class Access;
class OwnerConfirmations;

// The owner reads what waits for their word, and gives it: by the confirmation's id, and to confirm with the very
// sentence that they read. `PermissionDenied`, `OwnerProofRequired` for those who aren't the owner.
Result<Answer> listOwnerConfirmations(const Call& call, OwnerConfirmations& confirmations, const Access& access);
Result<Answer> confirmForOwner(const Call& call, OwnerConfirmations& confirmations, const Access& access);

// Declines for the owner, by `confirmation_id`; or the requester gives up, by `owner_confirmation`.
Result<Answer> declineOwnerConfirmation(const Call& call, OwnerConfirmations& confirmations, const Access& access);

// What waits for the owner's word, for replies that tell of it beside other things. Only the owner may see it. The
// texts lie in the confirmations.
std::vector<ConfirmationView> viewsOf(const OwnerConfirmations& confirmations, std::int64_t now);

// The requester learns what the owner said, as soon as they say it, at the latest after `wait_ms` or three seconds.
Result<Answer> awaitOwnerConfirmation(const Call& call, OwnerConfirmations& confirmations);

} // namespace korvo::host
