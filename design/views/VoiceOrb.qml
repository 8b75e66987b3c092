import QtQuick
import Korvo.Models
import Korvo.Design

// The voice orb: what a voice conversation is doing. Moods fade into each other; touched, it sends a ripple from there.
Item {
    id: orb

    property string mood: "idle"   // listening, thinking, speaking, resting
    property real voice: -1        // how loud it is, 0 to 1; below 0: as if somebody spoke
    property real size: 96
    property real reveal: 1
    property real held: 0
    property int count: 0
    property bool hovered: false
    property point finger: Qt.point(9, 9)
    property real parting: 0
    property string shown          // the mood so far; none before the first one
    readonly property bool alive: Theme.loops

    function touch(x, y) { // in radii from the middle
        if (Theme.calm)
            return
        face.origin = Qt.point(x, y)
        wave.restart()
    }

    onMoodChanged: {
        if (!shown)
            return
        face.before = shown
        shown = mood
        fade.restart()
    }
    Component.onCompleted: shown = mood
    implicitWidth: size
    implicitHeight: size

    Orb {
        id: face
        anchors.fill: parent
        mood: orb.mood
        seconds: orb.alive && beat.seconds ? beat.seconds % 3600 : 0.6
        voice: orb.alive ? orb.voice : 0.8
        reveal: orb.reveal
        held: orb.held
        count: orb.count
        hovered: orb.hovered
        finger: orb.finger
        parting: orb.alive ? orb.parting : 0
        dark: Theme.dark
        strong: Theme.strong
    }
    Beat {
        id: beat
        rate: orb.mood === "resting" ? 10 : orb.mood === "idle" ? 15 : orb.voice >= 0 && orb.mood !== "thinking" ? 60 : 30
        running: orb.alive
    }
    NumberAnimation { id: fade; target: face; property: "blend"; from: 0; to: 1; duration: Theme.calm ? 150 : 450; easing.type: Easing.InOutQuad }
    NumberAnimation { id: wave; target: face; property: "ripple"; from: 0; to: 1; duration: 700; easing.type: Easing.OutCubic }
}
