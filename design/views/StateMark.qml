import QtQuick
import Korvo.Models
import Korvo.Design

// What a session is doing, in 16 pixels: approval, question, failed, done, working, offline, idle (nothing).
Item {
    id: mark

    property string shows: "idle"
    readonly property real unit: Math.min(1.5, Theme.textScale) // it stands beside words
    readonly property color strong: {
        switch (shows) {
        case "approval": case "question": return Theme.poppy
        case "failed": return Theme.danger
        case "done": return Theme.accent
        case "offline": return Theme.faint(Theme.muted, 0.5)
        }
        return "transparent"
    }

    implicitWidth: 16 * unit
    implicitHeight: 16 * unit

    Surface {
        anchors.centerIn: parent
        width: 8 * mark.unit; height: width; radius: width / 2
        color: mark.strong
    }
    Surface {
        anchors.centerIn: parent
        visible: mark.shows === "question"
        width: 14 * mark.unit; height: width; radius: width / 2
        edge: mark.strong
        edgeWidth: 1.5
    }
    Arc {
        anchors.centerIn: parent
        visible: mark.shows === "working"
        width: 10.5 * mark.unit
        height: width
        start: 360 * beat.seconds
        sweep: 270
        color: Theme.faint(Theme.muted, 0.85)
        Beat { id: beat; running: Theme.loops && mark.shows === "working" }
    }
}
