import QtQuick
import Korvo.Models
import Korvo.Design

// Where something will happen, and the way to change it. `warns`: it isn't there right now.
Surface {
    id: chip

    property string icon
    property string text
    property string hint: text
    property bool warns: false
    property bool opens: true      // a menu
    property bool opened: false
    property bool hovered: pointer.containsMouse
    signal clicked

    Accessible.role: opens ? Accessible.ButtonMenu : Accessible.StaticText
    Accessible.name: hint
    Accessible.onPressAction: if (opens) clicked()
    Keys.onReturnPressed: if (opens) clicked()
    Keys.onSpacePressed: if (opens) clicked()
    activeFocusOnTab: opens
    implicitWidth: Math.min(label.implicitWidth + others, 220 * Theme.textScale)
    implicitHeight: Math.max(32, label.implicitHeight + 14)
    radius: height / 2
    color: warns ? Theme.faint(Theme.poppy, 0.18) : opened ? Theme.pressed : hovered && opens ? Theme.hover
         : Theme.dark ? Theme.faint(Theme.ink, 0.06) : Theme.surface
    edge: warns ? "transparent" : Theme.edge
    edgeWidth: Theme.edgeWidth
    ring: activeFocus ? Theme.faint(Theme.accent, 0.5) : "transparent"

    readonly property real others: 24 + (icon ? 15 * Theme.textScale + 6 : 0) + (opens ? 10 * Theme.textScale + 6 : 0)

    Row {
        anchors.centerIn: parent
        spacing: 6
        Icon { anchors.verticalCenter: parent.verticalCenter; visible: chip.icon; name: chip.icon; size: 15 * Theme.textScale; color: chip.warns ? Theme.warning : Theme.mutedOnWash }
        Label {
            id: label
            anchors.verticalCenter: parent.verticalCenter
            width: Math.min(implicitWidth, Math.max(0, chip.width - chip.others))
            role: "rowMedium"
            elide: Text.ElideMiddle
            text: chip.text
            color: chip.warns ? Theme.poppyShades.words : Theme.ink
            Accessible.ignored: true
        }
        Icon { anchors.verticalCenter: parent.verticalCenter; visible: chip.opens; name: "caret-down"; size: 10 * Theme.textScale; weight: "bold"; color: chip.warns ? Theme.warning : Theme.mutedOnWash }
    }
    MouseArea { id: pointer; anchors.fill: parent; enabled: chip.opens; hoverEnabled: true; onClicked: chip.clicked() }
}
