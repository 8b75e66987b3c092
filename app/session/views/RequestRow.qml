import QtQuick
import Korvo.App.Requests
import Korvo.App.Thread
import Korvo.Content
import Korvo.Design
import Korvo.Models

// What the agent asks, and the person's answer; later one line about it, and the step that was allowed.
RowFrame {
    id: request

    required property SessionScreen screen
    signal stepOpened(Item line)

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
        Column {
            id: after
            readonly property var became: request.row.became
            RequestLine {
                width: parent.width
                became: after.became
                time: request.row.decidedTime
                isCode: request.row.isApproval
                isBrief: steps.count > 0
            }
            Repeater {
                id: steps
                model: after.became.kind === "allowed" ? request.row.steps : null
                StepLine {
                    required property var row
                    x: 21
                    width: after.width - x
                    step: row
                    onOpened: request.stepOpened(this)
                }
            }
        }
    }
}
