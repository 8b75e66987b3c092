import QtQuick
import Korvo.Design
import Korvo.Models

// An agent wants to do something. What may destroy something takes a second step, which names it.
Item {
    id: request

    required property var asks
    property string subject
    property string problem   // of the last try
    property bool confirming: false
    readonly property string named: asks.action ? Texts.approveNamed(asks.action) : Texts.approve
    signal allowed
    signal denied

    implicitHeight: confirming ? confirmation.height : card.height
    onSubjectChanged: confirming = false

    Approval {
        id: card
        width: parent.width
        visible: !request.confirming
        title: Texts.needsYou
        aside: request.asks.tool
        question: request.asks.text || Texts.canIGoAhead
        subject: request.subject
        risk: request.asks.isRisky ? request.asks.warning : ""
        reason: !request.asks.isRisky && request.asks.warning ? request.asks.warning : request.asks.reason ? "“" + request.asks.reason + "”" : ""
        allow: request.asks.isRisky ? request.named + "…" : Texts.allowOnce
        deny: Texts.deny
        why: !request.asks.canApprove ? Texts.cantAllowHere : !parts.seen ? Texts.readToTheEnd : ""
        onAllowed: {
            if (request.asks.isRisky)
                request.confirming = true
            else
                request.allowed()
        }
        onDenied: request.denied()

        RequestParts { id: parts; width: parent.width; asks: request.asks; subject: request.subject }
        Label { visible: text; width: parent.width; topPadding: 10; role: "line"; wrapMode: Text.Wrap; text: request.problem; color: Theme.danger; Accessible.role: Accessible.AlertMessage; Accessible.name: text }
    }
    RequestCard {
        id: confirmation
        width: parent.width
        visible: request.confirming
        title: Texts.cantUndo
        tone: "failed"

        Label { role: "cardTitle"; width: parent.width; wrapMode: Text.Wrap; text: Texts.approveThisCommand }
        Label { visible: text; width: parent.width; role: "line"; wrapMode: Text.Wrap; text: request.asks.warning; color: Theme.muted }
        RequestParts { id: again; width: parent.width; asks: request.asks; subject: request.subject }
        Flow {
            width: parent.width
            spacing: 8
            Press { size: 34; text: Texts.cancel; onClicked: request.confirming = false }
            ArmedPress { ready: again.seen; text: request.named; onClicked: request.allowed() }
        }
    }
}
