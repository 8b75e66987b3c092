#pragma once

#include "core/SessionTarget.h"
#include "core/protocol/ErrorDetail.h"

namespace korvo::host {

using namespace protocol;

// A session as replies name it.
inline CurrentSession textsOf(const core::SessionTarget& session)
{
    return {session.host.text(), session.session.text(), session.incarnation.text()};
}

} // namespace korvo::host
