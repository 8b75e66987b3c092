pragma Singleton
import QtQuick
import Korvo.Content
import Korvo.Design
import Korvo.Models

// How all replies look. Who knows the person's settings sets `step`, the size of their text.
ReplyStyle {
    font: Theme.type.message
    codeFont: Theme.type.code
    ink: Theme.ink
    muted: Theme.muted
    accent: Theme.accent
    canvas: Theme.canvas
    surface: Theme.surface
    border: Theme.border
    codeGround: Theme.codeGround
    selection: Theme.selection
    keyword: Theme.code.keyword
    string: Theme.code.string
    number: Theme.code.number
    added: Theme.code.added
    addedGround: Theme.code.addedBackground
    removed: Theme.code.removed
    removedGround: Theme.code.removedBackground
    hunkGround: Theme.code.hunkBackground
}
