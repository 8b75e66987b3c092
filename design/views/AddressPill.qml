import QtQuick
import Korvo.Models
import Korvo.Design

// Where a preview comes from, floating over it: the address, its computer, and whether something listens there. `live`:
// undefined where nobody knows.
Surface {
    id: pill

    property string address
    property string place
    property var live

    Accessible.role: Accessible.StaticText
    Accessible.name: live === undefined ? address + ", " + place : live ? Texts.addressListening(address, place) : Texts.addressNotListening(address, place)
    implicitWidth: parts.width + 32
    implicitHeight: Math.max(38, parts.height + 8)
    radius: height / 2
    color: Theme.dark ? Theme.groupedRowRaised : Theme.canvas
    edge: Theme.edge
    edgeWidth: Theme.edgeWidth
    lift: 1
    Row {
        id: parts
        anchors.centerIn: parent
        spacing: 8
        Breath { anchors.verticalCenter: parent.verticalCenter; visible: pill.live !== undefined; breathes: false; color: pill.live ? Theme.accent : Theme.muted }
        Column {
            Label { width: Math.min(implicitWidth, 320 * Theme.textScale); role: "codeSmall"; font.weight: Font.DemiBold; elide: Text.ElideMiddle; text: pill.address; Accessible.ignored: true }
            Label { width: Math.min(implicitWidth, 320 * Theme.textScale); role: "fine"; elide: Text.ElideMiddle; text: pill.place; color: Theme.muted; Accessible.ignored: true }
        }
    }
}
