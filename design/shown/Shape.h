#pragma once

#include "base/RecordNames.h"
#include "client/observe/Property.h"

#include <QtCore/QAbstractItemModel>
#include <QtCore/QString>

#include <memory>
#include <string>

// How plain C++ types stand in QML. A type of our own that isn't here brings its Shape with it.
//
// | C++                                  | QML                                                                 |
// |--------------------------------------|---------------------------------------------------------------------|
// | bool, int, double, std::string       | bool, int, real, string                                             |
// | enumeration                          | string: what `nameOf`, found beside it, says                        |
// | std::vector<std::shared_ptr<const T>>| a list model with one role, `row`; rows are told apart by `id`      |
// | a type with `Shown`                  | an object that has these members                                    |
namespace korvo::views {

class ShownObject;
struct ShownType;
using Row = std::shared_ptr<const void>;

template <class Type>
const ShownType& shownType();

// The one model or object that stands for a member through all its changes.
QAbstractItemModel* shownRows(ShownObject& owner, int member, const ShownType& type, std::vector<Row> rows);
QObject*& shownPart(ShownObject& owner, int member);

// Where a member is read: `Shape::toQml(value, place)`.
struct Place {
    ShownObject& owner;
    int member;
};

template <class Type>
struct ShownAs;

template <class Type>
struct Shape;

template <class Type>
    requires std::is_arithmetic_v<Type>
struct Shape<Type> {
    using Qml = Type;
    static Qml toQml(Type value) { return value; }
    static Qml toQml(Type value, Place) { return value; }
    static Type fromQml(Qml value) { return value; }
};

template <class Type>
    requires std::is_enum_v<Type>
struct Shape<Type> {
    using Qml = QString;
    static Qml toQml(Type value) { return QString::fromLatin1(nameOf(value).data(), nameOf(value).size()); }
    static Qml toQml(Type value, Place) { return toQml(value); }
};

template <>
struct Shape<std::string> {
    using Qml = QString;
    static Qml toQml(const std::string& value) { return QString::fromStdString(value); }
    static Qml toQml(const std::string& value, Place) { return toQml(value); }
    static std::string fromQml(const Qml& value) { return value.toStdString(); }
};

template <class Type>
struct Shape<std::vector<std::shared_ptr<const Type>>> {
    using Qml = QAbstractItemModel*;
    static Qml toQml(const std::vector<std::shared_ptr<const Type>>& rows, Place place)
    {
        return shownRows(place.owner, place.member, shownType<Type>(), {rows.begin(), rows.end()});
    }
};

template <class Type>
    requires requires { typename Type::Shown; }
struct Shape<Type> {
    using Qml = ShownAs<Type>*;
    static Qml toQml(const Type& value, Place place)
    {
        QObject*& part = shownPart(place.owner, place.member);
        if (!part)
            part = new ShownAs<Type>(shownType<Type>(), &value, &place.owner);
        return static_cast<Qml>(part);
    }
};

} // namespace korvo::views
