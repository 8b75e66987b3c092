#pragma once

#include "design/shown/ShownRows.h"

#include <QtCore/QElapsedTimer>
#include <QtCore/QTimer>
#include <QtCore/QVariantMap>
#include <QtQuick/QQuickItem>

namespace korvo::views {

// Thousands of rows of very different heights, of which only those near the visible part exist as items.
//
//     ThreadView {
//         rows: thread.rows
//         delegates: ({you: youRow, agent: agentRow})   // by row.kind; each has `property var row`
//     }
//
// What the person reads stays where it is: whatever is measured, comes or grows above it, the row at the top edge keeps its
// place. At the end, the view follows the end. A row that was never shown has an estimated height, and is measured when
// there is nothing else to do. Rows are placed relative to the view, not in one tall item, whose far rows would tremble: the
// scene graph counts in 32-bit floats.
class ThreadView : public QQuickItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QAbstractItemModel* rows READ rows WRITE setRows NOTIFY rowsChanged)
    Q_PROPERTY(QVariantMap delegates MEMBER delegates_)
    Q_PROPERTY(qreal columnWidth MEMBER columnWidth_ WRITE setColumnWidth)
    Q_PROPERTY(qreal margin MEMBER margin_ WRITE setMargin) // left and right of the column at least, and above and below
    Q_PROPERTY(bool glides MEMBER glides_)                  // moves softly when it follows
    Q_PROPERTY(bool atEnd READ atEnd NOTIFY moved)
    Q_PROPERTY(int missed READ missed NOTIFY moved) // rows that came since the view left the end
    Q_PROPERTY(qreal start READ start NOTIFY moved) // of the visible part, from 0 to 1
    Q_PROPERTY(qreal share READ share NOTIFY moved)

public:
    explicit ThreadView(QQuickItem* parent = nullptr);

    QAbstractItemModel* rows() const { return rows_; }
    void setRows(QAbstractItemModel* rows);
    void setColumnWidth(qreal width);
    void setMargin(qreal margin);

    bool atEnd() const { return atEnd_; }
    int missed() const { return missed_; }
    qreal start() const { return total_ > 0 ? position_ / total_ : 0; }
    qreal share() const { return total_ > 0 ? std::min(1.0, height() / total_) : 1; }

    Q_INVOKABLE void scrollBy(qreal distance);
    Q_INVOKABLE void scrollTo(qreal start);
    Q_INVOKABLE void scrollToEnd();
    Q_INVOKABLE void show(const QString& id); // the row, a little below the top edge
    Q_INVOKABLE qreal yOf(const QString& id) const; // in the view, whether it's seen or not; NaN without such a row

Q_SIGNALS:
    void rowsChanged();
    void moved();
    void startNears(); // less than a screen is left above

protected:
    void updatePolish() override;
    void componentComplete() override;
    void geometryChange(const QRectF& now, const QRectF& before) override;
    void itemChange(ItemChange change, const ItemChangeData& data) override;
    void wheelEvent(QWheelEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    struct Measured {
        float height = 0;
        bool isKnown = false;
    };
    struct Mounted {
        QQuickItem* item;
        QString kind;
    };

    void insertRows(int first, int count);
    void removeRows(int first, int count);
    void forgetHeights();
    Measured estimate(int place) const;
    int rowAt(double y) const;
    double end() const { return std::max(0.0, total_ - height()); }
    qreal rowWidth() const { return std::max(0.0, std::min(columnWidth_, width() - 2 * margin_)); }

    void computeOffsets();
    bool mountAndMeasure(int first, int last);
    QQuickItem* mount(int place);
    void unmount(int place);
    bool isHeld(const QQuickItem* item) const;
    void place(double position);
    void moveOn();
    void measureNext();

    ShownRows* rows_ = nullptr;
    QVariantMap delegates_;
    qreal columnWidth_ = 620, margin_ = 28;
    bool glides_ = true;

    std::vector<Measured> heights_;
    std::vector<double> offsets_; // one more than heights
    std::map<int, Mounted> mounted_;
    std::multimap<QString, QQuickItem*> unused_;

    int topRow_ = 0;    // what stays in place: this row's top edge
    double topGap_ = 0; // lies so far above the view's
    bool atEnd_ = true;
    int missed_ = 0;
    double position_ = 0, total_ = 0;
    double toGo_ = 0;   // that the wheel has asked for
    double behind_ = 0; // the end, which is followed softly
    bool isPlaced_ = false;
    QElapsedTimer frame_;
    QTimer idle_;
};

} // namespace korvo::views
