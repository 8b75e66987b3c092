import QtQuick
import Korvo.Models

// Where the next letter will stand. It blinks a few times after it has moved, and then rests: a waiting window draws nothing.
Rectangle {
    id: caret

    required property Item owner // the TextInput or TextEdit
    property int blinks: 0

    visible: owner.activeFocus
    width: 1.5
    color: Theme.accent
    opacity: blinks % 2 ? 0 : 1
    onXChanged: blinks = 0
    onYChanged: blinks = 0
    onVisibleChanged: blinks = 0

    Timer {
        interval: 530
        repeat: true
        running: caret.visible && caret.blinks < 20 && caret.Window.active
        onTriggered: ++caret.blinks
    }
}
