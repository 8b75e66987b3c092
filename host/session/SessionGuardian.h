#pragma once

#include "core/SessionTarget.h"

#include <string>

namespace korvo::host {

// The guardians of agents, as far as the end of a session has to do with them. Each watches one run.
class Guardians {
public:
    virtual ~Guardians() = default;
    virtual bool hasLetGo(const core::IncarnationId& incarnation) = 0;
    virtual Outcome forget(const core::IncarnationId& incarnation) = 0; // `GuardianRegistryFailed`
};

// Once a run has ended in the store: removes the credentials that its agent was given, unless its guardian still holds
// on to them, and forgets the guardian. `credentials` is the folder that has one of its own for each run. Whatever lies
// there in the place of such a folder but isn't this user's is `UnsafeAccountProfile` and stays.
Outcome releaseSessionGuardian(Guardians& guardians, const std::string& credentials,
                               const core::IncarnationId& incarnation);

} // namespace korvo::host
