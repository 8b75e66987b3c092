import QtQuick
import Korvo.Models
import Korvo.Design

// A guided page's button. `look`: primary (ink), secondary, destructive. While it works it shows so and takes no clicks.
Item {
    id: capsule

    property string text
    property string icon
    property string look: "primary"
    property bool working: false
    property bool hovered: pointer.containsMouse
    property bool pressed: pointer.containsPress
    readonly property color words: look === "primary" ? Theme.canvas : look === "secondary" ? Theme.ink : "#FFFFFF"
    readonly property color ground: look === "primary" ? Theme.ink : look === "secondary" ? (Theme.dark ? Theme.groupedRowRaised : Theme.surface) : Theme.destructiveFill
    property real wash: pressed ? 0.16 : hovered && !working ? 0.08 : 0
    signal clicked

    function act(event) {
        event.accepted = true
        if (!working && !event.isAutoRepeat)
            clicked()
    }

    Accessible.role: Accessible.Button
    Accessible.name: text
    Accessible.description: working ? Texts.working : ""
    Accessible.onPressAction: if (!working) clicked()
    Keys.onReturnPressed: event => act(event)
    Keys.onSpacePressed: event => act(event)
    activeFocusOnTab: true
    implicitWidth: parts.width + 40
    implicitHeight: Math.max(34, parts.height + 14)
    opacity: enabled || working ? 1 : Theme.dimmed(0.4)
    Behavior on wash { enabled: !capsule.pressed; NumberAnimation { duration: Theme.motion.hover } }

    Surface {
        anchors { fill: parent; margins: capsule.pressed && !Theme.calm ? 1 : 0 }
        radius: height / 2
        color: Qt.tint(capsule.ground, Theme.faint(capsule.words, capsule.wash))
        edge: capsule.look === "secondary" ? Theme.edge : "transparent"
        edgeWidth: Theme.edgeWidth
        ring: capsule.activeFocus ? Theme.faint(Theme.accent, 0.5) : "transparent"
    }
    Row {
        id: parts
        anchors.centerIn: parent
        spacing: 8
        Arc {
            anchors.verticalCenter: parent.verticalCenter
            visible: capsule.working
            width: 12
            height: 12
            thickness: 1.75
            start: 360 * beat.seconds
            sweep: 270
            color: capsule.words
            Beat { id: beat; running: Theme.loops && capsule.working }
        }
        Icon { anchors.verticalCenter: parent.verticalCenter; visible: capsule.icon && !capsule.working; name: capsule.icon; size: 15 * Theme.textScale; weight: "bold"; color: capsule.words }
        Label { role: "rowStrong"; text: capsule.text; color: capsule.words; Accessible.ignored: true }
    }
    MouseArea { id: pointer; anchors.fill: parent; enabled: !capsule.working; hoverEnabled: true; onClicked: capsule.clicked() }
}
