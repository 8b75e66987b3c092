import QtQuick
import Korvo.App.Requests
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
        id: card
        RequestView {
            key: request.row.id
            asks: request.row.asks
            decisions: request.screen.decisions
            agent: request.screen.agent
            computer: request.screen.computer
        }
    }
    Component {
        id: line
        RequestLine { became: request.row.became; time: request.row.decidedTime; isCode: request.row.isApproval }
    }
}
