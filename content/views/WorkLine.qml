import QtQuick
import Korvo.Content
import Korvo.Design
import Korvo.Models

// What an agent did, in one quiet line; a click shows each step.
Item {
    id: line

    property string text           // "**Read** 6 files · **ran** 3 commands"
    property int added
    property int removed
    property bool isLive: false
    property bool hasOnlyThoughts: false
    property bool isOpen: false
    property bool isNarrow: false  // no time then
    property bool showsTime: true  // of work that is over
    property real startedAt: 0     // milliseconds since 1970, by the clock of the agent's computer
    property real endedAt: 0
    property real ahead: 0         // by which that clock is ahead
    signal toggled

    readonly property string lead: isLive ? Texts.working : hasOnlyThoughts || !text ? Texts.thoughtItThrough : ""
    // Between the asterisks stand the verbs: every second piece.
    readonly property var pieces: (lead ? (isLive ? "**" + lead + "**" : lead) + (text ? " · " : "") : "").concat(text).split("**")

    Accessible.role: Accessible.Button
    Accessible.name: pieces.join("") + (clock.text ? ", " + clock.spoken : "")
    Accessible.description: isOpen ? Texts.hidesSteps : Texts.showsSteps
    Accessible.onPressAction: toggled()
    Keys.onReturnPressed: toggled()
    Keys.onSpacePressed: toggled()
    activeFocusOnTab: true
    implicitWidth: row.x + row.width
    implicitHeight: Math.round(22 * Theme.textScale)

    TurnClock {
        id: clock
        startedAt: line.startedAt
        endedAt: line.endedAt
        ahead: line.ahead
        isRunning: line.isLive && line.visible
    }
    Surface {
        x: -6
        width: Math.min(line.width, row.width) + 12
        height: parent.height
        radius: Theme.radius.small
        color: pointer.containsMouse ? Theme.hover : "transparent"
        ring: line.activeFocus ? Theme.faint(Theme.accent, 0.5) : "transparent"
        Behavior on color { ColorAnimation { duration: Theme.motion.hover } }
    }
    Item {
        width: Math.min(line.width, row.width)
        height: parent.height
        clip: row.width > line.width

        Row {
            id: row
            height: parent.height

            Item {
                width: 8 + 13 * Theme.textScale
                height: parent.height
                Surface { // it breathes
                    x: 3
                    anchors.verticalCenter: parent.verticalCenter
                    visible: line.isLive
                    width: 8; height: 8; radius: 4
                    color: Theme.accent
                    opacity: Theme.loops ? 0.7 + 0.3 * Math.cos(beat.seconds * Math.PI) : 1
                    Beat { id: beat; running: Theme.loops && line.isLive }
                }
                Icon {
                    anchors.verticalCenter: parent.verticalCenter
                    visible: !line.isLive
                    name: line.hasOnlyThoughts ? "sparkle" : "check"
                    size: 13 * Theme.textScale
                    weight: "bold"
                    color: line.hasOnlyThoughts ? Theme.muted : Theme.accent
                }
            }
            Repeater {
                model: line.pieces
                Label {
                    required property string modelData
                    required property int index
                    anchors.verticalCenter: parent.verticalCenter
                    role: index % 2 ? "lineMedium" : "line"
                    color: index % 2 ? Theme.ink : Theme.muted
                    text: modelData
                }
            }
            Item { width: 7; height: 1; visible: counts.visible }
            Changes { id: counts; anchors.verticalCenter: parent.verticalCenter; visible: line.added + line.removed > 0; role: "line"; added: line.added; removed: line.removed }
            Label {
                anchors.verticalCenter: parent.verticalCenter
                visible: clock.text && !line.isNarrow && (line.isLive || line.showsTime)
                role: "line"
                color: Theme.muted
                text: " · " + clock.text
            }
            Item {
                width: 17
                height: parent.height
                Icon {
                    x: 7
                    anchors.verticalCenter: parent.verticalCenter
                    name: line.isOpen ? "caret-down" : "caret-right"
                    size: 10 * Theme.textScale
                    weight: "bold"
                    color: Theme.muted
                }
            }
        }
    }
    MouseArea {
        id: pointer
        width: Math.min(line.width, row.width)
        height: parent.height
        hoverEnabled: true
        onClicked: line.toggled()
    }
}
