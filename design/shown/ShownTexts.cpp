/*
 * Builds a class for Qt's meta-object system at run time, so that QML can use texts by name. A
 * text without arguments becomes a constant QString property, one with arguments a method that
 * returns a QString. The constructor adds each text to the builder and to one of two lists in the
 * same order, so that the id in qt_metacall is an index into that list. One lazily built instance
 * serves as the singleton.
 */
#include "design/shown/ShownTexts.h"

#include <QtCore/private/qmetaobjectbuilder_p.h>
#include <QtQml/QQmlEngine>

namespace korvo::views {
namespace {

QByteArray bytes(std::string_view text)
{
    return {text.data(), static_cast<qsizetype>(text.size())};
}

// For the name "days" and the arguments "d@" this gives days(qlonglong,QString). The first kind
// follows the bracket and so gets no comma.
QByteArray signatureOf(const Text& text)
{
    QByteArray signature = bytes(text.name) + '(';
    for (const char kind : text.arguments)
        signature += (signature.endsWith('(') ? "" : ",") + QByteArray(kind == 'd' ? "qlonglong" : "QString");
    return signature + ')';
}

ShownTexts& theTexts()
{
    static ShownTexts texts(allTexts());
    return texts;
}

} // namespace

ShownTexts::ShownTexts(const std::vector<std::span<const Text>>& topics)
{
    QMetaObjectBuilder builder;
    builder.setClassName("Texts");
    builder.setSuperClass(&QObject::staticMetaObject);
    for (const std::span<const Text> topic : topics)
        for (const Text& text : topic) {
            if (text.arguments.empty()) {
                auto property = builder.addProperty(bytes(text.name), "QString", QMetaType::fromType<QString>());
                property.setWritable(false);
                property.setConstant(true);
                plain_.push_back(&text);
            } else {
                builder.addMethod(signatureOf(text), "QString");
                withValues_.push_back(&text);
            }
        }
    // The builder returns one block from malloc, so it's given back with free, not with delete.
    metaObject_.reset(builder.toMetaObject());
}

int ShownTexts::qt_metacall(QMetaObject::Call call, int id, void** arguments)
{
    // QObject takes its own ids off first. What is left counts from this class's first property or
    // method; a negative id was dealt with there.
    id = QObject::qt_metacall(call, id, arguments);
    if (id < 0)
        return id;
    if (call == QMetaObject::ReadProperty && id < static_cast<int>(plain_.size())) {
        *static_cast<QString*>(arguments[0]) = QString::fromStdString(say(*plain_[static_cast<std::size_t>(id)]));
    } else if (call == QMetaObject::InvokeMetaMethod && id < static_cast<int>(withValues_.size())) {
        const Text& text = *withValues_[static_cast<std::size_t>(id)];
        // Sized in advance, so that no string moves while the values are in use, even if a value
        // only refers to its string.
        std::vector<std::string> words(text.arguments.size());
        std::vector<TextValue> values;
        for (std::size_t place = 0; place < words.size(); ++place) {
            // Place 0 is for the result, so the arguments start at 1.
            const void* argument = arguments[place + 1];
            if (text.arguments[place] == 'd')
                values.emplace_back(*static_cast<const qlonglong*>(argument));
            else
                values.emplace_back(words[place] = static_cast<const QString*>(argument)->toStdString());
        }
        // A caller that wants no result may pass null here.
        if (arguments[0])
            *static_cast<QString*>(arguments[0]) = QString::fromStdString(say(text, values));
    }
    return -1;
}

Model textsModel()
{
    return {.name = "Texts",
            .metaObject = []() -> const QMetaObject& { return *theTexts().metaObject(); },
            .add = [](const char* name) { qmlRegisterSingletonInstance("Korvo.Models", 1, 0, name, &theTexts()); },
            .isSingleton = true};
}

} // namespace korvo::views
