import QtQuick
import Korvo.Models
import Korvo.Design

// Floats over a conversation and leads to another place in it.
Surface {
    id: pill

    property string text
    property string icon: "arrow-down"
    property bool waiting: false // something there needs the person
    signal clicked

    Accessible.role: Accessible.Button
    Accessible.name: text
    Accessible.onPressAction: clicked()
    Keys.onReturnPressed: clicked()
    Keys.onSpacePressed: clicked()
    activeFocusOnTab: true
    implicitWidth: words.width + 28
    implicitHeight: Math.max(34, words.height + 14)
    radius: height / 2
    color: Theme.mix(Theme.dark ? Theme.groupedRowRaised : Theme.canvas, waiting ? Theme.poppy : Theme.ink, waiting ? 0.14 : pointer.containsPress ? 0.14 : pointer.containsMouse ? 0.06 : 0)
    edge: Theme.edge
    edgeWidth: Theme.edgeWidth
    ring: activeFocus ? Theme.faint(Theme.accent, 0.5) : "transparent"
    lift: 1
    Row {
        id: words
        anchors.centerIn: parent
        spacing: 6
        Icon { anchors.verticalCenter: parent.verticalCenter; name: pill.icon; weight: "bold"; size: 12 * Theme.textScale; color: pill.waiting ? Theme.warning : Theme.ink }
        Label { role: "lineStrong"; text: pill.text; color: pill.waiting ? Theme.warning : Theme.ink; Accessible.ignored: true }
    }
    MouseArea { id: pointer; anchors.fill: parent; hoverEnabled: true; onClicked: pill.clicked() }
}
