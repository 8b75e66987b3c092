import QtQuick
import Korvo.Design
import Korvo.Models

// What an agent asks, as long as it waits: the card, and in its place what was decided until the agent has it.
Item {
    id: request

    required property string key
    required property var asks
    required property Decisions decisions
    property string agent
    property string computer: Texts.theComputer
    readonly property string subject: JSON.stringify(asks) // changes only when it says something else
    readonly property var decision: decisions.states[key] || ({phase: "open", kind: "", subject: "", problem: "", given: [], isAnswered: false, isTooLong: false})
    property bool byKey: false // the last decision
    readonly property string problem: decision.problem || (asks.wasRejected ? Texts.answerNotAccepted : "")

    // The card that had the focus goes.
    function settle(decide) {
        byKey = shown.activeFocus && !pointer.isUsed
        decide()
    }

    implicitHeight: shown.height

    Item {
        anchors.fill: parent
        z: 1
        PointHandler {
            id: pointer
            property bool isUsed: false
            onActiveChanged: {
                if (active)
                    isUsed = true
                else
                    Qt.callLater(() => isUsed = false) // the click is still to be told
            }
        }
    }
    Loader {
        id: shown
        width: parent.width
        sourceComponent: request.decision.phase !== "open" ? line : request.asks.isApproval ? approval : question
    }
    Component {
        id: approval
        ApprovalRequest {
            asks: request.asks
            subject: request.subject
            problem: request.problem
            onAllowed: request.settle(() => request.decisions.allow(request.key))
            onDenied: request.settle(() => request.decisions.deny(request.key))
        }
    }
    Component {
        id: question
        QuestionRequest {
            asks: request.asks
            agent: request.agent
            subject: request.subject
            problem: request.problem
            given: request.decision.given
            isAnswered: request.decision.isAnswered
            isTooLong: request.decision.isTooLong
            onChosen: option => request.settle(() => request.decisions.choose(request.key, option))
            onPicked: (question, option) => request.decisions.pick(request.key, question, option)
            onWritten: (question, text) => request.decisions.write(request.key, question, text)
            onSent: request.settle(() => request.decisions.answer(request.key))
            onDenied: request.settle(() => request.decisions.deny(request.key))
        }
    }
    Component {
        id: line
        DecisionLine {
            decision: request.decision
            computer: request.computer
            isCode: request.asks.isApproval
            onUndone: request.decisions.undo(request.key)
            onNearChanged: request.decisions.rest(request.key, near)
            onChecked: request.decisions.check(request.key)
            Component.onCompleted: {
                if (!request.byKey || !isHeld)
                    return
                request.byKey = false
                focusAction()
                request.decisions.linger(request.key)
            }
        }
    }
}
