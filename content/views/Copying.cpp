/*
 * Puts UTF-8 text on the clipboard, or offers it as the current selection.
 */
#include "content/views/Copying.h"

#include "design/views/Clipboard.h"

#include <QtGui/QClipboard>
#include <QtGui/QGuiApplication>

namespace korvo::content {
namespace {

QString toText(std::string_view text) { return QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size())); }

} // namespace

void copyText(std::string_view text)
{
    views::Clipboard().copy(toText(text));
}

void offerSelection(std::string_view text)
{
    // Where the platform has no separate selection, nothing happens, and what the user copied
    // before stays on the clipboard.
    if (QClipboard* clipboard = QGuiApplication::clipboard(); clipboard->supportsSelection())
        clipboard->setText(toText(text), QClipboard::Selection);
}

} // namespace korvo::content
