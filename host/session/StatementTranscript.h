#pragma once

#include "core/SessionTarget.h"
#include "host/session/StoredDigest.h"

#include <array>
#include <string>
#include <variant>
#include <vector>

namespace korvo {
class Sha256;
class Store;
}

namespace korvo::host {

// Rows that a witness vouches for, as their statement reads them. The table with names and texts is in
// StatementTranscript.cpp.
enum class ReservationStatement : std::uint8_t { CommandReceipt, Session, ProviderRecord };

using ReservationArgument = std::variant<std::string, ByteVector, std::int64_t>;

// What a command has written, told by reading it back within the same transaction: a digest over it changes with every
// row that isn't as it was.
class StatementTranscript {
public:
    // At most 16 statements, of three arguments each, of 256 bytes each: `InputLimit`. `reference` is a digest that the
    // caller vouches for besides.
    Outcome add(ReservationStatement statement, std::vector<ReservationArgument> arguments,
                const std::array<Byte, 32>& reference = {});

    Outcome addTo(Sha256& hash, Store& store) const;

private:
    struct Entry {
        ReservationStatement statement;
        std::vector<ReservationArgument> arguments;
        std::array<Byte, 32> reference;
    };
    std::vector<Entry> entries_;
};

// The arguments of `ProviderRecord`.
std::vector<ReservationArgument> ledgerRow(const core::SessionTarget& session, const StoredDigest& key);

// Everything that witnesses hash has its numbers in 8 bytes, the highest first.
void addNumber(Sha256& hash, std::uint64_t number);
void addSized(Sha256& hash, Bytes bytes);

} // namespace korvo::host
