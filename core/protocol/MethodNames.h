/*
 * Ties the enumerators of Method and MethodClass to their texts, for lookups such as methodNamed.
 * The methods come from the same Methods.inc as the enumeration, so a method added there is named
 * here too. The classes are listed by hand, so a new class needs its own pair.
 */
#pragma once

#include "base/RecordNames.h"
#include "core/protocol/Method.h"

namespace korvo::protocol {

constexpr auto names(Enumeration<Method>)
{
    return enumeration<Method>({
#define KORVO_METHOD(method, name, access, marks) {name, Method::method},
#include "core/protocol/Methods.inc"
#undef KORVO_METHOD
    });
}

constexpr auto names(Enumeration<MethodClass>)
{
    return enumeration<MethodClass>({{"view", MethodClass::View},
                                     {"control", MethodClass::Control},
                                     {"admin", MethodClass::Admin},
                                     {"status", MethodClass::Status},
                                     {"enroll", MethodClass::Enroll},
                                     {"receipt", MethodClass::Receipt},
                                     {"preview", MethodClass::Preview},
                                     {"agent", MethodClass::Agent}});
}

} // namespace korvo::protocol
