#pragma once

#include "content/reply/Reply.h"
#include "content/views/LaidText.h"

namespace korvo::content {

class PieceNode;

// A block, or a part of a long one. It always has a place and a height, but only near the view a layout and nodes.
struct Piece {
    std::shared_ptr<const Block> block;
    std::uint32_t index = 0; // of the block in the reply
    Cell part;
    bool isFirst = true; // of its block
    bool isLast = true;

    double top = 0;
    double height = 0;
    double head = 0; // of code: room for its tools above a first line that reaches below them
    bool isMeasured = false; // else the height is an estimate
    std::unique_ptr<LaidText> laid;
    PieceNode* node = nullptr;
    bool isMarked = false; // the node shows a selection

    double bottom() const { return top + height; }
    QPointF inset() const; // where the text begins
    double margins() const; // above and below the text, inside the piece
    double gapAfter(const Piece& before) const;
    double estimate(double width, const ReplyStyle& style) const;
};

// A diff is shown as one, not as code.
bool isDiff(const Block& block);

// Cuts a block so that no part takes long to lay out.
std::vector<Piece> piecesOf(const std::shared_ptr<const Block>& block, std::uint32_t index);

} // namespace korvo::content
