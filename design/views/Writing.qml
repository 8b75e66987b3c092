import QtQuick
import Korvo.Models

// The text of a field with one line, without any ground: fields put it on theirs.
TextInput {
    id: input

    property string role: "row"
    property string placeholder
    property string hint: placeholder
    readonly property font look: Theme.type[role]

    Accessible.role: Accessible.EditableText
    Accessible.name: hint
    activeFocusOnTab: true
    verticalAlignment: Text.AlignVCenter
    clip: true
    selectByMouse: true
    color: Theme.ink
    selectionColor: Theme.selection
    selectedTextColor: Theme.ink
    font { family: look.family; pixelSize: look.pixelSize; weight: look.weight }
    cursorDelegate: Caret { owner: input }
    Keys.onMenuPressed: menu.open()

    TextMenu { id: menu; edit: input }
    Label {
        anchors { fill: parent; leftMargin: 0 }
        visible: !input.text && !input.preeditText
        role: input.role
        verticalAlignment: Text.AlignVCenter
        elide: Text.ElideRight
        text: input.placeholder
        color: Theme.muted
        Accessible.ignored: true
    }
}
