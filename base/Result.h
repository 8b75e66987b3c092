#pragma once

#include "base/Error.h"

#include <expected>
#include <utility>

namespace korvo {

// A value or the named error that kept it from being made. `return Error::Expired;` and `return value;` both work.
template <class T>
class [[nodiscard]] Result : public std::expected<T, Error> {
public:
    using std::expected<T, Error>::expected;
    constexpr Result(Error error) : std::expected<T, Error>(std::unexpect, error) {}
};

// An operation that yields nothing but can fail: `Outcome close();`, `return {};`
using Outcome = Result<void>;

namespace detail {

// std::expected asks that its value be looked at. Who tries an operation for its effect alone needn't.
template <class T>
constexpr decltype(auto) valueOf(T&& result)
{
    return *std::forward<T>(result);
}

} // namespace detail

} // namespace korvo

// The value of a Result; an error leaves the calling function at once.
#define TRY(expression)                                                                                                \
    __extension__({                                                                                                    \
        auto&& korvoTried = (expression);                                                                              \
        if (!korvoTried.has_value()) [[unlikely]]                                                                      \
            return korvoTried.error();                                                                                 \
        ::korvo::detail::valueOf(std::move(korvoTried));                                                               \
    })
