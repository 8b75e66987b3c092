import QtQuick
import Korvo.Models
import Korvo.Design

// Places where messages will stand. A conversation that is there within 0.18 seconds never shows them.
Item {
    id: skeleton

    property bool due: false

    Accessible.role: Accessible.StaticText
    Accessible.name: Texts.loadingConversation
    opacity: due ? 0.775 + 0.225 * (beat.seconds && Theme.loops ? Math.cos(Math.PI * beat.seconds / 1.2) : 1) : 0
    Timer { interval: 180; running: skeleton.visible && !skeleton.due; onTriggered: skeleton.due = true }
    Beat { id: beat; rate: 15; running: Theme.loops && skeleton.due }

    Column {
        anchors { bottom: parent.bottom; bottomMargin: 16; horizontalCenter: parent.horizontalCenter }
        width: Math.min(Theme.reading, parent.width - 32)
        spacing: 12
        Repeater {
            model: [[true, 2, 0.55], [false, 3, 0.72], [false, 1.4, 0.42], [true, 2, 0.4]] // own, lines, part of the width
            Surface {
                required property var modelData
                x: modelData[0] ? parent.width - width : 0
                width: Math.round(parent.width * modelData[2])
                height: Math.round(modelData[1] * 22)
                radius: Theme.radius.bubble
                color: Theme.surface
            }
        }
    }
}
