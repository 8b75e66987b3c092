import QtQuick
import Korvo.Design
import Korvo.Models

// What a person has decided, until the agent has it. While the ring runs nothing has left.
Receipt {
    id: line

    required property var decision
    property string computer
    property bool isCode
    readonly property bool isHeld: decision.phase === "held"
    readonly property bool isKnown: isHeld || decision.phase === "sent"
    signal undone
    signal checked

    function run() {
        clock.stop()
        if (!isHeld)
            return
        const left = decision.rests ? decision.left : Math.max(0, decision.until - Date.now())
        rest = Math.max(0.001, left / decision.time)
        clock.duration = left
        if (!decision.rests)
            clock.start()
    }

    icon: decision.phase === "sending" ? "hourglass" : decision.phase === "unconfirmed" ? "warning-circle" : decision.kind === "denied" ? "x" : "check"
    text: {
        switch (decision.phase) {
        case "sending": return Texts.decisionChecking(computer)
        case "unconfirmed": return Texts.decisionUnconfirmed(computer)
        }
        return decision.kind === "allowed" ? Texts.allowed : decision.kind === "denied" ? Texts.denied : Texts.answered
    }
    subject: isKnown ? decision.subject : ""
    code: isCode
    rest: 0
    action: isHeld ? Texts.undoDecision : decision.phase === "unconfirmed" ? Texts.checkReceipt : ""
    onActed: {
        if (isHeld)
            undone()
        else
            checked()
    }
    onDecisionChanged: run()
    onIsHeldChanged: if (!isHeld) rest = 0
    Component.onCompleted: run()

    NumberAnimation { id: clock; target: line; property: "rest"; to: 0 }
}
