#include "design/shown/Models.h"

#include "design/shown/ColorShape.h"
#include "design/Theme.h"
#include "sessions/Conversation.h"
#include "sessions/Sessions.h"

#include <QtCore/QMetaMethod>
#include <fmt/format.h>

namespace korvo::views {
namespace {

template <class Type>
Model model(const char* name)
{
    qmlRegisterUncreatableType<ShownAs<Type>>("Korvo.Models", 1, 0, name, "It's made in C++.");
    return {name, shownType<Type>().metaObject};
}

template <class Type>
Model singleton(const char* name) { return {name, shownType<Type>().metaObject, true}; }

std::string typeOf(const QMetaType type)
{
    const bool isObject = type.flags() & QMetaType::PointerToQObject;
    return fmt::format(R"(type: "{}"; isPointer: {})", isObject ? type.metaObject()->className() : type.name(), isObject);
}

} // namespace

const std::vector<Model>& models()
{
    static const std::vector<Model> models = {
        singleton<Theme>("Theme"),           singleton<Texts>("Texts"),         model<Sessions>("Sessions"),
        model<SessionRow>("SessionData"),    model<Conversation>("Conversation"), model<Composer>("Composer"),
        model<ThreadRow>("ThreadData"),
    };
    return models;
}

std::string describeModels()
{
    std::string text = "import QtQuick.tooling 1.2\nModule {\n";
    for (const Model& model : models()) {
        const QMetaObject& type = *model.metaObject;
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
            for (int argument = 0; argument < method.parameterCount(); ++argument)
                text += fmt::format("; Parameter {{ {} }}", typeOf(method.parameterMetaType(argument)));
            text += " }\n";
        }
        text += "}\n";
    }
    return text + "}\n";
}

} // namespace korvo::views
