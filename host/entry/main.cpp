#include <cstdio>

int main()
{
    std::puts("usage: korvo-host COMMAND [ARGUMENTS]");
    return 0;
}
