import QtQuick
import Korvo.Models
import Korvo.Design

// A guided page's facts: [name, value].
Surface {
    id: card

    property var rows: []

    implicitHeight: column.height
    radius: 20
    edge: Theme.edge
    edgeWidth: Theme.edgeWidth
    Column {
        id: column
        width: parent.width
        Repeater {
            model: card.rows
            Item {
                id: row
                required property var modelData
                required property int index
                width: column.width
                height: Math.max(42, name.height + 20)
                Accessible.role: Accessible.StaticText
                Accessible.name: modelData.join(", ")
                Line { visible: row.index > 0; side: "top" }
                Label { id: name; x: 16; anchors.verticalCenter: parent.verticalCenter; width: Math.min(implicitWidth, parent.width * 0.6 - 16); elide: Text.ElideRight; text: row.modelData[0]; Accessible.ignored: true }
                Label { anchors { left: name.right; leftMargin: 12; right: parent.right; rightMargin: 16; verticalCenter: parent.verticalCenter } horizontalAlignment: Text.AlignRight; elide: Text.ElideMiddle; text: row.modelData[1]; color: Theme.muted; Accessible.ignored: true }
            }
        }
    }
}
