#pragma once

#include "client/log/timing/Names.h"

#include <mutex>
#include <vector>

namespace korvo::timing {

enum class Layer : std::uint8_t {
    envelope,
    encryptedRecord,
    directFraming,
    socketAccepted,
    handshakeRecord,
    relayBatchFraming,
};
enum class Direction : std::uint8_t { sent, received };
inline constexpr std::size_t layerCount = 6;

// The last intervals one by one, for a timeline, and the bytes that each layer has carried. For all threads.
class Trace {
public:
    static constexpr std::size_t maximumCapacity = 4096;

    struct Record {
        std::uint64_t sequence = 0;
        Interval interval;
    };
    struct Bytes {
        Layer layer = Layer::envelope;
        Direction direction = Direction::sent;
        std::uint64_t count = 0, observations = 0;
    };
    struct Snapshot {
        std::vector<Record> records; // the oldest first
        std::vector<Bytes> bytes;    // of each layer, first what was sent
        std::uint64_t overwritten = 0, unavailable = 0;
        bool saturated = false;
        std::size_t capacity = 0;
        std::vector<int> sqliteVersions;
    };

    explicit Trace(std::size_t capacity = maximumCapacity);

    void add(const Interval& interval); // one without a start or an end is only counted
    void count(Layer layer, Direction direction, std::int64_t bytes);
    void observeSqlite(int version);
    Snapshot snapshot() const;

private:
    mutable std::mutex mutex_;
    const std::size_t capacity_;
    std::vector<Record> records_; // a ring once it is full
    std::array<Bytes, layerCount * 2> bytes_;
    std::uint64_t sequence_ = 0, overwritten_ = 0, unavailable_ = 0;
    bool saturated_ = false;
    std::vector<int> sqliteVersions_;
};

} // namespace korvo::timing
