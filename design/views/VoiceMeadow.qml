import QtQuick
import Korvo.Models
import Korvo.Design

// Grass along the bottom of a voice page: it grows in, sways with the voice and parts under the pointer.
Meadow {
    id: meadow

    property string mood: "idle"   // it follows the voice while listening and speaking
    property real voice: 0         // how loud it is, 0 to 1
    property real born: -1

    seconds: beat.seconds % 5500
    age: Theme.loops && born >= 0 ? Math.min(2, beat.seconds - born) : 2
    level: Theme.loops && (mood === "listening" || mood === "speaking") ? 0.55 * Math.min(1, Math.max(0, voice)) : 0
    dark: Theme.dark
    parting: pointer.hovered && !Theme.calm ? 1 : 0
    Behavior on parting { NumberAnimation { duration: 280; easing.type: Easing.InOutQuad } }

    HoverHandler { id: pointer; onPointChanged: if (hovered) meadow.finger = point.position }
    Beat {
        id: beat
        rate: 30
        running: Theme.loops
        onSecondsChanged: if (meadow.born < 0) meadow.born = seconds
    }
}
