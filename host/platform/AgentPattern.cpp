#include "host/platform/AgentPattern.h"

#include <regex.h>

namespace korvo::host {

Result<AgentPattern> AgentPattern::compile(const std::string& expression)
{
    regex_t compiled{};
    if (const int failure = ::regcomp(&compiled, expression.c_str(), REG_EXTENDED))
        return failure == REG_ESPACE ? Error::OutOfMemory : Error::InvalidArgument;
    return AgentPattern(std::shared_ptr<regex_t>(new regex_t(compiled), [](regex_t* owned) {
        ::regfree(owned);
        delete owned;
    }));
}

bool AgentPattern::matches(std::string_view text) const
{
    regmatch_t range{.rm_so = 0, .rm_eo = static_cast<regoff_t>(text.size())};
    return ::regexec(static_cast<const regex_t*>(compiled_.get()), text.data(), 1, &range, REG_STARTEND) == 0;
}

} // namespace korvo::host
