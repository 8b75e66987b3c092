import QtQuick
import Korvo.Models

// One step of an agent's work; a click shows all of it.
Item {
    id: step

    property string kind: "other" // read, search, edit, command, fetch, think, other
    property string verb
    property string target
    property string note
    property int added
    property int removed
    property bool hasFailed: false
    property string title: target // what the pointer is told
    signal opened

    readonly property var icons: ({read: "file-text", search: "magnifying-glass", edit: "pencil-simple", command: "terminal-window",
                                   fetch: "globe", think: "sparkle", other: "wrench"})
    readonly property bool isCounted: kind === "edit" && added + removed > 0

    Accessible.role: Accessible.Button
    Accessible.name: [verb, target, isCounted ? Texts.linesChanged(added, removed) : note].filter(word => word).join(" ")
    Accessible.description: Texts.opensStep
    Accessible.onPressAction: opened()
    Keys.onReturnPressed: opened()
    Keys.onSpacePressed: opened()
    activeFocusOnTab: true
    implicitHeight: Math.round(24 * Theme.textScale)

    Surface {
        x: -6
        width: parent.width + 12
        height: parent.height
        radius: Theme.radius.small
        color: pointer.containsMouse ? Theme.hover : "transparent"
        ring: step.activeFocus ? Theme.faint(Theme.accent, 0.5) : "transparent"
        Behavior on color { ColorAnimation { duration: Theme.motion.hover } }
    }
    Icon {
        anchors.verticalCenter: parent.verticalCenter
        name: step.icons[step.kind] ?? "wrench"
        size: 14
        color: step.hasFailed ? Theme.danger : Theme.muted
    }
    Label { id: verb; x: 22; anchors.verticalCenter: parent.verticalCenter; role: "lineMedium"; text: step.verb }
    Label {
        anchors { left: verb.right; leftMargin: 7; baseline: verb.baseline }
        width: Math.max(0, (end.visible ? end.x : counts.visible ? counts.x : step.width) - x - 8)
        role: "codeSmall"
        elide: Text.ElideMiddle
        text: step.target
        color: Theme.muted
    }
    Label {
        id: end
        anchors { right: parent.right; baseline: verb.baseline }
        visible: !step.isCounted && step.note
        role: "line"
        text: step.note
        color: step.hasFailed ? Theme.danger : Theme.muted
    }
    Changes {
        id: counts
        anchors { right: parent.right; verticalCenter: parent.verticalCenter }
        visible: step.isCounted
        role: "line"
        added: step.added
        removed: step.removed
    }
    MouseArea { id: pointer; anchors.fill: parent; hoverEnabled: true; onClicked: step.opened() }
}
