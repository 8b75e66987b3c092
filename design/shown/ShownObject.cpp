/*
 * Carries out what Qt asks of a shown object by number. makeMetaObject lays the numbers out, and
 * qt_metacall maps them back to entries of type_. A read runs inside a Watcher, so a change to
 * something that was read leads to memberChanged, which emits the signal that makes QML read
 * again. Members with a model or part of their own are refreshed in place instead.
 */
#include "design/shown/Shown.h"
#include "design/shown/ShownRows.h"

#include <QtCore/private/qmetaobjectbuilder_p.h>
#include <QtQml/QQmlEngine>

namespace korvo::views {

// Signals come first: that of property n is method n. The actions follow.
const QMetaObject* detail::makeMetaObject(std::string_view name, const ShownType& type)
{
    const auto bytes = [](std::string_view text) { return QByteArray(text.data(), text.size()); };
    QMetaObjectBuilder builder;
    builder.setClassName(bytes(name));
    builder.setSuperClass(&QObject::staticMetaObject);
    for (const ShownMember& member : type.properties)
        builder.addSignal(bytes(member.name) + "Changed()");
    for (const ShownMember& member : type.actions) {
        QByteArrayList arguments;
        for (const QMetaType argument : member.arguments)
            arguments.append(argument.name());
        builder.addMethod(bytes(member.name) + '(' + arguments.join(',') + ')', member.type.isValid() ? member.type.name() : "void");
    }
    // place is also the number of the signal, which ties each property to its own change signal.
    for (int place = 0; const ShownMember& member : type.properties) {
        auto property = builder.addProperty(bytes(member.name), member.type.name(), member.type, place++);
        property.setWritable(member.write);
        property.setStdCppSet(false);
    }
    return builder.toMetaObject(); // lives as long as the program
}

int ShownObject::qt_metacall(QMetaObject::Call call, int id, void** arguments)
{
    // QObject takes its own numbers off first; a negative result means that the call was meant for
    // it.
    id = QObject::qt_metacall(call, id, arguments);
    if (id < 0)
        return id;
    const int properties = type_.properties.size();
    if (call == QMetaObject::InvokeMetaMethod) {
        // With 4 properties and 2 actions, ids 0 to 3 are signals and id 5 calls actions[1].
        if (id >= properties && id < properties + int(type_.actions.size()))
            type_.actions[id - properties].call(const_cast<void*>(object_), arguments);
        return id - properties - type_.actions.size();
    }
    if (call == QMetaObject::ReadProperty)
        read(id, arguments[0]);
    else if (call == QMetaObject::WriteProperty && type_.properties[id].write)
        type_.properties[id].write(const_cast<void*>(object_), arguments[0]);
    return id - properties;
}

void ShownObject::read(int member, void* into)
{
    // Made at the first read. A std::map doesn't move its entries, so the reference holds even if
    // the read adds others.
    Watcher& watcher = watchers_.try_emplace(member, [this, member] { memberChanged(member); }).first->second;
    if (watcher.isDue()) // who read it before is still to be told; reading it anew would forget that
        return type_.properties[member].read(object_, {*this, member}, into);
    watcher.read([&] { type_.properties[member].read(object_, {*this, member}, into); });
}

void ShownObject::memberChanged(int member)
{
    if (parts.contains(member)) { // it changes itself, and nobody needs to look for it anew
        // The pointer is dropped. For a list, the read itself is what hands the new rows to the
        // model, through shownRows.
        QObject* same = nullptr;
        read(member, &same);
        return;
    }
    QMetaObject::activate(this, type_.metaObject, member, nullptr);
}

void ShownObject::replace(Row row)
{
    // The old row has to live until the comparisons are done, and the new one has to be in place
    // before a signal makes QML read.
    const Row old = std::exchange(row_, std::move(row));
    object_ = row_.get();
    for (int member = 0; const ShownMember& shown : type_.properties) {
        if (!shown.isSame || !shown.isSame(old.get(), object_))
            memberChanged(member);
        ++member;
    }
}

QAbstractItemModel* shownRows(ShownObject& owner, int member, const ShownType& type, std::vector<Row> rows)
{
    QObject*& part = owner.parts[member];
    if (!part)
        part = new ShownRows(type, &owner);
    auto* model = static_cast<ShownRows*>(part);
    model->update(std::move(rows));
    return model;
}

// Null at first, and the caller has to fill it: memberChanged takes the mere entry for a part.
QObject*& shownPart(ShownObject& owner, int member) { return owner.parts[member]; }

} // namespace korvo::views
