#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

// Names that stand for something by their place in a list: a record's members, an enumeration's values.
namespace korvo {

// Finds a name's place in its list with about one comparison, however long the list. Made by the compiler.
struct NameIndex {
    static constexpr std::size_t none = static_cast<std::size_t>(-1);
    static constexpr std::size_t mostNames = 254;

    std::span<const std::string_view> names;
    std::span<const std::uint8_t> slots; // 1 + a name's place, or 0; a power of two of them, at least a quarter free

    std::size_t find(std::string_view name) const;

    // Enough to spread names apart that tell anything: their length, both ends and the middle.
    static constexpr std::size_t hash(std::string_view name)
    {
        if (name.empty())
            return 0;
        const auto at = [&](std::size_t place) { return std::size_t{static_cast<unsigned char>(name[place])}; };
        const std::size_t size = name.size();
        return size * 7 + at(0) * 31 + at(size / 2) * 101 + at(size - 1) * 211 + at(size / 3) * 409;
    }
};

template <std::size_t count>
struct NameList {
    static_assert(count <= NameIndex::mostNames);

    static constexpr std::size_t slotCount()
    {
        std::size_t slots = 4;
        while (slots * 3 < count * 4)
            slots *= 2;
        return slots;
    }

    std::array<std::string_view, count> names{};
    std::array<std::uint8_t, slotCount()> slots{};

    constexpr explicit NameList(const std::array<std::string_view, count>& list) : names(list)
    {
        for (std::size_t place = 0; place < count; ++place) {
            std::size_t slot = NameIndex::hash(names[place]) % slots.size();
            while (slots[slot] != 0) {
                if (names[slots[slot] - 1u] == names[place])
                    throw "a name stands in its list twice"; // stops the compiler, since lists are made by it
                slot = (slot + 1) % slots.size();
            }
            slots[slot] = static_cast<std::uint8_t>(place + 1);
        }
    }

    constexpr NameIndex index() const { return {names, slots}; }
};

// An enumeration's names stand in a table beside it; reading, writing and describing it come from there.
//
//     enum class Reason : std::uint8_t { Proactive, SuspectedCompromise };
//
//     constexpr auto names(Enumeration<Reason>)
//     {
//         return enumeration<Reason>({{"proactive", Reason::Proactive},
//                                     {"suspected_compromise", Reason::SuspectedCompromise}});
//     }
template <class Enum>
struct Enumeration {};

template <class Enum>
struct NamedValue {
    std::string_view name;
    Enum value;
};

template <class Enum, std::size_t count>
constexpr std::array<NamedValue<Enum>, count> enumeration(const NamedValue<Enum> (&values)[count])
{
    return std::to_array(values);
}

template <class Enum>
concept NamedEnumeration = requires { names(Enumeration<Enum>{}); };

// The table, made once: names and numbers in the order listed.
struct EnumerationTable {
    NameIndex index;
    std::span<const std::int64_t> numbers;

    std::optional<std::int64_t> numberNamed(std::string_view name) const;
    bool has(std::int64_t number) const { return place(number) != NameIndex::none; }
    std::string_view nameOf(std::int64_t number) const; // empty when no value has this number
private:
    std::size_t place(std::int64_t number) const;
};

namespace detail {

template <class Enum>
struct EnumerationData {
    static constexpr auto values = names(Enumeration<Enum>{});
    static constexpr std::size_t count = values.size();

    static constexpr NameList<count> list{[] {
        std::array<std::string_view, count> all;
        for (std::size_t place = 0; place < count; ++place)
            all[place] = values[place].name;
        return all;
    }()};

    static constexpr std::array<std::int64_t, count> numbers = [] {
        std::array<std::int64_t, count> all{};
        for (std::size_t place = 0; place < count; ++place)
            all[place] = static_cast<std::int64_t>(values[place].value);
        return all;
    }();
};

} // namespace detail

template <NamedEnumeration Enum>
constexpr EnumerationTable enumerationTable()
{
    using Data = detail::EnumerationData<Enum>;
    return {Data::list.index(), Data::numbers};
}

template <NamedEnumeration Enum>
std::string_view nameOf(Enum value)
{
    return enumerationTable<Enum>().nameOf(static_cast<std::int64_t>(value));
}

// `valueNamed<Reason>("proactive")`
template <NamedEnumeration Enum>
std::optional<Enum> valueNamed(std::string_view name)
{
    if (const auto number = enumerationTable<Enum>().numberNamed(name))
        return static_cast<Enum>(*number);
    return std::nullopt;
}

} // namespace korvo
