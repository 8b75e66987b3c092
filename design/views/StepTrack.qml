import QtQuick
import Korvo.Models
import Korvo.Design

// The way of a change, step by step: done, current, failed, unconfirmed, upcoming, skipped. `steps`: [title, state, reason].
// What may or may not have happened shows a question mark, never success or failure.
Row {
    id: track

    property var steps: []

    function spoken(step) {
        switch (step[1]) {
        case "done": return Texts.shipStepDone(step[0])
        case "current": return Texts.shipStepNext(step[0])
        case "failed": return Texts.shipStepFailed(step[0])
        case "unconfirmed": return Texts.shipStepUnconfirmed(step[0])
        case "skipped": return step[2] ? Texts.shipStepUnavailable(step[0], step[2]) : Texts.shipStepSkipped(step[0])
        }
        return Texts.shipStepUpcoming(step[0])
    }

    Accessible.role: Accessible.StaticText
    Accessible.name: Texts.shipSteps
    Accessible.description: steps.map(spoken).join("; ")

    Repeater {
        model: track.steps
        Item {
            id: step
            required property var modelData
            required property int index
            readonly property string shows: modelData[1]
            readonly property bool full: shows === "done" || shows === "failed" || shows === "unconfirmed"
            readonly property color tint: shows === "done" ? Theme.accent : shows === "failed" ? Theme.destructiveFill
                                        : shows === "current" || shows === "unconfirmed" ? Theme.poppy : Theme.edge
            width: track.width / track.steps.length
            height: title.y + title.height
            opacity: shows === "skipped" ? Theme.dimmed(0.6) : 1

            Rectangle { y: 9; width: step.width / 2 - 12; height: 2; visible: step.index > 0; color: step.shows === "done" || step.shows === "current" ? Theme.accent : Theme.edge }
            Rectangle { x: step.width / 2 + 12; y: 9; width: step.width / 2 - 12; height: 2; visible: step.index < track.steps.length - 1; color: step.shows === "done" ? Theme.accent : Theme.edge }
            Surface {
                x: Math.round(step.width / 2) - 10
                width: 20
                height: 20
                radius: 10
                color: step.full ? step.tint : "transparent"
                edge: step.tint
                edgeWidth: 2
                Surface { anchors.centerIn: parent; visible: step.shows === "current"; width: 10; height: 10; radius: 5; color: step.tint }
                Icon {
                    anchors.centerIn: parent
                    visible: step.full
                    size: 12
                    weight: "bold"
                    name: step.shows === "done" ? "check" : step.shows === "failed" ? "x" : "question-mark"
                    color: step.shows === "done" ? Theme.overAccent : step.shows === "failed" ? "#FFFFFF" : Theme.overPoppy
                }
            }
            Label {
                id: title
                y: 25
                width: parent.width
                horizontalAlignment: Text.AlignHCenter
                elide: Text.ElideRight
                role: step.shows === "current" ? "tagStrong" : "tag"
                text: step.modelData[0]
                color: step.shows === "upcoming" || step.shows === "skipped" ? Theme.muted : Theme.ink
                Accessible.ignored: true
            }
        }
    }
}
