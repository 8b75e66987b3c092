import QtQuick
import Korvo.Design
import Korvo.Models

// Where the person writes. Its button keeps its place; only the sign changes.
Surface {
    id: box

    required property SessionScreen screen
    readonly property alias field: field
    readonly property bool stops: screen.isWorking && !screen.text

    implicitHeight: field.height + 58 + (notice.visible ? notice.height + 6 : 0)
    radius: Theme.radius.composer
    color: Theme.dark ? Theme.surface : Theme.canvas
    edge: Theme.border
    edgeWidth: Theme.dark ? 0.5 : 1
    lift: 1

    Label {
        id: notice
        x: 16
        y: 10
        width: parent.width - 32
        visible: text
        role: "line"
        wrapMode: Text.Wrap
        text: box.screen.notice
        color: Theme.danger
        Accessible.role: Accessible.AlertMessage
        Accessible.name: text
    }
    MessageField {
        id: field
        x: 16
        y: 12 + (notice.visible ? notice.height + 6 : 0)
        width: parent.width - 32
        placeholder: box.screen.placeholder
        edit.onTextChanged: box.screen.text = field.edit.text
        onPressed: event => {
            const isReturn = event.key === Qt.Key_Return || event.key === Qt.Key_Enter
            if (isReturn && !(event.modifiers & Qt.ShiftModifier) && !composing) {
                event.accepted = true
                box.screen.send()
            }
        }
        Component.onCompleted: replace(box.screen.text)
    }
    Connections {
        target: box.screen
        function onTextChanged() { field.replace(box.screen.text) }
    }
    Press {
        anchors { right: parent.right; rightMargin: 8; bottom: parent.bottom; bottomMargin: 8 }
        look: "round"
        icon: box.stops ? "" : "arrow-up"
        hint: box.stops ? Texts.stopTurn : Texts.sendMessage
        enabled: box.stops || (box.screen.text.trim() && !box.screen.isSending)
        onClicked: box.stops ? box.screen.stop() : box.screen.send()
        Rectangle { anchors.centerIn: parent; visible: box.stops; width: 10; height: 10; radius: 2; color: Theme.canvas }
    }
}
