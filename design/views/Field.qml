import QtQuick
import Korvo.Models
import Korvo.Design

// One line to type in.
Surface {
    id: field

    property alias text: input.text
    property alias input: input
    property string placeholder
    property string hint: placeholder  // what assistive technology calls it
    property bool focused: input.activeFocus
    property bool wrong: false
    signal accepted

    implicitWidth: 260
    implicitHeight: Math.max(30, input.implicitHeight + 12)
    radius: Theme.radius.button
    color: Theme.field
    edge: wrong ? Theme.danger : focused ? Theme.accent : Theme.edge
    edgeWidth: 1
    ring: focused ? Theme.faint(wrong ? Theme.danger : Theme.accent, 0.25) : "transparent"
    opacity: enabled ? 1 : Theme.dimmed(0.45)

    Writing {
        id: input
        anchors { fill: parent; leftMargin: 10; rightMargin: 10 }
        placeholder: field.placeholder
        hint: field.hint
        onAccepted: field.accepted()
    }
}
