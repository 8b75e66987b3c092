import QtQuick
import Korvo.App.Thread
import Korvo.Content
import Korvo.Design
import Korvo.Models

// A conversation, to be read and scrolled.
Item {
    id: page

    required property Thread thread
    property real bottomInset: 0      // covered by what floats over the end
    property Component requestRow     // shows what the agent asks
    readonly property alias view: view
    signal earlierWanted

    function showStep(line) { popup.open(line) }

    ThreadView {
        id: view
        objectName: "thread"
        anchors { fill: parent; bottomMargin: page.bottomInset }
        activeFocusOnTab: true
        Accessible.role: Accessible.List
        Accessible.name: Texts.conversation
        columnWidth: Theme.reading
        margin: page.width < 560 ? 16 : 28
        glides: !Theme.calm
        rows: page.thread.rows
        delegates: ({you: you, agent: agent, work: work, request: page.requestRow, status: status})
        onStartNears: if (page.thread.hasEarlier) page.earlierWanted()

        Component { id: you; YouRow {} }
        Component {
            id: agent
            AgentRow {
                selection: words
                viewTop: -y
                viewBottom: view.height - y
                onSelecting: at => pull.follow(y + at, isDragged)
                onIsDraggedChanged: pull.by = 0
            }
        }
        Component {
            id: work
            WorkRow {
                unfolded: unfolded_
                onStepOpened: line => popup.open(line)
            }
        }
        Component { id: status; StatusRow {} }
    }
    TextSelection { id: words }
    Timer { // a selection that leaves the view takes it along, for as long as the pointer stays out there
        id: pull
        property real by: 0
        function follow(y, isDragged) {
            const out = y < 0 ? y : Math.max(0, y - view.height + (isDragged ? 0 : 24))
            if (!isDragged && out)
                view.scrollBy(out)
            by = isDragged ? Math.max(-60, Math.min(60, out / 3)) : 0
        }
        interval: 16
        repeat: true
        running: by !== 0
        onTriggered: view.scrollBy(by)
    }
    QtObject {
        id: unfolded_
        property var toggled: ({}) // away from what the settings say
        function has(row) { return (toggled[row] === true) !== (Settings.workSteps === "expanded") }
        function toggle(row) { toggled = Object.assign({}, toggled, {[row]: !toggled[row]}) }
    }

    Surface { // how far the conversation is scrolled
        visible: view.share < 1
        anchors { right: parent.right; rightMargin: 3 }
        width: 6
        radius: 3
        color: Theme.faint(Theme.ink, drag.pressed ? 0.4 : 0.2)
        height: Math.max(28, view.height * view.share)
        y: (view.height - height) * Math.min(1, view.start / Math.max(1e-9, 1 - view.share))
        MouseArea {
            id: drag
            property real grip
            anchors { fill: parent; margins: -4 }
            preventStealing: true
            onPressed: event => grip = event.y
            onPositionChanged: event => view.scrollTo(view.start + (event.y - grip) / view.height)
        }
    }
    JumpPill {
        anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom; bottomMargin: page.bottomInset + 12 }
        opacity: view.atEnd ? 0 : 1
        visible: opacity > 0
        text: view.missed > 0 ? Texts.latestCount(view.missed.toString()) : Texts.latest
        onClicked: view.scrollToEnd()
        Behavior on opacity { Glide { moment: "state" } }
    }
    TypingDots {
        anchors { bottom: parent.bottom; bottomMargin: page.bottomInset + 4 }
        x: (view.width - Math.min(Theme.reading, view.width - 56)) / 2
        visible: page.thread.isThinking && view.atEnd
    }

    StepPopup { id: popup }
    Binding { target: ReplyLook; property: "step"; value: Settings.textSize }
}
