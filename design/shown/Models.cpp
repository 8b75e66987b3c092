/*
 * Keeps the list of models that QML can name and writes their members out as text for qmllint.
 * Models objects append to the list as they are constructed, so describeModels covers what was
 * constructed before it is called. It hands each model's meta-object to Description, which reads
 * the properties and methods from it and goes on to the object types that they use.
 */
#include "design/shown/Models.h"

#include "client/defaults/Settings.h"
#include "design/shown/ShownTexts.h"
#include "design/shown/ThemeShape.h"

#include <QtCore/QMetaMethod>
#include <fmt/format.h>
#include <set>

namespace korvo::views {
namespace {

// There is one, which the program shares by this name.
template <class Type>
Model sharedModel(const char* name)
{
    Model shared = model<Type>(name);
    // Calling this registers nothing, so the shared object doesn't also become an uncreatable
    // type.
    shared.add = [](const char*) {};
    shared.isSingleton = true;
    return shared;
}

std::vector<Model>& known()
{
    // Made on the first call, so that a Models object constructed at start-up in another source
    // file finds the list ready.
    static std::vector<Model> models{sharedModel<Theme>("Theme"), sharedModel<Settings>("Settings"), textsModel()};
    return models;
}

// Describes types and what their members lead to, each once.
class Description {
public:
    void add(const QMetaObject& type)
    {
        // Entered before its members are visited, so types that lead to each other don't recurse
        // for ever.
        if (!described_.insert(type.className()).second)
            return;
        // Collected apart from text_, because typeOf may add another whole component there while
        // this one is half written.
        std::string text = fmt::format("Component {{ name: \"{}\"; accessSemantics: \"reference\"; prototype: \"QObject\"\n{}",
                                       type.className(), exportOf(type));
        for (int place = type.propertyOffset(); place < type.propertyCount(); ++place) {
            const QMetaProperty property = type.property(place);
            text += fmt::format("  Property {{ name: \"{}\"; {}; isReadonly: {}; notify: \"{}\" }}\n", property.name(),
                                typeOf(property.metaType()), !property.isWritable(), property.notifySignal().name().constData());
        }
        for (int place = type.methodOffset(); place < type.methodCount(); ++place) {
            const QMetaMethod method = type.method(place);
            text += fmt::format("  {} {{ name: \"{}\"", method.methodType() == QMetaMethod::Signal ? "Signal" : "Method",
                                method.name().constData());
            if (method.returnMetaType().id() != QMetaType::Void)
                text += "; " + typeOf(method.returnMetaType());
            for (int argument = 0; argument < method.parameterCount(); ++argument)
                text += fmt::format("\n    Parameter {{ {} }}", typeOf(method.parameterMetaType(argument)));
            text += " }\n";
        }
        text_ += text + "}\n";
    }

    std::string text() const { return "import QtQuick.tooling 1.2\nModule {\n" + text_ + "}\n"; }

private:
    static std::string exportOf(const QMetaObject& type)
    {
        // A type that was reached through a member but isn't in the list gets no export.
        for (const Model& model : Models::all())
            if (&model.metaObject() == &type)
                return fmt::format("  exports: [\"Korvo.Models/{} 1.0\"]; isCreatable: false; isSingleton: {}\n", model.name,
                                   model.isSingleton);
        return {};
    }

    std::string typeOf(const QMetaType type)
    {
        const bool isObject = type.flags() & QMetaType::PointerToQObject;
        // A class name that starts with Q counts as Qt's and isn't followed. A list is a
        // QAbstractItemModel here, so its row type isn't reached through it.
        if (isObject && !std::string_view(type.metaObject()->className()).starts_with("Q"))
            add(*type.metaObject());
        return fmt::format(R"(type: "{}"; isPointer: {})", isObject ? type.metaObject()->className() : type.name(), isObject);
    }

    std::set<std::string> described_;
    std::string text_;
};

} // namespace

Models::Models(std::initializer_list<Model> models)
{
    known().insert(known().end(), models);
}

const std::vector<Model>& Models::all()
{
    return known();
}

std::string describeModels()
{
    Description description;
    for (const Model& model : Models::all())
        description.add(model.metaObject());
    return description.text();
}

} // namespace korvo::views
