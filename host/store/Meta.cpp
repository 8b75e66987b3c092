/*
 * Runs the statements on `meta`. Single keys are matched exactly; a family is a range of keys with
 * an open end, so characters in a prefix need no escaping, as they would with LIKE.
 */
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

constexpr Sql selectValue = "SELECT value FROM meta WHERE key=?";
constexpr Sql writeValue =
    "INSERT INTO meta(key,value) VALUES(?,?) ON CONFLICT(key) DO UPDATE SET value=excluded.value";
constexpr Sql selectAnyOfFamily = "SELECT 1 FROM meta WHERE key>=?1 AND key<?2 LIMIT 1";
// The longer key goes first, because as text "9" sorts after "10": of "run/9" and "run/10" the
// second is found. This relies on numbers without leading zeros.
constexpr Sql selectLatestOfFamily =
    "SELECT value FROM meta WHERE key>=?1 AND key<?2 ORDER BY length(key) DESC,key DESC LIMIT 1";
constexpr Sql deleteFamily = "DELETE FROM meta WHERE key>=?1 AND key<?2";

// The keys that continue the prefix with "/": from there to "0", the next character.
struct Family {
    // For "run" the range begins at "run/" and stops before "run0". "run/7" is in it, "run" itself
    // and "runs/7" are not.
    explicit Family(std::string_view prefix) : from(prefix), to(prefix)
    {
        from += '/';
        to += '0';
    }

    std::string from;
    std::string to;
};

Result<std::optional<std::string>> firstText(StoreStatement row)
{
    // No row gives an empty optional, which is not the same as a stored text that is empty.
    if (!TRY(row.step()))
        return std::optional<std::string>();
    return std::optional<std::string>(row.columnText(0));
}

} // namespace

Result<std::optional<std::string>> readMetaText(Store& store, std::string_view key)
{
    return firstText(TRY(store.prepare(selectValue, key)));
}

Outcome writeMetaText(Store& store, std::string_view key, std::string_view value)
{
    TRY(store.execute(writeValue, key, value));
    return {};
}

Result<bool> hasMetaFamily(Store& store, std::string_view prefix)
{
    const Family family(prefix);
    auto row = TRY(store.prepare(selectAnyOfFamily, family.from, family.to));
    return row.step();
}

Outcome deleteMetaFamily(Store& store, std::string_view prefix)
{
    const Family family(prefix);
    TRY(store.execute(deleteFamily, family.from, family.to));
    return {};
}

Result<std::optional<std::string>> latestMetaText(Store& store, std::string_view prefix)
{
    const Family family(prefix);
    return firstText(TRY(store.prepare(selectLatestOfFamily, family.from, family.to)));
}

} // namespace korvo::host
