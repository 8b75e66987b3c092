#pragma once

#include "base/RecordNames.h"

#include <type_traits>
#include <utility>

// A record's members are named once, in a table beside the type. Reading, writing and describing it come from there.
//
//     struct Rename { CommandId command; std::string name; std::optional<std::string> reason; bool quiet = false; };
//
//     constexpr auto members(Record<Rename>)
//     {
//         return record(required("command_id", &Rename::command),
//                       required("name", &Rename::name, atMost(64)),
//                       optional("reason", &Rename::reason),
//                       optional("quiet", &Rename::quiet));
//     }
//
// An optional member that is absent keeps what the type itself gives it: `quiet` is false. base/JsonRecord.h tells
// which types a member can have and how each stands in JSON.
namespace korvo {

template <class Type>
struct Record {};

// What a reader takes besides the strict form. Set for a whole reader, and changed for single members (and what is
// inside them) by `accepting` and `refusing`.
enum class Accept : std::uint8_t {
    Nothing = 0,
    UnknownMembers = 1,     // passed over
    EnumerationNumbers = 2, // a value's number, as a number or as text, besides its name
    NumbersAsText = 4,      // "12" for 12
    BytesAsText = 8,        // [104, 105] for "hi": how text travels that isn't UTF-8
    NullAsAbsent = 16,      // for every optional member; without it only for a std::optional
    UnknownWords = 32,      // an enumeration's value that isn't known stays what the record's type gives it
};

constexpr Accept operator|(Accept one, Accept other)
{
    return static_cast<Accept>(static_cast<unsigned>(one) | static_cast<unsigned>(other));
}
constexpr Accept without(Accept all, Accept less)
{
    return static_cast<Accept>(static_cast<unsigned>(all) & ~static_cast<unsigned>(less));
}
constexpr bool has(Accept all, Accept one)
{
    return (static_cast<unsigned>(all) & static_cast<unsigned>(one)) != 0;
}

// What holds for a member besides its name and type.
struct MemberRules {
    bool required = false;
    std::size_t atMost = static_cast<std::size_t>(-1);
    Accept accepting = Accept::Nothing;
    Accept refusing = Accept::Nothing;
    std::optional<bool> nullWhenAbsent = {}; // none: as the writer is told
    bool quoteLarge = false;
};

template <class Owner_, class Type_>
struct RecordMember {
    using Owner = Owner_;
    using Type = Type_;

    std::string_view name;
    Type Owner::*place;
    MemberRules rules;
};

// Rules to add to a member. Bytes of a text or entries of a list; more is `ValueTooLong`.
constexpr auto atMost(std::size_t size)
{
    return [size](MemberRules& rules) { rules.atMost = size; };
}
constexpr auto accepting(Accept accept)
{
    return [accept](MemberRules& rules) { rules.accepting = accept; };
}
constexpr auto refusing(Accept accept)
{
    return [accept](MemberRules& rules) { rules.refusing = accept; };
}
// Written as null, or left out, whatever the writer does with the others.
inline constexpr auto nullWhenAbsent = [](MemberRules& rules) { rules.nullWhenAbsent = true; };
inline constexpr auto omittedWhenAbsent = [](MemberRules& rules) { rules.nullWhenAbsent = false; };
// Integers beyond 53 bits are written as text, and read from it too.
inline constexpr auto quotedWhenLarge = [](MemberRules& rules) {
    rules.quoteLarge = true;
    rules.accepting = rules.accepting | Accept::NumbersAsText;
};

template <class Owner, class Type, class... Rule>
constexpr RecordMember<Owner, Type> required(std::string_view name, Type Owner::*place, Rule... rule)
{
    MemberRules rules{.required = true};
    (rule(rules), ...);
    return {name, place, rules};
}

template <class Owner, class Type, class... Rule>
constexpr RecordMember<Owner, Type> optional(std::string_view name, Type Owner::*place, Rule... rule)
{
    MemberRules rules{.required = false};
    (rule(rules), ...);
    return {name, place, rules};
}

namespace detail {

template <std::size_t place, class Member>
struct MemberSlot {
    Member member;
};

template <class Places, class... Member>
struct MemberSlots;

template <std::size_t... place, class... Member>
struct MemberSlots<std::index_sequence<place...>, Member...> : MemberSlot<place, Member>... {};

template <std::size_t place, class Member>
constexpr const Member& memberAt(const MemberSlot<place, Member>& slot)
{
    return slot.member;
}

} // namespace detail

// All members of a record, each with a type of its own. A flat list, since a long std::tuple is slow to compile.
template <class... Member>
struct MemberTable {
    static constexpr std::size_t size = sizeof...(Member);

    detail::MemberSlots<std::index_sequence_for<Member...>, Member...> slots;

    template <std::size_t place>
    constexpr const auto& at() const
    {
        return detail::memberAt<place>(slots);
    }

    constexpr NameList<size> nameList() const
    {
        return []<std::size_t... place>([[maybe_unused]] const MemberTable& table, std::index_sequence<place...>) {
            return NameList<size>({table.template at<place>().name...});
        }(*this, std::make_index_sequence<size>());
    }
};

template <class... Member>
constexpr MemberTable<Member...> record(const Member&... member)
{
    return {{{member}...}};
}

template <class Type>
concept RecordType = requires { members(Record<Type>{}); };

template <class Type>
inline constexpr auto memberTable = members(Record<Type>{});

template <class Type>
inline constexpr auto memberNames = memberTable<Type>.nameList();

// Shows every member, in table order, to a function: for what else can be made from the table, such as a description.
//
//     forEachMember<Rename>([&](const auto& member) {
//         using Type = typename std::decay_t<decltype(member)>::Type;
//         describe<Type>(member.name, member.rules.required);
//     });
template <RecordType Type, class Function>
constexpr void forEachMember(Function&& function)
{
    [&]<std::size_t... place>(std::index_sequence<place...>) {
        (function(memberTable<Type>.template at<place>()), ...);
    }(std::make_index_sequence<memberTable<Type>.size>());
}

} // namespace korvo
