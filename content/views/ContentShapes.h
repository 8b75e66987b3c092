#pragma once

#include "content/reply/Reply.h"
#include "content/steps/Step.h"
#include "design/shown/Shape.h"

#include <QtCore/QVariantMap>

// What rows of a conversation hold, for `Shown`: a reply goes to `ReplyView` as it is, a step's page is an object of plain
// values.
namespace korvo::views {

template <>
struct Shape<content::Reply> {
    using Qml = content::Reply;
    static Qml toQml(const content::Reply& reply) { return reply; }
    static Qml toQml(const content::Reply& reply, Place) { return reply; }
};

template <>
struct Shape<content::StepPage> {
    using Qml = QVariantMap;
    static Qml toQml(const content::StepPage& page);
    static Qml toQml(const content::StepPage& page, Place) { return toQml(page); }
};

} // namespace korvo::views
