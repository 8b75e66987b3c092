#pragma once

#include "core/SessionTarget.h"
#include "host/request/ErrorDetail.h"

namespace korvo::host {

// A session as replies name it.
inline CurrentSession textsOf(const core::SessionTarget& session)
{
    return {session.host.text(), session.session.text(), session.incarnation.text()};
}

} // namespace korvo::host
