/*
 * Keeps a range together with the reply it counts in, and cuts out the text when asked.
 */
#include "content/views/TextSelection.h"

#include "content/views/Copying.h"

namespace korvo::content {

QString TextSelection::text() const
{
    return QString::fromStdString(textOf(range_, reply_));
}

void TextSelection::select(const QString& owner, const Reply& reply, const Range& range)
{
    // Setting the same again emits nothing.
    if (owner == owner_ && range == range_ && reply == reply_)
        return;
    owner_ = owner;
    reply_ = reply;
    range_ = range;
    Q_EMIT changed();
}

void TextSelection::clear()
{
    select({}, {}, {});
}

void TextSelection::copy() const
{
    // An empty selection leaves the clipboard as it is.
    if (!isEmpty())
        copyText(textOf(range_, reply_));
}

} // namespace korvo::content
