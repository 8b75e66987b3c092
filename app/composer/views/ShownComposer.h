#pragma once

#include "app/composer/Composer.h"
#include "design/shown/Shape.h"

#include <QtCore/QStringList>

// The composer, for whoever hands it to a view: of the messages that wait, their words.
namespace korvo::views {

template <>
struct Shape<std::vector<Composer::Waiting>> {
    using Qml = QStringList;
    static Qml toQml(const std::vector<Composer::Waiting>& queue)
    {
        QStringList texts;
        for (const Composer::Waiting& message : queue)
            texts.push_back(QString::fromStdString(message.text));
        return texts;
    }
    static Qml toQml(const std::vector<Composer::Waiting>& queue, Place) { return toQml(queue); }
};

} // namespace korvo::views
