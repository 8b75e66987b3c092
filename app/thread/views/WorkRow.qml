import QtQuick
import Korvo.Content
import Korvo.Design
import Korvo.Models

// What the agent did: a line, and its steps when somebody wants to see them.
RowFrame {
    id: work
    property var unfolded // ids of the rows that the person has opened
    readonly property bool isOpen: row ? unfolded.has(row.id) : false
    signal stepOpened(Item line)

    Column {
        width: parent.width
        spacing: 2
        WorkLine {
            width: parent.width
            text: work.row.work
            added: work.row.added
            removed: work.row.removed
            hasOnlyThoughts: work.row.hasOnlyThoughts
            isLive: work.row.isLive
            startedAt: work.row.workingSince
            endedAt: work.row.workedUntil
            showsTime: Settings.showElapsed
            isOpen: work.isOpen
            onToggled: work.unfolded.toggle(work.row.id)
        }
        Repeater {
            model: work.isOpen ? work.row.steps : null
            StepLine {
                required property var row
                x: 21
                width: parent.width - x
                step: row
                onOpened: work.stepOpened(this)
            }
        }
    }
}
