import QtQuick
import Korvo.Models
import Korvo.Design

// One question of an agent, to stand in a RequestCard. `options`: [words, detail, risky]; which are `picked`, and what is
// `typed`, its user keeps. Where a click answers at once (`atOnce`), there are no marks to set. The keys 1 to 9 pick too.
Column {
    id: form

    property string question
    property var options: []
    property bool several: false   // more than one goes
    property bool atOnce: false
    property var picked: []
    property string other          // the placeholder of an answer in own words; empty: that doesn't go
    property alias typed: words.text
    signal chosen(int index)
    signal written(string text)    // Return, in the person's own words

    width: parent ? parent.width : 0
    spacing: 4
    Keys.onPressed: event => {
        const index = event.key - Qt.Key_1
        event.accepted = !event.modifiers && index >= 0 && index < Math.min(9, options.length)
        if (event.accepted)
            chosen(index)
    }

    Label { role: "cardTitle"; width: parent.width; bottomPadding: 6; wrapMode: Text.Wrap; text: form.question }
    Repeater {
        model: form.options
        Surface {
            id: option
            required property var modelData
            required property int index
            readonly property bool on: form.picked.includes(index)
            readonly property bool pointed: pointer.containsMouse || activeFocus

            Accessible.role: form.atOnce ? Accessible.Button : form.several ? Accessible.CheckBox : Accessible.RadioButton
            Accessible.name: modelData[0]
            Accessible.description: modelData[1] || ""
            Accessible.checkable: !form.atOnce
            Accessible.checked: on
            Accessible.onPressAction: form.chosen(index)
            Keys.onReturnPressed: form.chosen(index)
            Keys.onSpacePressed: form.chosen(index)
            activeFocusOnTab: true
            width: parent.width
            height: column.height + 14
            radius: Theme.radius.small
            color: on ? Theme.faint(Theme.accent, Theme.dark ? 0.2 : 0.13) : Theme.faint(Theme.ink, pointed ? 0.1 : Theme.dark ? 0.07 : 0.04)
            ring: activeFocus ? Theme.faint(Theme.accent, 0.5) : "transparent"
            Tick { x: 10; y: 8; visible: !form.atOnce; round: !form.several; on: option.on }
            Column {
                id: column
                x: form.atOnce ? 11 : 36
                y: 7
                width: parent.width - x - 34
                spacing: 2
                Row {
                    width: parent.width
                    spacing: 5
                    Icon { id: risky; visible: !!option.modelData[2]; anchors.verticalCenter: parent.verticalCenter; name: "warning"; weight: "fill"; size: 14; color: Theme.warning }
                    Label { width: parent.width - (risky.visible ? 19 : 0); wrapMode: Text.Wrap; role: "rowMedium"; text: option.modelData[0]; Accessible.ignored: true }
                }
                Label { visible: text; width: parent.width; role: "line"; wrapMode: Text.Wrap; text: option.modelData[1] || ""; color: Theme.mutedOnWash; Accessible.ignored: true }
            }
            Icon {
                anchors { right: parent.right; rightMargin: 11; verticalCenter: parent.verticalCenter }
                visible: form.atOnce && option.pointed
                name: "arrow-right"
                weight: "bold"
                size: 13
                color: Theme.ink
            }
            MouseArea { id: pointer; anchors.fill: parent; hoverEnabled: true; onClicked: form.chosen(option.index) }
        }
    }
    Surface { // in own words
        visible: form.other
        width: parent.width
        height: words.implicitHeight + 14
        radius: Theme.radius.small
        color: Theme.faint(Theme.ink, Theme.dark ? 0.07 : 0.04)
        ring: words.edit.activeFocus ? Theme.faint(Theme.accent, 0.5) : "transparent"
        Icon { x: 10; y: 8; visible: !form.atOnce; name: "pencil-simple"; size: 15; color: Theme.muted }
        MessageField {
            id: words
            x: form.atOnce ? 11 : 36
            y: 7
            width: parent.width - x - 11
            height: implicitHeight
            placeholder: form.other
            onPressed: event => {
                if ([Qt.Key_Return, Qt.Key_Enter].includes(event.key) && !(event.modifiers & Qt.ShiftModifier) && !composing) {
                    event.accepted = true
                    form.written(text)
                }
            }
        }
    }
}
