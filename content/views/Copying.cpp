#include "content/views/Clipboard.h"

#include <QtGui/QClipboard>
#include <QtGui/QGuiApplication>

namespace korvo::content {

void copyText(std::string_view text)
{
    QGuiApplication::clipboard()->setText(QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size())));
}

void offerSelection(std::string_view text)
{
    if (QClipboard* clipboard = QGuiApplication::clipboard(); clipboard->supportsSelection())
        clipboard->setText(QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size())), QClipboard::Selection);
}

void Clipboard::copy(const QString& text) const
{
    QGuiApplication::clipboard()->setText(text);
}

} // namespace korvo::content
