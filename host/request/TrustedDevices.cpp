/*
 * Reads what the store holds of a device and notes when it was last seen. Devices with a trust
 * generation and older ones without are in different tables, and the generation decides which
 * query runs; both give the same columns to readDevice. Facts about a device are in a third table
 * under its principal, which principalOf makes for writing and the queries make again for reading,
 * so the two forms must stay equal.
 */
#include "host/request/TrustedDevices.h"

#include "database/Store.h"

namespace korvo::host {
namespace {

// The join builds generation, slash and key just as principalOf does. It is a left join, so a
// device without facts is still found, with kind "other" and last seen 0.
constexpr Sql selectDevice =
    "SELECT d.name,d.state,d.permission,d.ceiling,d.enrollment_command,d.created_at,COALESCE(f.kind,'other'),"
    "COALESCE(f.last_seen,0) FROM trust_devices d LEFT JOIN device_facts f ON f.principal=?1||'/'||?2 WHERE "
    "d.generation=?1 AND d.key=?2";
// The columns keep the order of the query above, since readDevice takes them by number. The
// principal is the key alone.
constexpr Sql selectOlderDevice =
    "SELECT d.name,d.state,d.permission,d.ceiling,d.enrollment_command,d.created_at,COALESCE(f.kind,'other'),"
    "COALESCE(f.last_seen,0) FROM remote_devices d LEFT JOIN device_facts f ON f.principal=?1 WHERE d.key=?1";
constexpr Sql selectApproved = "SELECT EXISTS(SELECT 1 FROM remote_devices WHERE state='approved')";
// A conflict changes only last_seen, so a kind that was stored before stays.
constexpr Sql writeSeen =
    "INSERT INTO device_facts(principal,last_seen) VALUES(?,?) ON CONFLICT(principal) DO UPDATE SET "
    "last_seen=excluded.last_seen";

Result<TrustedDevice> readDevice(StoreStatement row)
{
    // No row means an unknown device, which is the default NotFound and no error.
    if (!TRY(row.step()))
        return TrustedDevice();
    const auto state = valueNamed<DeviceState>(row.columnText(1));
    const auto permission = valueNamed<SessionPermission>(row.columnText(2));
    const auto ceiling = valueNamed<SessionPermission>(row.columnText(3));
    // A name that the enumerations don't know is reported instead of being taken for some default
    // right.
    if (!state || !permission || !ceiling)
        return Error::CorruptStorage;
    // The 0 that stands for no facts becomes an empty value here.
    const std::int64_t seen = row.columnInteger(7);
    return TrustedDevice{.name = std::string(row.columnText(0)),
                         .state = *state,
                         .permission = permission,
                         .ceiling = ceiling,
                         .enrollmentCommand = std::string(row.columnText(4)),
                         .createdAt = row.columnInteger(5),
                         .lastSeen = seen >= 1 ? std::optional(seen) : std::nullopt,
                         .kind = std::string(row.columnText(6))};
}

} // namespace

std::string generationText(const core::TrustGenerationRef& generation)
{
    // The serial is padded to eight hexadecimal digits: 26 gives "0000001a".
    return fmt::format("{}{:08x}", generation.id.text(), generation.serial);
}

std::string principalOf(const std::optional<core::TrustGenerationRef>& generation, std::string_view key)
{
    return generation ? fmt::format("{}/{}", generationText(*generation), key) : std::string(key);
}

std::string principalOf(const RemoteDevice& device)
{
    return principalOf(device.generation, hexText(device.key));
}

Result<TrustedDevice> readTrustedDevice(Store& store, const std::optional<core::TrustGenerationRef>& generation,
                                        std::string_view key)
{
    // Only the check of the key matters; the queries take its text, not these bytes.
    std::array<Byte, 32> decoded;
    TRY(readHex(key, decoded));
    if (!generation)
        return readDevice(TRY(store.prepare(selectOlderDevice, key)));
    const std::string of = generationText(*generation);
    return readDevice(TRY(store.prepare(selectDevice, of, key)));
}

Result<bool> hasApprovedDevice(Store& store)
{
    return TRY(store.queryInteger(selectApproved)) != 0;
}

Outcome recordDeviceSeen(Store& store, const RemoteDevice& device, std::int64_t seconds)
{
    TRY(store.execute(writeSeen, principalOf(device), seconds));
    return {};
}

} // namespace korvo::host
