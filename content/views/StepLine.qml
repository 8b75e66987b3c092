import QtQuick
import Korvo.Content
import Korvo.Design
import Korvo.Models

// One step of an agent's work; a click shows all of it.
Item {
    id: line

    required property var step // Step (content/steps/Step.h)
    signal opened

    readonly property var icons: ({read: "file-text", search: "magnifying-glass", edit: "pencil-simple", command: "terminal-window",
                                   fetch: "globe", think: "sparkle", other: "wrench"})
    readonly property bool isCounted: step.kind === "edit" && step.added + step.removed > 0

    Accessible.role: Accessible.Button
    Accessible.name: [step.verb, step.target, isCounted ? Texts.linesChanged(step.added, step.removed) : step.note].filter(word => word).join(" ")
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
        ring: line.activeFocus ? Theme.faint(Theme.accent, 0.5) : "transparent"
        Behavior on color { ColorAnimation { duration: Theme.motion.hover } }
    }
    Icon {
        id: sign
        anchors.verticalCenter: parent.verticalCenter
        name: line.icons[line.step.kind] ?? "wrench"
        size: 14 * Theme.textScale
        color: line.step.hasFailed ? Theme.danger : Theme.muted
    }
    Label { id: verb; x: 8 + sign.size; anchors.verticalCenter: parent.verticalCenter; role: "lineMedium"; text: line.step.verb }
    Label {
        anchors { left: verb.right; leftMargin: 7; baseline: verb.baseline }
        width: Math.max(0, (end.visible ? end.x : counts.visible ? counts.x : line.width) - x - 8)
        role: "codeSmall"
        elide: Text.ElideMiddle
        text: line.step.target
        color: Theme.muted
    }
    Label {
        id: end
        anchors { right: parent.right; baseline: verb.baseline }
        visible: !line.isCounted && line.step.note
        role: "line"
        text: line.step.note
        color: line.step.hasFailed ? Theme.danger : Theme.muted
    }
    Changes {
        id: counts
        anchors { right: parent.right; verticalCenter: parent.verticalCenter }
        visible: line.isCounted
        role: "line"
        added: line.step.added
        removed: line.step.removed
    }
    MouseArea { id: pointer; anchors.fill: parent; hoverEnabled: true; onClicked: line.opened() }
}
