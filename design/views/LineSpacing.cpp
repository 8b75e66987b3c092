#include "design/views/LineSpacing.h"

#include <QtGui/QTextBlock>
#include <QtGui/QTextCursor>
#include <QtGui/QTextDocument>

#include <utility>

namespace korvo::views {

void LineSpacing::setDocument(QQuickTextDocument* document)
{
    if (document_ == document)
        return;
    document_ = document;
    if (document)
        connect(document->textDocument(), &QTextDocument::contentsChanged, this, [this] { apply(false); });
    apply(true);
    Q_EMIT changed();
}

void LineSpacing::setExtra(double extra)
{
    if (extra_ == extra)
        return;
    extra_ = extra;
    apply(true);
    Q_EMIT changed();
}

// What is typed takes over its paragraph's format. Only a text that is put in as a whole starts without one, and then there is
// nothing to undo either.
void LineSpacing::apply(bool always)
{
    if (!document_ || applies_)
        return;
    QTextDocument& document = *document_->textDocument();
    if (!always && document.firstBlock().blockFormat().hasProperty(QTextFormat::LineHeight))
        return;
    applies_ = true;
    const bool undoes = document.isUndoRedoEnabled();
    document.setUndoRedoEnabled(false);
    QTextBlockFormat format;
    format.setLineHeight(extra_, QTextBlockFormat::LineDistanceHeight);
    QTextCursor cursor(&document);
    cursor.select(QTextCursor::Document);
    cursor.mergeBlockFormat(format);
    document.setUndoRedoEnabled(undoes);
    applies_ = false;
}

} // namespace korvo::views
