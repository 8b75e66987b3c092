import QtQuick
import Korvo.Models
import Korvo.Design

// The agent's emblem in lists, moved by what happens: a ring closes when it begins to need the person, an arc circles while
// it works.
Item {
    id: mark

    property string agent: "claude"
    property string doing: "idle"   // working, waiting
    property int shade: 0
    property real size: 32
    property real closed: 1         // of a waiting mark's ring
    readonly property bool works: doing === "working"
    readonly property bool waits: doing === "waiting"
    property bool stands: false     // it was there before: what it begins with isn't news

    implicitWidth: size
    implicitHeight: size
    onWaitsChanged: if (waits && stands && !Theme.calm) arrival.restart()
    Component.onCompleted: stands = true

    AgentMark { // its disc is 42 of 48 wide, here 30
        id: emblem
        anchors.centerIn: parent
        size: mark.size * 30 / 42
        agent: mark.agent
        shade: mark.shade
        silent: true
        doing: mark.doing === "idle" ? "idle" : "working"
    }
    Arc {
        anchors { fill: parent; margins: mark.size / 48 }
        visible: mark.works || mark.waits
        thickness: mark.size * 4 / 48
        start: mark.works ? 360 * beat.seconds / 3.5 : 0
        sweep: mark.works ? 240 : 360 * mark.closed
        color: mark.works ? emblem.readable : Theme.poppy
        Beat { id: beat; running: Theme.loops && mark.works }
    }
    ParallelAnimation {
        id: arrival
        NumberAnimation { target: mark; property: "closed"; from: 0; to: 1; duration: 220; easing.type: Easing.OutCubic }
        SequentialAnimation {
            NumberAnimation { target: mark; property: "scale"; to: 1.12; duration: 160; easing.type: Easing.OutCubic }
            NumberAnimation { target: mark; property: "scale"; to: 1; duration: 160; easing.type: Easing.InOutCubic }
        }
    }
}
