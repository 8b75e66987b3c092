/*
 * Builds a subtree of three layers, drawn in the order below, marks, above, and moves it about.
 * With a window the layers hang under a clip node, which stays in place while they slide behind
 * it.
 */
#include "content/views/PieceNode.h"

#include <QtGui/QMatrix4x4>
#include <QtQuick/private/qquickclipnode_p.h>

namespace korvo::content {

QSGNode* newLayer()
{
    return new QSGTransformNode;
}

PieceNode::PieceNode(const QRectF* window)
{
    if (window) {
        auto* clip = new QQuickDefaultClipNode(*window);
        clip->update();
        appendChildNode(clip);
        clip->appendChildNode(content_ = new QSGTransformNode);
    }
    for (QSGNode** layer : {&below_, &marks_, &above_})
        content_->appendChildNode(*layer = newLayer());
}

void PieceNode::place(QPointF at, double moved)
{
    const auto move = [](QSGTransformNode* node, double x, double y) {
        QMatrix4x4 matrix;
        matrix.translate(static_cast<float>(x), static_cast<float>(y));
        node->setMatrix(matrix);
    };
    if (at != at_)
        move(this, at.x(), at.y());
    // Without a window content_ is this node itself, so `moved` has to stay 0 there.
    if (moved != moved_)
        move(content_, -moved, 0);
    at_ = at;
    moved_ = moved;
}

} // namespace korvo::content
