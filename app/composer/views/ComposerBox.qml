import QtQuick
import Korvo.Design
import Korvo.Models

// Where the person writes, and above it the messages that wait for the agent. The button keeps its place; only its sign
// changes.
Column {
    id: box

    required property Composer composer
    readonly property alias field: field
    readonly property bool stops: composer.does === "stop"
    signal sent
    signal escaped
    signal undone  // with nothing of the text to undo

    function press() {
        const isMessage = !stops && composer.canPress
        composer.press()
        if (isMessage)
            sent()
    }

    spacing: 8

    Queue {
        x: 16
        width: parent.width - 32
        visible: box.composer.queue.length
        messages: box.composer.queue
        held: box.composer.isHeld
        now: box.composer.isHeld
        note: held ? Texts.queueHeld : ""
        first: Texts.queueNext
        then: Texts.queueThen
        waits: Texts.queueWaits
        send: Texts.queueSendNow
        remove: Texts.queueRemove
        onSent: index => box.composer.sendNow(index)
        onRemoved: index => box.composer.remove(index)
        onEdited: index => {
            box.composer.edit(index)
            field.edit.forceActiveFocus()
        }
    }
    Surface {
        width: parent.width
        height: field.y + field.height + 46
        radius: Theme.radius.composer
        color: Theme.dark ? Theme.surface : Theme.canvas
        edge: Theme.border
        edgeWidth: Theme.dark ? 0.5 : 1
        lift: 1

        TapHandler { onTapped: field.edit.forceActiveFocus() } // also below the text
        Column {
            id: notices
            x: 16
            y: 10
            width: parent.width - 32
            visible: trouble.text || box.composer.isUnconfirmed
            spacing: 4
            Label {
                id: trouble
                visible: text
                width: parent.width
                role: "line"
                wrapMode: Text.Wrap
                text: box.composer.limit || box.composer.notice
                color: Theme.danger
                Accessible.role: Accessible.AlertMessage
                Accessible.name: text
            }
            Flow {
                visible: box.composer.isUnconfirmed
                width: parent.width
                spacing: 8
                Label { width: Math.min(implicitWidth, parent.width); role: "line"; wrapMode: Text.Wrap; text: Texts.lastUnconfirmed; color: Theme.warning; Accessible.role: Accessible.AlertMessage; Accessible.name: text }
                Press { look: "link"; text: Texts.checkReceipt; onClicked: box.composer.check() }
            }
        }
        MessageField {
            id: field
            x: 16
            y: 12 + (notices.visible ? notices.height + 6 : 0)
            width: parent.width - 32
            placeholder: box.composer.placeholder
            edit.onTextChanged: box.composer.text = field.edit.text
            onComposingChanged: box.composer.isTyping = composing
            onPressed: event => {
                const isReturn = event.key === Qt.Key_Return || event.key === Qt.Key_Enter
                if (isReturn && !(event.modifiers & Qt.ShiftModifier) && !composing) {
                    event.accepted = true
                    if (!event.isAutoRepeat && !box.stops) // an empty box stops nobody
                        box.press()
                } else if (event.key === Qt.Key_Escape && !composing) {
                    event.accepted = true
                    box.escaped()
                } else if (event.matches(StandardKey.Undo) && !field.edit.canUndo) {
                    event.accepted = true
                    box.undone()
                }
            }
            Component.onCompleted: replace(box.composer.text)
        }
        Connections {
            target: box.composer
            function onTextChanged() { field.replace(box.composer.text) }
        }
        Label {
            anchors { right: button.left; rightMargin: 10; verticalCenter: button.verticalCenter }
            width: Math.min(implicitWidth, button.x - 26)
            role: "line"
            elide: Text.ElideRight
            text: box.composer.why
            color: Theme.muted
        }
        Press {
            id: button
            anchors { right: parent.right; rightMargin: 8; bottom: parent.bottom; bottomMargin: 8 }
            look: "round"
            icon: box.stops ? "" : "arrow-up"
            hint: box.stops ? Texts.stopTurn : Texts.sendMessage
            enabled: box.composer.canPress
            onClicked: box.press()
            Rectangle { anchors.centerIn: parent; visible: box.stops; width: 10; height: 10; radius: 2; color: Theme.canvas }
        }
    }
}
