#include "core/testing/TestHost.h"

#include <cstdlib>

// The first byte tells who reads the rest: 0 the host a client's first record, 1 the client a host's answer. Neither
// may believe what comes from nowhere.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    using namespace korvo;
    using namespace korvo::core;
    if (size == 0)
        return 0;
    const Bytes record(data + 1, size - 1);
    TestHost host;
    if (data[0] == 0)
        return host.answer(record) ? std::abort(), 1 : 0;

    static ByteVector assembly(maximumEnvelope);
    const Secret<32> secret{std::span<const Byte, 32>(std::array<Byte, 32>{9})};
    RemoteClient client(clientConfig(host, secret, assembly));
    std::array<Byte, 256> first;
    if (!client.first(first) || client.accept(record))
        std::abort();
    return 0;
}
