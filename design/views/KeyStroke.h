#pragma once

#include <QtCore/QVariant>

class QKeyEvent;

namespace korvo::views {

// A key press as views see it:
//
//     { key: "k", control: true, alt: false, shift: false, super: false, caps: ["Ctrl", "K"] }
//
// where `key` is a letter or one of return, esc, delete, fwddelete, tab, space, up, down, left, right, home, end, pageup,
// pagedown and f1 to f12. Nothing, for a modifier alone.
QVariantMap strokeOf(const QKeyEvent& press);

} // namespace korvo::views
