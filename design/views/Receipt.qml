import QtQuick
import Korvo.Models
import Korvo.Design

// What became of a request, in the card's place. While `rest` is above 0 nothing has been sent, and its action takes it back.
Item {
    id: receipt

    property string icon: "check"  // x, hourglass, warning-circle, arrow-u-up-left
    property string text           // "Allowed"
    property string subject        // "npm test"
    property bool code: true       // the subject is a command or a path
    property string aside          // where and when
    property real rest: 0          // 1 to 0
    property string action
    readonly property bool near: pointed || focused // somebody has moved to the action, and is about to use it
    property bool pointed: false
    property bool focused: false
    readonly property color tint: icon === "check" ? Theme.accent : Theme.muted
    signal acted

    // For whoever has used a key on what stood here: that isn't somebody who has moved there.
    function focusAction() {
        undo.forceActiveFocus()
        focused = false
    }

    Accessible.role: Accessible.StaticText
    Accessible.name: [text, subject, aside].filter(part => part).join(" ")
    implicitHeight: Math.max(24, verb.height + 6)

    Row {
        height: parent.height
        spacing: 6
        Icon { width: 14; anchors.verticalCenter: parent.verticalCenter; name: receipt.icon; size: 13; weight: "bold"; color: receipt.tint }
        Label { id: verb; anchors.verticalCenter: parent.verticalCenter; role: "line"; text: receipt.text; color: Theme.muted; Accessible.ignored: true }
        Label {
            visible: text
            anchors.baseline: verb.baseline
            width: Math.max(0, Math.min(implicitWidth, receipt.width - x - (receipt.aside ? aside.width + 6 : 0) - (receipt.action ? undo.width + 26 : 0)))
            role: receipt.code ? "codeSmall" : "lineMedium"
            elide: Text.ElideMiddle
            text: receipt.subject
            Accessible.ignored: true
        }
        Label { id: aside; visible: text; anchors.baseline: verb.baseline; role: "line"; text: receipt.aside; color: Theme.muted; Accessible.ignored: true }
        Arc { anchors.verticalCenter: parent.verticalCenter; visible: receipt.rest > 0; width: 12; height: 12; sweep: 360 * receipt.rest; color: receipt.tint; track: Theme.faint(Theme.muted, 0.3) }
        Press {
            id: undo
            visible: receipt.action
            anchors.verticalCenter: parent.verticalCenter
            look: "link"
            text: receipt.action
            onClicked: receipt.acted()
            onActiveFocusChanged: receipt.focused = activeFocus
            HoverHandler { // a pointer that merely lies where the action has appeared doesn't count
                property var first
                onHoveredChanged: {
                    first = undefined
                    if (!hovered)
                        receipt.pointed = false
                }
                onPointChanged: {
                    if (!hovered)
                        return
                    const at = point.scenePosition
                    first = first || Qt.point(at.x, at.y)
                    if (Math.abs(at.x - first.x) + Math.abs(at.y - first.y) > 1)
                        receipt.pointed = true
                }
            }
        }
    }
}
