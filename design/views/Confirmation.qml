import QtQuick
import Korvo.Models

// Asks before a command and names what it touches: `lists` are [heading, [item, …]]. How heavy the command is decides the
// keys: what is safe answers Return; anything else is only clicked, and both Return and Escape cancel. It takes the focus
// while it's shown. However much it lists, its buttons stay in sight.
Floating {
    id: sheet

    property string title
    property string message
    property var lists: []
    property string cancel: Texts.cancel
    property string confirm
    property string weight: "destructive" // risky, safe
    property real most: Window.height > 0 ? Window.height - 32 : implicitHeight // its height
    readonly property bool safe: weight === "safe"
    signal confirmed
    signal cancelled

    function answer(event) {
        event.accepted = true
        if (event.isAutoRepeat)
            return
        if (safe)
            confirmed()
        else
            cancelled()
    }

    Accessible.role: Accessible.Dialog
    Accessible.name: title
    Accessible.description: message
    Keys.onReturnPressed: event => answer(event)
    Keys.onEnterPressed: event => answer(event)
    Keys.onEscapePressed: cancelled()
    onVisibleChanged: if (visible) forceActiveFocus()
    Component.onCompleted: if (visible) forceActiveFocus()
    implicitWidth: Theme.layout.sheet
    implicitHeight: words.contentHeight + buttons.height + 24 + 20 + 24
    height: Math.min(implicitHeight, most)
    radius: Theme.radius.card

    Scrolling {
        id: words
        x: 24
        y: 24
        width: parent.width - 48
        height: parent.height - y - buttons.height - 20 - 24
        contentHeight: parts.height

        Column {
            id: parts
            width: words.width
            spacing: 12

            Label { role: "section"; width: parent.width; wrapMode: Text.Wrap; text: sheet.title; Accessible.role: Accessible.Heading; Accessible.name: text }
            Label { visible: text; width: parent.width; wrapMode: Text.Wrap; lineHeight: 1.25; text: sheet.message; color: Theme.mutedOnWash }
            Repeater {
                model: sheet.lists
                Column {
                    id: list
                    required property var modelData
                    width: parts.width
                    spacing: 4
                    Label { role: "lineStrong"; width: parent.width; wrapMode: Text.Wrap; text: list.modelData[0] }
                    Repeater {
                        model: list.modelData[1]
                        Row {
                            id: item
                            required property string modelData
                            spacing: 8
                            Label { id: dot; role: "line"; text: "•"; color: Theme.muted; Accessible.ignored: true }
                            Label { width: list.width - dot.width - 8; role: "line"; wrapMode: Text.Wrap; text: item.modelData }
                        }
                    }
                }
            }
        }
    }
    Flow { // one below the other where the words are long
        id: buttons
        x: 24
        y: parent.height - height - 24
        width: parent.width - 48
        layoutDirection: Qt.RightToLeft
        spacing: 8
        ArmedPress { id: heavy; visible: !sheet.safe; width: Math.min(implicitWidth, buttons.width); text: sheet.confirm; onClicked: sheet.confirmed() }
        Press { visible: sheet.safe; width: Math.min(implicitWidth, buttons.width); look: "primary"; size: 34; text: sheet.confirm; onClicked: sheet.confirmed() }
        Press { size: 34; text: sheet.cancel; key: Texts.escapeKey; onClicked: sheet.cancelled() }
    }
}
