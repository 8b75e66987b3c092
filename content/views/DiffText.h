/*
 * Declares a Qt Quick item that holds a text, the diff read from it and a scroll position, and
 * offers their counts, files and height to QML. Added, removed, files and contentHeight share one
 * signal, so a single readingChanged makes bindings read all four again. The item also lists
 * itself as spoken parts. Qt calls updatePolish on the GUI thread before a frame, then
 * updatePaintNode on the render thread while the GUI thread waits.
 */
#pragma once

#include "content/diff/Diff.h"
#include "content/views/ReplyStyle.h"
#include "content/views/SpokenParts.h"

#include <QtCore/QPointer>
#include <QtQuick/QQuickItem>

namespace korvo::content {

class DiffPart;

// The lines of a diff, a few or 20,000: only those in sight are laid out. It scrolls by itself where it is lower than its
// lines, and keeps the header of the hunk in sight.
class DiffText : public QQuickItem, public SpokenParts {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString text READ text WRITE setText NOTIFY textChanged)
    Q_PROPERTY(korvo::content::ReplyStyle* style READ style WRITE setStyle NOTIFY styleChanged)
    Q_PROPERTY(int added READ added NOTIFY readingChanged)
    Q_PROPERTY(int removed READ removed NOTIFY readingChanged)
    Q_PROPERTY(QStringList files READ files NOTIFY readingChanged)
    Q_PROPERTY(double contentHeight READ contentHeight NOTIFY readingChanged)
    Q_PROPERTY(double contentY READ contentY WRITE setContentY NOTIFY contentYChanged)

public:
    explicit DiffText(QQuickItem* parent = nullptr);
    // Has to be defined where DiffPart is complete, because parts_ deletes its elements through
    // unique_ptr and this header only declares the class.
    ~DiffText() override;

    QString text() const { return text_; }
    void setText(const QString& text);
    ReplyStyle* style() const { return style_; }
    void setStyle(ReplyStyle* style);
    int added() const { return diff_ ? static_cast<int>(diff_->added) : 0; }
    int removed() const { return diff_ ? static_cast<int>(diff_->removed) : 0; }
    QStringList files() const;
    double contentHeight() const { return contentHeight_; }
    double contentY() const { return contentY_; }
    void setContentY(double y);

    int partCount() const override;
    SpokenParts::Part part(int number) const override;
    QString spokenName() const override;

    Q_INVOKABLE void copy() const; // all of it, as `git apply` takes it

Q_SIGNALS:
    void textChanged();
    void styleChanged();
    void readingChanged();
    void contentYChanged();

protected:
    void updatePolish() override;
    QSGNode* updatePaintNode(QSGNode* before, UpdatePaintNodeData*) override;
    void geometryChange(const QRectF& now, const QRectF& before) override;
    void itemChange(ItemChange change, const ItemChangeData& data) override;
    void wheelEvent(QWheelEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    void take(std::shared_ptr<const Diff> diff);
    void arrange();
    // The DiffPart pointers are borrowed from parts_, so a result mustn't outlive a change of that
    // vector.
    std::vector<std::pair<const DiffPart*, std::size_t>> inSight() const; // headers and lines

    QString text_;
    std::shared_ptr<const Diff> diff_;
    std::vector<std::unique_ptr<DiffPart>> parts_;
    // Raw pointers: clearing or destroying the vector deletes no node.
    std::vector<QSGNode*> dropped_;
    // Becomes null by itself when the style is destroyed, so it has to be checked before use.
    QPointer<ReplyStyle> style_;
    double contentHeight_ = 0, contentY_ = 0, moved_ = 0, longestLine_ = 0;
    int measures_ = 0;
    bool isRepainted_ = false;
};

} // namespace korvo::content
