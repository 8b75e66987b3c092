#pragma once

#include "design/shown/Shape.h"

#include <QtCore/QMetaType>
#include <QtCore/QObject>

#include <map>
#include <string_view>

namespace korvo::views {

struct ShownMember {
    std::string_view name;
    QMetaType type;
    std::vector<QMetaType> arguments = {};
    bool isAction = false;
    void (*read)(const void* object, Place place, void* into) = nullptr;
    void (*write)(void* object, const void* from) = nullptr;
    void (*call)(void* object, void** arguments) = nullptr;
    bool (*isSame)(const void* one, const void* other) = nullptr; // in two values of a row
};

struct ShownType {
    std::vector<ShownMember> properties, actions;
    const QMetaObject* metaObject = nullptr;
    const std::string& (*id)(const void* row) = nullptr;
};

// One object in QML for one of ours. Each of its properties follows what was read to answer it.
class ShownObject : public QObject {
public:
    ShownObject(const ShownType& type, const void* object, QObject* parent)
        : QObject(parent), type_(type), object_(object) {}
    ShownObject(const ShownType& type, Row row, QObject* parent) : ShownObject(type, row.get(), parent) { row_ = std::move(row); }

    const QMetaObject* metaObject() const override { return type_.metaObject; }
    int qt_metacall(QMetaObject::Call call, int id, void** arguments) override;

    void replace(Row row); // a newer value of the same row

    std::map<int, QObject*> parts; // models and objects that stand for members

private:
    void read(int member, void* into);
    void memberChanged(int member);

    const ShownType& type_;
    const void* object_;
    Row row_;
    std::map<int, Watcher> watchers_;
};

} // namespace korvo::views
