import QtQuick
import Korvo.Models
import Korvo.Design

// A shortcut as its keys.
Row {
    id: row

    property var keys
    property bool prominent: false

    Accessible.role: Accessible.StaticText
    Accessible.name: keys ? keys.join(" ") : ""
    spacing: 2
    Repeater {
        model: row.keys
        Surface {
            id: cap
            required property string modelData
            width: Math.max(height, word.implicitWidth + 10)
            height: Math.max(22, word.implicitHeight + 6)
            radius: Theme.radius.small
            color: row.prominent ? Theme.accent : Theme.surface
            edge: Theme.edge
            edgeWidth: Theme.edgeWidth
            Label { id: word; anchors.centerIn: parent; role: "lineMedium"; text: cap.modelData; color: row.prominent ? Theme.overAccent : Theme.ink; Accessible.ignored: true }
        }
    }
}
