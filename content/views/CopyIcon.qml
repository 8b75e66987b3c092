import QtQuick
import Korvo.Content
import Korvo.Design
import Korvo.Models

// Copies something, and says so for a moment.
Press {
    id: press

    property string label: Texts.copy
    property bool copied: false
    signal copy

    look: "ghost"
    size: Math.round(24 * Theme.textScale)
    iconSize: 14 * Theme.textScale
    icon: copied ? "check" : "copy"
    tint: copied ? Theme.accent : Theme.muted
    hint: copied ? Texts.copied : label
    onClicked: {
        copy()
        copied = true
        pause.restart()
    }

    Timer { id: pause; interval: 1500; onTriggered: press.copied = false }
}
