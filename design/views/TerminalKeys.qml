import QtQuick
import Korvo.Models
import Korvo.Design

// Keys for a terminal, to press with the pointer. `keys`: [id, label, spoken, latched]; a latched one holds for the next key.
Surface {
    id: strip

    property var keys: []
    signal pressed(string id)

    Accessible.role: Accessible.ToolBar
    Accessible.name: Texts.terminalKeys
    implicitWidth: row.width + 8
    implicitHeight: row.height + 8
    radius: Theme.radius.medium
    color: Theme.dark ? Theme.groupedRowRaised : Theme.canvas
    edge: Theme.edge
    edgeWidth: Theme.edgeWidth
    lift: 1
    opacity: enabled ? 1 : Theme.dimmed(0.5)

    Flickable {
        anchors { fill: parent; margins: 4 }
        contentWidth: row.width
        clip: contentWidth > width
        boundsBehavior: Flickable.StopAtBounds
        Row {
            id: row
            spacing: 4
            Repeater {
                model: strip.keys
                Surface {
                    id: cap
                    required property var modelData
                    readonly property bool latched: !!modelData[3]
                    Accessible.role: Accessible.Button
                    Accessible.name: modelData[2]
                    Accessible.description: latched ? Texts.onForNextKey : ""
                    Accessible.checked: latched
                    Accessible.onPressAction: strip.pressed(modelData[0])
                    width: Math.max(40, word.implicitWidth + 16)
                    height: Math.max(40, word.implicitHeight + 12)
                    radius: Theme.radius.small
                    color: latched ? Theme.poppy : pointer.pressed ? Theme.mix(Theme.surface, Theme.ink, 0.14) : Theme.surface
                    Label { id: word; anchors.centerIn: parent; role: "codeSmall"; font.weight: Font.DemiBold; text: cap.modelData[1]; color: cap.latched ? Theme.overPoppy : Theme.ink; Accessible.ignored: true }
                    MouseArea { id: pointer; anchors.fill: parent; onClicked: strip.pressed(cap.modelData[0]) }
                }
            }
        }
    }
}
