import QtQuick
import Korvo.Models

// What every text field offers at a right click, and with the menu key. It stands in the text that it's for:
//
//     TextInput { id: input; TextMenu { id: menu; edit: input } Keys.onMenuPressed: menu.open() }
MouseArea {
    id: opener

    required property var edit     // a TextInput or TextEdit
    property var paste: () => edit.paste()
    readonly property bool hides: edit.echoMode !== undefined && edit.echoMode !== TextInput.Normal
    property bool persisted
    readonly property bool copies: edit.selectedText.length > 0 && !hides

    function open(point) {
        edit.forceActiveFocus()
        persisted = edit.persistentSelection
        edit.persistentSelection = true // without the focus
        menu.active = true
        const caret = edit.cursorRectangle
        menu.item.openAt(edit, point ?? Qt.point(caret.x, caret.y + caret.height))
        if (!point) // by key
            menu.item.step(-1, 1)
    }

    anchors.fill: parent
    acceptedButtons: Qt.RightButton
    onPressed: event => open(Qt.point(event.x, event.y))

    Loader {
        id: menu
        active: false
        sourceComponent: Menu {
            breadth: 180 * Math.max(1, Theme.textScale)
            onClosed: opener.edit.persistentSelection = opener.persisted
            MenuRow { icon: "scissors"; text: Texts.cut; enabled: opener.copies && !opener.edit.readOnly; onClicked: opener.edit.cut() }
            MenuRow { icon: "copy"; text: Texts.copy; enabled: opener.copies; onClicked: opener.edit.copy() }
            MenuRow { icon: "clipboard-text"; text: Texts.paste; enabled: !opener.edit.readOnly; onClicked: opener.paste() }
            MenuRow { icon: "selection-all"; text: Texts.selectAll; enabled: opener.edit.length > 0; onClicked: opener.edit.selectAll() }
        }
    }
}
