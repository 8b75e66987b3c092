import QtQuick
import Korvo.Models
import Korvo.Design

// A command's shortcut. A click asks to listen for a new one; while it listens it takes every key press of the app. What a
// press means is its user's to say: Escape leaves the old one, Delete clears it.
Surface {
    id: recorder

    property var keys: []          // as they stand on their caps
    property string command
    property bool listening: false
    property bool hovered: pointer.containsMouse
    signal started
    signal caught(var stroke)      // KeyCatcher has its parts

    Accessible.role: Accessible.Button
    Accessible.name: Texts.shortcutFor(command)
    Accessible.description: listening ? Texts.listeningForShortcut : (keys.length ? keys.join(" ") : Texts.noShortcut) + ". " + Texts.recordsShortcut
    Accessible.onPressAction: started()
    Keys.onReturnPressed: started()
    Keys.onSpacePressed: started()
    activeFocusOnTab: true
    implicitWidth: (listening || !keys.length ? word.width + 16 : caps.width) + 4
    implicitHeight: Math.max(26, word.height + 10)
    radius: 8
    color: hovered && !listening ? Theme.hover : "transparent"
    edge: listening ? Theme.accent : "transparent"
    edgeWidth: 2
    ring: activeFocus && !listening ? Theme.faint(Theme.accent, 0.5) : "transparent"

    KeyCatcher { active: recorder.listening && recorder.visible; onCaught: stroke => recorder.caught(stroke) }
    KeyCaps { id: caps; anchors.centerIn: parent; visible: !recorder.listening && recorder.keys.length; keys: recorder.keys }
    Label {
        id: word
        anchors.centerIn: parent
        visible: recorder.listening || !recorder.keys.length
        role: "lineMedium"
        text: recorder.listening ? Texts.typeShortcut : Texts.noShortcut
        color: recorder.listening ? Theme.accent : Theme.muted
        Accessible.ignored: true
    }
    MouseArea { id: pointer; anchors.fill: parent; hoverEnabled: true; onClicked: recorder.started() }
}
