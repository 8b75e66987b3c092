#pragma once

#include "design/shown/Models.h"
#include "localization/Text.h"

namespace korvo::views {

// The app's texts in QML, by the names that they have in C++:
//
//     import Korvo.Models
//     Label { text: Texts.checkSavedOperations }
//     Label { text: Texts.version(number, build) }
class ShownTexts final : public QObject {
public:
    explicit ShownTexts(const std::vector<std::span<const Text>>& topics);

    const QMetaObject* metaObject() const override { return metaObject_.get(); }
    int qt_metacall(QMetaObject::Call call, int id, void** arguments) override;

private:
    struct Free {
        void operator()(void* object) const { std::free(object); }
    };

    std::unique_ptr<QMetaObject, Free> metaObject_;
    std::vector<const Text*> plain_, withValues_;
};

Model textsModel();

} // namespace korvo::views
