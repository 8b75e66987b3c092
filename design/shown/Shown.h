/*
 * Turns the member pointers in a type's Shown list into a table that QML can use at run time.
 * shownType builds it on first use: describeAll picks a describe overload by each member's type,
 * which fills in functions that cast a void pointer back to the object and convert values through
 * Shape. makeMetaObject then gives Qt the names and types. Calls from QML on a ShownAs reach these
 * functions by the member's position, so table and meta-object must keep the same order.
 */
#pragma once

#include "design/shown/ShownObject.h"

#include <QtCore/QMetaType>
#include <QtCore/QObject>

#include <string_view>

// Shows plain C++ objects to QML, after the members that they name (client/observe/Property.h):
//
//     required property Composer composer
//     TextEdit { text: composer.text; enabled: !composer.sending }
//
// | member                              | in QML                                                     |
// |-------------------------------------|------------------------------------------------------------|
// | Property<T>                         | a property, to write too                                   |
// | Property<T, Owner>, T f() const     | a property, to read                                        |
// | void f(A...)                        | a function                                                 |
// | T                                   | a property that changes when the row that it's in does     |
namespace korvo::views {

// Stands where Qt looks for a class's meta-object, which here is only made when first needed: Qt asks for its address and
// its name.
template <class Type>
struct LateMetaObject {
    // Taking the address of staticMetaObject yields the meta-object made at run time, not the
    // address of this empty constant.
    const QMetaObject* operator&() const { return shownType<Type>().metaObject; }
    const char* className() const { return shownType<Type>().metaObject->className(); }
};

// A class of ours as a type of QML: `required property Composer composer`.
template <class Type>
struct ShownAs : ShownObject {
    using ShownObject::ShownObject;
    static constexpr LateMetaObject<Type> staticMetaObject{};
};

// The object isn't copied and must outlive what is returned. Without a parent, the caller has to
// delete the result.
template <class Type>
ShownAs<Type>* show(Type& object, QObject* parent)
{
    return new ShownAs<Type>(shownType<Type>(), &object, parent);
}

namespace detail {

const QMetaObject* makeMetaObject(std::string_view name, const ShownType& type);

template <class Type>
consteval std::string_view typeName()
{
    const std::string_view text = __PRETTY_FUNCTION__;
    // With "Type = korvo::Page;" the end is the semicolon and the start follows the last colon,
    // which leaves Page without its namespace.
    const auto end = text.find_first_of(";]", text.find("Type = "));
    const auto start = text.find_last_of(":= ", end) + 1;
    return text.substr(start, end - start);
}

template <auto member>
consteval std::string_view memberName()
{
    const std::string_view text = __PRETTY_FUNCTION__;
    const auto end = text.find_first_of(";]", text.find("member = "));
    // For &korvo::Page::title this leaves title. The text is static, so the name can be kept as a
    // view.
    const auto start = text.rfind("::", end) + 2;
    return text.substr(start, end - start);
}

template <auto member, class Value>
ShownMember property(void (*write)(void*, const void*) = nullptr)
{
    return {.name = memberName<member>(), .type = QMetaType::fromType<typename Shape<Value>::Qml>(), .write = write};
}

// Also a type that is one, such as `Stored`.
template <class Type>
concept AnyProperty = requires { typename Type::Held; Type::isOpen; };

template <auto member, class Type, AnyProperty Followed>
ShownMember describe(Followed Type::*)
{
    using Value = typename Followed::Held;
    using Qml = typename Shape<Value>::Qml;
    auto shown = property<member, Value>();
    shown.read = [](const void* object, Place place, void* into) {
        *static_cast<Qml*>(into) = Shape<Value>::toQml((static_cast<const Type*>(object)->*member)(), place);
    };
    // Writing needs an open property and a Shape that converts back; a list has no fromQml, so it
    // stays read-only. The assignment uses the operator= of the member's own type, also when that
    // derives from Property.
    if constexpr (Followed::isOpen && requires(Qml value) { Shape<Value>::fromQml(value); })
        shown.write = [](void* object, const void* from) {
            static_cast<Type*>(object)->*member = Shape<Value>::fromQml(*static_cast<const Qml*>(from));
        };
    return shown;
}

template <auto member, class Type, class Value>
    requires(std::is_object_v<Value> && !AnyProperty<Value>)
ShownMember describe(Value Type::*)
{
    using Qml = typename Shape<Value>::Qml;
    auto shown = property<member, Value>();
    shown.read = [](const void* object, Place place, void* into) {
        *static_cast<Qml*>(into) = Shape<Value>::toQml(static_cast<const Type*>(object)->*member, place);
    };
    // ShownObject::replace compares the old and new value of a row with this. A type without ==
    // gets no isSame and counts as changed each time.
    if constexpr (std::equality_comparable<Value>)
        shown.isSame = [](const void* one, const void* other) {
            return static_cast<const Type*>(one)->*member == static_cast<const Type*>(other)->*member;
        };
    return shown;
}

template <auto member, class Type, class Value>
ShownMember describe(Value (Type::*)() const)
{
    using Plain = std::remove_cvref_t<Value>;
    using Qml = typename Shape<Plain>::Qml;
    auto shown = property<member, Plain>();
    shown.read = [](const void* object, Place place, void* into) {
        *static_cast<Qml*>(into) = Shape<Plain>::toQml((static_cast<const Type*>(object)->*member)(), place);
    };
    return shown;
}

template <auto member, class Type, class Value, class... Argument>
ShownMember function()
{
    using Plain = std::remove_cvref_t<Value>;
    ShownMember shown{.name = memberName<member>(),
                      .type = {},
                      .arguments = {QMetaType::fromType<typename Shape<std::remove_cvref_t<Argument>>::Qml>()...},
                      .isAction = true,
                      .call = [](void* object, void** arguments) {
                          // arguments[0] is the place for the result and may be null; the
                          // arguments proper begin at 1, hence place + 1.
                          [&]<std::size_t... place>(std::index_sequence<place...>) {
                              const auto call = [&] {
                                  return (static_cast<Type*>(object)->*member)(Shape<std::remove_cvref_t<Argument>>::fromQml(
                                      *static_cast<typename Shape<std::remove_cvref_t<Argument>>::Qml*>(arguments[place + 1]))...);
                              };
                              // toQml gets no Place here, so a list or an object with Shown can't
                              // be returned: those shapes need an owner for their model or part.
                              if constexpr (std::is_void_v<Value>)
                                  call();
                              else if (arguments[0])
                                  *static_cast<typename Shape<Plain>::Qml*>(arguments[0]) = Shape<Plain>::toQml(call());
                              else
                                  call();
                          }(std::index_sequence_for<Argument...>());
                      }};
    if constexpr (!std::is_void_v<Value>)
        shown.type = QMetaType::fromType<typename Shape<Plain>::Qml>();
    return shown;
}

template <auto member, class Type, class Value, class... Argument>
ShownMember describe(Value (Type::*)(Argument...))
{
    return function<member, Type, Value, Argument...>();
}

// The constraint leaves const methods without arguments to the property overload above:
// twice(word) becomes an action, count() a property.
template <auto member, class Type, class Value, class... Argument>
    requires(sizeof...(Argument) > 0)
ShownMember describe(Value (Type::*)(Argument...) const)
{
    return function<member, Type, Value, Argument...>();
}

template <class Type, auto... member>
ShownType describeAll(Members<member...>)
{
    ShownType type;
    // Keeps the declared order within both lists. A member's position in its list is the number
    // that it's later called by.
    for (ShownMember& shown : std::array{describe<member>(member)...})
        (shown.isAction ? type.actions : type.properties).push_back(std::move(shown));
    // ShownRows calls id on its rows without checking it, so a type used in a list needs a string
    // id; for others this stays null.
    if constexpr (requires(const Type& row) { { row.id } -> std::convertible_to<const std::string&>; })
        type.id = [](const void* row) -> const std::string& { return static_cast<const Type*>(row)->id; };
    // Has to come after the loop, as it numbers signals, properties and methods from the filled
    // lists.
    type.metaObject = makeMetaObject(typeName<Type>(), type);
    return type;
}

} // namespace detail

template <class Type>
const ShownType& shownType()
{
    // ShownObject and ShownRows keep references to this, so it has to be one object that stays.
    static const ShownType type = detail::describeAll<Type>(typename Type::Shown());
    return type;
}

} // namespace korvo::views
