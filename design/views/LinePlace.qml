import QtQuick
import Korvo.Models
import Korvo.Design

// Which of several waiting requests this one is.
Row {
    id: line

    property int position: 1
    property int count: 1
    property color tint: Theme.poppy

    Accessible.role: Accessible.StaticText
    Accessible.name: Texts.placeWaiting(position.toString(), count)
    spacing: 4
    Repeater {
        model: Math.min(5, Math.max(1, line.count))
        Surface {
            required property int index
            anchors.verticalCenter: parent.verticalCenter
            width: 5; height: 5; radius: 2.5
            color: Theme.faint(line.tint, index + 1 === line.position ? 1 : 0.28)
        }
    }
    Digits { role: "tagMedium"; text: Texts.placeInLine(line.position.toString(), line.count); color: Theme.mutedOnWash; Accessible.ignored: true }
}
