import QtQuick
import Korvo.App.Thread
import Korvo.Design
import Korvo.Models

// What the agent asks, and the person's answer; later one line about it.
RowFrame {
    id: request

    required property SessionScreen screen

    Loader {
        width: parent.width
        sourceComponent: request.row.isPending ? card : line
    }
    Component {
        id: line
        Label { role: "line"; elide: Text.ElideRight; text: request.row.ending; color: Theme.muted }
    }
    Component {
        id: card
        RequestCard {
            title: Texts.needsYou
            aside: request.row.tool

            CommandBlock { width: parent.width; visible: text; text: request.row.asked; sign: "" }
            Label { width: parent.width; visible: text; role: "line"; wrapMode: Text.Wrap; text: request.row.warning; color: Theme.muted }
            Row {
                visible: request.row.isApproval
                spacing: 8
                Press { look: "primary"; text: Texts.allowOnce; enabled: request.row.canApprove; onClicked: request.screen.decide(request.row.id, true) }
                Press { text: Texts.deny; onClicked: request.screen.decide(request.row.id, false) }
            }
            Field {
                width: parent.width
                visible: !request.row.isApproval
                hint: Texts.needsYou
                onAccepted: request.screen.answer(request.row.id, text)
            }
        }
    }
}
