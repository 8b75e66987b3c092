#include "core/relay/RelayBatch.h"
#include "core/testing/TestHost.h"
#include "tests/channel/Wire.h"

#include <cstdlib>
#include <thread>

// The relay: batches on the client's side, single records on the host's, whose port is its argument. It keeps
// everything that passes, and tells in the end how much that was and whether it could read any of it.

using namespace korvo;
using namespace korvo::core;

namespace {

void carryToHost(wire::Connection& client, wire::Connection& host, ByteVector& seen)
{
    ByteVector batch;
    for (bool isFirst = true; client.readMessage(batch);) {
        append(seen, batch);
        for (std::uint32_t index = 0;; ++index) {
            const auto record = relayBatchFrame(batch, index);
            wire::require(record.has_value(), "a sound batch");
            if (!*record)
                break;
            host.writeMessage(isFirst ? asDirectRecord(**record).value()
                                      : ByteVector((*record)->begin(), (*record)->end()));
            isFirst = false;
        }
    }
    host.finishWriting();
}

void carryToClient(wire::Connection& host, wire::Connection& client, ByteVector& seen)
{
    ByteVector record;
    while (host.readMessage(record)) {
        append(seen, record);
        ByteVector batch(record.size() + lengthPrefix);
        wire::require(encodeRelayBatch(record, batch).has_value(), "a sound record");
        client.writeMessage(batch);
    }
    client.finishWriting();
}

} // namespace

int main(int, char** arguments)
{
    wire::Connection host(wire::connectTo(std::atoi(arguments[1])));
    wire::Connection client(wire::acceptOne());
    ByteVector fromClient;
    ByteVector fromHost;
    std::jthread back([&] { carryToClient(host, client, fromHost); });
    carryToHost(client, host, fromClient);
    back.join();

    const auto reads = [](Bytes bytes) { return asText(bytes).find(wire::confidential) != std::string_view::npos; };
    std::printf("%s %zu bytes\n", reads(fromClient) || reads(fromHost) ? "read" : "could not read",
                fromClient.size() + fromHost.size());
}
