#pragma once

#include "app/requests/Decisions.h"
#include "design/shown/Shape.h"

#include <QtCore/QVariantMap>

// What agents ask and what was decided on it, for `Shown`: objects of plain values.
namespace korvo::views {

template <>
struct Shape<RequestContent> {
    using Qml = QVariantMap;
    static Qml toQml(const RequestContent& content);
    static Qml toQml(const RequestContent& content, Place) { return toQml(content); }
};

template <>
struct Shape<RequestEnding> {
    using Qml = QVariantMap;
    static Qml toQml(const RequestEnding& ending);
    static Qml toQml(const RequestEnding& ending, Place) { return toQml(ending); }
};

template <>
struct Shape<std::map<std::string, Decisions::State>> { // by request
    using Qml = QVariantMap;
    static Qml toQml(const std::map<std::string, Decisions::State>& states);
    static Qml toQml(const std::map<std::string, Decisions::State>& states, Place) { return toQml(states); }
};

} // namespace korvo::views
