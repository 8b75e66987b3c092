/*
 * Turns laid-out text, rectangles, pictures and fades into scene graph nodes. SceneText gathers
 * while it lives and makes its nodes in the destructor, whereas the free functions append theirs
 * at once. Nodes belong to the parent they are appended to, and siblings are drawn in the order of
 * appending. All of this has to happen while the scene graph may be changed, as in
 * `updatePaintNode`.
 */
#include "content/views/SceneText.h"

#include <QtGui/QTextLayout>
#include <QtQuick/QQuickWindow>
#include <QtQuick/QSGImageNode>

// Qt draws text only through its own items up to 6.6. These are the two classes behind them.
#include <QtQuick/private/qquickitem_p.h>
#include <QtQuick/private/qquicktextnode_p.h>

namespace korvo::content {

void SceneText::addGlyphs(QPointF at, const QTextLine& line, int from, int to, const QColor& color)
{
    // The end `to` is not included. Positions count from the layout's origin, so `at` is added
    // before runs of several layouts are merged: (12, 10) in a layout at (0, 40) becomes (12, 50).
    for (const QGlyphRun& run : line.glyphRuns(from, to - from)) {
        auto same = std::ranges::find_if(glyphs_, [&](const Glyphs& glyphs) {
            return glyphs.color == color && glyphs.font == run.rawFont();
        });
        if (same == glyphs_.end())
            same = glyphs_.insert(same, {run.rawFont(), color, {}, {}});
        same->indexes += run.glyphIndexes();
        for (const QPointF& position : run.positions())
            same->positions.push_back(position + at);
    }
}

double pixelsOf(const QQuickItem& item)
{
    return item.window() ? item.window()->effectiveDevicePixelRatio() : 1;
}

void addRectangle(QSGNode* into, QQuickItem* item, const QRectF& area, const QColor& color, double radius, const QColor& edge)
{
    QSGInternalRectangleNode* node =
        QQuickItemPrivate::get(item)->sceneGraphContext()->createInternalRectangleNode(area, color);
    node->setRadius(radius);
    node->setAntialiasing(radius > 0);
    if (edge.isValid()) {
        node->setPenColor(edge);
        node->setPenWidth(1);
    }
    // Builds the geometry from what was set above, so it comes after the setters.
    node->update();
    into->appendChildNode(node);
}

void addImage(QSGNode* into, QQuickItem* item, const QImage& image, double pixels)
{
    QSGImageNode* node = item->window()->createImageNode();
    node->setTexture(item->window()->createTextureFromImage(image));
    node->setOwnsTexture(true);
    // An image 300 pixels wide covers 150 units when `pixels` is 2.
    node->setRect({{0, 0}, QSizeF(image.size()) / pixels});
    node->setFiltering(QSGTexture::Linear);
    into->appendChildNode(node);
}

void addFade(QSGNode* into, QQuickItem* item, const QRectF& area, const QColor& color)
{
    QSGInternalRectangleNode* node =
        QQuickItemPrivate::get(item)->sceneGraphContext()->createInternalRectangleNode(area, color);
    // The same colour without alpha, since transparent black would darken the middle of the fade.
    QColor nothing = color;
    nothing.setAlpha(0);
    node->setGradientStops({{0, nothing}, {1, color}});
    node->setGradientVertical(false);
    node->update();
    into->appendChildNode(node);
}

SceneText::~SceneText()
{
    // The full name is needed because the member `addRectangle` hides the free function.
    for (const Rectangle& ground : grounds_)
        korvo::content::addRectangle(below_, item_, ground.area, ground.color, ground.radius);
    // Appended before the text, so these lie behind the glyphs.
    for (const Rectangle& rectangle : rectangles_)
        korvo::content::addRectangle(above_, item_, rectangle.area, rectangle.color);
    if (glyphs_.empty())
        return;
    auto* text = new QQuickTextNode(item_);
    text->setUseNativeRenderer(QQuickWindow::textRenderType() == QQuickWindow::NativeTextRendering);
    for (const Glyphs& glyphs : glyphs_) {
        QGlyphRun run;
        run.setRawFont(glyphs.font);
        run.setGlyphIndexes(glyphs.indexes);
        run.setPositions(glyphs.positions);
        // No offset here, as the positions already contain it.
        text->addGlyphs({}, run, glyphs.color);
    }
    above_->appendChildNode(text);
}

} // namespace korvo::content
