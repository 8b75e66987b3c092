#include "design/shown/Models.h"

#include "design/shown/ShownTexts.h"
#include "design/shown/ThemeShape.h"

#include <QtCore/QMetaMethod>
#include <fmt/format.h>

namespace korvo::views {
namespace {

// `Views` makes the one that there is.
Model themeModel()
{
    Model theme = model<Theme>("Theme");
    theme.add = [](const char*) {};
    theme.isSingleton = true;
    return theme;
}

std::vector<Model>& known()
{
    static std::vector<Model> models{themeModel(), textsModel()};
    return models;
}

std::string typeOf(const QMetaType type)
{
    const bool isObject = type.flags() & QMetaType::PointerToQObject;
    return fmt::format(R"(type: "{}"; isPointer: {})", isObject ? type.metaObject()->className() : type.name(), isObject);
}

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
    std::string text = "import QtQuick.tooling 1.2\nModule {\n";
    for (const Model& model : Models::all()) {
        const QMetaObject& type = model.metaObject();
        text += fmt::format("Component {{ name: \"{}\"; accessSemantics: \"reference\"; prototype: \"QObject\"\n"
                            "  exports: [\"Korvo.Models/{} 1.0\"]; isCreatable: false; isSingleton: {}\n",
                            type.className(), model.name, model.isSingleton);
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
                text += fmt::format("; Parameter {{ {} }}", typeOf(method.parameterMetaType(argument)));
            text += " }\n";
        }
        text += "}\n";
    }
    return text + "}\n";
}

} // namespace korvo::views
