import QtQuick
import Korvo.Content
import Korvo.Design
import Korvo.Models

// What is to be said of the agent itself: a quiet line, or a card where the work has stopped and needs the person.
RowFrame {
    id: status

    readonly property bool isCard: row ? row.needsPerson : false
    readonly property color tint: isCard ? Theme.danger : Theme.muted

    Surface {
        width: parent.width
        height: words.height + (status.isCard ? 20 : 8)
        radius: Theme.radius.medium
        color: status.isCard ? Theme.canvas : "transparent"
        edge: status.isCard ? Theme.edge : "transparent"
        edgeWidth: Theme.edgeWidth
        Accessible.role: Accessible.StaticText
        Accessible.name: words.text

        Icon {
            id: sign
            x: status.isCard ? 12 : words.x - width - 6
            y: words.y + (words.firstLine - height) / 2
            name: status.row ? status.row.statusIcon : ""
            size: (status.isCard ? 16 : 13) * Theme.textScale
            color: status.tint
        }
        Label {
            id: words
            readonly property real firstLine: lineCount ? height / lineCount : height
            x: status.isCard ? 20 + sign.width : (parent.width - width + sign.width + 6) / 2
            anchors.verticalCenter: parent.verticalCenter
            width: Math.min(implicitWidth, parent.width - (status.isCard ? 32 : 12) - sign.width)
            role: status.isCard ? "row" : "line"
            wrapMode: Text.Wrap
            color: status.isCard ? Theme.ink : Theme.muted
            text: status.row ? status.row.status : ""
        }
        TapHandler {
            acceptedButtons: Qt.RightButton
            onTapped: point => menu.createObject(status, {at: point.position, owner: status, message: words.text, time: status.row.time})
        }
    }
    Component { id: menu; CopyMenu {} }
}
