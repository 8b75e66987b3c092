#include "host/store/StoreKeyHelper.h"

#include <cstdio>
#include <vector>

int main(int count, char** values)
{
    const std::vector<std::string_view> arguments(values + 1, values + count);
    if (!arguments.empty() && arguments[0] == "store-key-helper")
        return korvo::host::runStoreKeyHelper(std::span(arguments).subspan(1));
    std::puts("usage: korvo-host COMMAND [ARGUMENTS]");
    return 0;
}
