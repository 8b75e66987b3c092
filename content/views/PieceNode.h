#pragma once

#include <QtCore/QPointF>
#include <QtQuick/QSGNode>

namespace korvo::content {

// To add nodes to later. The software renderer forgets where a plain QSGNode stands.
QSGNode* newLayer();

// A piece of a reply in the scene graph: what lies behind its words, what marks them, and the words.
class PieceNode : public QSGTransformNode {
public:
    // What can be moved sideways is cut off at `width`.
    explicit PieceNode(const QRectF* window);

    void place(QPointF at, double moved);
    void clearMarks() { clear(marks_); }

    QSGNode* below() { return below_; }
    QSGNode* marks() { return marks_; }
    QSGNode* above() { return above_; }

    static void clear(QSGNode* node)
    {
        while (QSGNode* child = node->firstChild())
            delete child;
    }

private:
    QSGTransformNode* content_ = this;
    QSGNode *below_, *marks_, *above_;
    QPointF at_;
    double moved_ = 0;
};

} // namespace korvo::content
