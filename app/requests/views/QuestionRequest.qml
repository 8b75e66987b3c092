import QtQuick
import Korvo.Design
import Korvo.Models

// An agent wants to know something. One question with options is answered by a click; all else is filled in and sent.
RequestCard {
    id: request

    required property var asks
    property string agent
    property string subject
    property string problem
    property var given: []      // to each question: what is picked and typed
    property bool isAnswered
    property bool isTooLong
    signal chosen(int option)
    signal picked(int question, int option)
    signal written(int question, string text)
    signal sent
    signal denied

    readonly property bool atOnce: asks.isSimple
    readonly property bool hasTyped: given.some(one => one.typed.trim())

    title: Texts.agentAsks(agent)

    Repeater {
        model: request.asks.questions
        Column {
            id: one
            required property var modelData
            required property int index
            readonly property var answer: request.given[index] || ({picked: [], typed: ""})
            width: parent.width
            spacing: 4

            Label { visible: text; width: parent.width; role: "lineStrong"; wrapMode: Text.Wrap; text: one.modelData.header; color: Theme.muted }
            Question {
                id: form
                question: one.modelData.text
                options: one.modelData.isSecret ? [] : one.modelData.options
                several: one.modelData.several
                atOnce: request.atOnce
                picked: one.answer.picked
                other: one.modelData.isSecret || !one.modelData.allowsOther ? "" : one.modelData.options.length ? Texts.somethingElse : Texts.yourAnswer
                onChosen: option => {
                    if (!request.atOnce)
                        request.picked(one.index, option)
                    else if (steady.admits())
                        request.chosen(option)
                }
                onTypedChanged: if (typed !== one.answer.typed) request.written(one.index, typed)
                onWritten: if (request.isAnswered) request.sent()
                Component.onCompleted: typed = one.answer.typed
            }
            Connections { // a pick takes the place of own words
                target: one
                function onAnswerChanged() { if (form.typed !== one.answer.typed) form.typed = one.answer.typed }
            }
            Label { visible: one.modelData.isSecret; width: parent.width; role: "line"; wrapMode: Text.Wrap; text: Texts.asksForSecret; color: Theme.muted }
        }
    }
    Label {
        visible: text
        width: parent.width
        role: "line"
        wrapMode: Text.Wrap
        text: request.isTooLong ? Texts.answerTooLong : request.problem
        color: Theme.danger
        Accessible.role: Accessible.AlertMessage
        Accessible.name: text
    }
    Row {
        visible: !request.atOnce || request.hasTyped
        spacing: 8
        SteadyPress {
            visible: request.asks.canAnswer
            subject: request.subject
            look: "primary"
            text: request.asks.questions.length > 1 ? Texts.sendAnswers : Texts.sendAnswer
            enabled: request.isAnswered
            onMeant: request.sent()
        }
        SteadyPress { visible: !request.asks.canAnswer; subject: request.subject; text: Texts.deny; onMeant: request.denied() }
    }
    Steady { id: steady; parent: request; subject: request.subject }
}
