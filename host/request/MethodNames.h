/*
 * Pairs each name in Methods.inc with its `Method` enumerator, so a method added to that list is
 * named here too.
 */
#pragma once

#include "base/RecordNames.h"
#include "host/request/Method.h"

namespace korvo::host {

constexpr auto names(Enumeration<Method>)
{
    return enumeration<Method>({
#define KORVO_METHOD(method, name, access, marks) {name, Method::method},
#include "host/request/Methods.inc"
#undef KORVO_METHOD
    });
}

} // namespace korvo::host
