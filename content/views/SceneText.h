#pragma once

#include <QtCore/QRectF>
#include <QtGui/QColor>
#include <QtGui/QGlyphRun>

#include <vector>

class QQuickItem;
class QSGNode;
class QTextLine;

namespace korvo::content {

// Puts glyphs and rectangles into the scene graph: as few nodes as there are faces and colours, and the same on every
// renderer. It does so when it goes. Between grounds and glyphs there is room for marks.
class SceneText {
public:
    SceneText(QSGNode* below, QSGNode* above, QQuickItem* item) : below_(below), above_(above), item_(item) {}
    ~SceneText();
    SceneText(const SceneText&) = delete;

    void addGlyphs(QPointF at, const QTextLine& line, int from, int to, const QColor& color);
    void addRectangle(const QRectF& area, const QColor& color) { rectangles_.push_back({area, color, 0}); }
    void addGround(const QRectF& area, const QColor& color, double radius) { grounds_.push_back({area, color, radius}); }

private:
    struct Rectangle {
        QRectF area;
        QColor color;
        double radius;
    };
    struct Glyphs {
        QRawFont font;
        QColor color;
        QList<quint32> indexes;
        QList<QPointF> positions;
    };

    QSGNode* below_; // gets the grounds
    QSGNode* above_; // gets the glyphs
    QQuickItem* item_;
    std::vector<Rectangle> grounds_, rectangles_;
    std::vector<Glyphs> glyphs_;
};

double pixelsOf(const QQuickItem& item); // of the screen for one of the item's
void addRectangle(QSGNode* into, QQuickItem* item, const QRectF& area, const QColor& color, double radius = 0,
                  const QColor& edge = {});
void addImage(QSGNode* into, QQuickItem* item, const QImage& image, double pixels); // so many of its pixels make one
void addFade(QSGNode* into, QQuickItem* item, const QRectF& area, const QColor& color); // from nothing, to the right

} // namespace korvo::content
