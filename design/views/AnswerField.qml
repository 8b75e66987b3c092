import QtQuick
import Korvo.Models
import Korvo.Design

// An answer in the person's own words; it grows to six lines.
Surface {
    id: box

    property alias text: field.text
    property alias field: field
    property string placeholder
    property bool focused: field.edit.activeFocus
    signal pressed(var event)

    implicitHeight: field.implicitHeight + 18
    radius: Theme.radius.medium
    color: Theme.dark ? Theme.faint(Theme.ink, 0.05) : Theme.canvas
    edge: focused ? Theme.accent : Theme.edge
    edgeWidth: 1
    ring: focused ? Theme.faint(Theme.accent, 0.25) : "transparent"

    MessageField {
        id: field
        x: 12
        y: 9
        width: parent.width - 24
        height: implicitHeight
        placeholder: box.placeholder
        onPressed: event => box.pressed(event)
    }
}
