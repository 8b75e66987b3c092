import QtQuick
import Korvo.Design
import Korvo.Models

// The sheet that starts a session. Start stands at the top: neither a notice nor a growing message moves it.
Overlay {
    id: sheet

    required property NewSession session

    function begin() {
        session.look()
        place.isWanted = !session.folder
        open()
        words.edit.forceActiveFocus()
    }

    Connections {
        target: sheet.session
        function onIsStartingChanged() {
            if (!sheet.session.isStarting && !sheet.session.notice)
                sheet.close()
        }
        function onMessageChanged() { words.replace(sheet.session.message) }
    }
    Veil { anchors.fill: parent; onClicked: sheet.close() }
    Floating {
        x: (parent.width - width) / 2
        y: Math.max(24, parent.height * 0.2)
        width: Math.min(Theme.layout.sheet, parent.width - 32)
        height: parts.y + parts.height + 14
        radius: Theme.radius.card
        Accessible.role: Accessible.Dialog
        Accessible.name: Texts.newSession

        Press {
            id: agent
            x: 8
            y: 10
            size: 36
            look: "ghost"
            text: sheet.session.agentName
            trailing: "caret-down"
            onClicked: agents.openAt(agent)
        }
        Row {
            anchors { right: parent.right; rightMargin: 16; top: parent.top; topMargin: 14 }
            spacing: 4
            Press { look: "ghost"; text: Texts.cancel; onClicked: sheet.close() }
            Press {
                look: "primary"
                text: Texts.startSession
                key: "Ctrl Return"
                enabled: !sheet.session.obstacle && !sheet.session.isStarting
                onClicked: sheet.session.start()
            }
        }
        Column {
            id: parts
            x: 16
            y: 56
            width: parent.width - 32
            spacing: 12

            Flow {
                width: parent.width
                spacing: 8
                Chip {
                    id: folder
                    icon: "folder"
                    text: sheet.session.isPractice ? Texts.scratchFolder : sheet.session.folderName || Texts.projectFolder
                    opens: !sheet.session.isPractice
                    opened: place.visible
                    onClicked: place.isWanted = !place.isWanted
                }
                Repeater {
                    model: place.visible ? sheet.session.folders : null
                    Chip {
                        required property var row
                        text: row.name
                        hint: row.id
                        opens: true
                        onClicked: {
                            sheet.session.moveTo(row.id)
                            place.isWanted = false
                        }
                    }
                }
            }
            Field {
                id: place
                property bool isWanted
                width: parent.width
                visible: isWanted && !sheet.session.isPractice
                placeholder: Texts.folderPath
                text: sheet.session.folder
                input.onTextEdited: sheet.session.moveTo(text)
                onAccepted: words.edit.forceActiveFocus()
            }
            Notice { width: parent.width; visible: text; tone: "failed"; text: sheet.session.notice }
            Surface {
                width: parent.width
                height: Math.max(64, words.height + 24)
                radius: Theme.radius.medium
                color: Theme.surface
                TapHandler { onTapped: words.edit.forceActiveFocus() } // also below the text
                MessageField {
                    id: words
                    x: 12
                    y: 12
                    width: parent.width - 24
                    mostLines: 10
                    placeholder: sheet.session.isPractice ? Texts.showMeHow : Texts.whatShouldDo(sheet.session.agentName)
                    edit.onTextChanged: sheet.session.message = words.edit.text
                    onPressed: event => {
                        const isReturn = event.key === Qt.Key_Return || event.key === Qt.Key_Enter
                        if (isReturn && event.modifiers & Qt.ControlModifier) {
                            event.accepted = true
                            sheet.session.start()
                        }
                    }
                    Component.onCompleted: replace(sheet.session.message) // and hears of its changes from then on
                }
            }
            Label {
                width: parent.width
                role: "line"
                color: Theme.muted
                text: sheet.session.isPractice ? Texts.practiceNote : sheet.session.obstacle
                height: 18
            }
        }
    }
    Menu {
        id: agents
        Repeater {
            model: sheet.session.agents
            MenuRow {
                required property var row
                text: row.name
                detail: row.isInstalled ? "" : Texts.notInstalled
                enabled: row.isInstalled
                picked: row.id === sheet.session.agent
                onClicked: sheet.session.choose(row.id)
            }
        }
    }
}
