/*
 * Gives QML the clipboard's files, pictures and text, and can put a text there for a limited time.
 * Such a text is remembered in secret_, so that it's removed later only if it's still there.
 */
#include "design/views/Clipboard.h"

#include <QtCore/QMimeData>
#include <QtCore/QTimer>
#include <QtGui/QClipboard>
#include <QtGui/QGuiApplication>

#include <algorithm>

namespace korvo::views {

QList<QUrl> Clipboard::files() const
{
    const QMimeData* const content = QGuiApplication::clipboard()->mimeData();
    const QList<QUrl> urls = content ? content->urls() : QList<QUrl>();
    // One address that isn't a local file makes the whole list empty.
    return std::ranges::all_of(urls, &QUrl::isLocalFile) ? urls : QList<QUrl>();
}

bool Clipboard::hasPicture() const
{
    const QMimeData* const content = QGuiApplication::clipboard()->mimeData();
    // Content that has text as well as an image doesn't count as a picture.
    return content && content->hasImage() && !content->hasText();
}

QString Clipboard::text() const { return QGuiApplication::clipboard()->text(); }

void Clipboard::copy(const QString& text) { QGuiApplication::clipboard()->setText(text); }

void Clipboard::copyForAWhile(const QString& text, int seconds)
{
    auto* const content = new QMimeData;
    content->setText(text);
    // Clipboard managers that know this hint keep the text out of their history.
    content->setData("x-kde-passwordManagerHint", "secret");
    // The clipboard owns the content from here on.
    QGuiApplication::clipboard()->setMimeData(content);
    secret_ = text;
    QTimer::singleShot(std::max(0, seconds) * 1000, this, [this, text] {
        // If another text was copied for a while since, that one has its own timer, and this one
        // leaves it alone.
        if (secret_ == text)
            takeAway();
    });
    connect(qApp, &QCoreApplication::aboutToQuit, this, &Clipboard::takeAway, Qt::UniqueConnection);
}

void Clipboard::takeAway()
{
    // Whatever the user has copied in the meantime stays.
    if (!secret_.isEmpty() && text() == secret_)
        QGuiApplication::clipboard()->clear();
    secret_.clear();
}

} // namespace korvo::views
