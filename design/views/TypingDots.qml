import QtQuick
import Korvo.Models
import Korvo.Design

// Somebody is about to answer: three dots light up in turn.
Row {
    id: dots

    readonly property int lit: Theme.loops && beat.seconds ? Math.floor(beat.seconds / 0.4) % 3 : -1

    spacing: 4
    Repeater {
        model: 3
        Surface {
            required property int index
            width: 8; height: 8; radius: 4
            color: Theme.faint(Theme.muted, dots.lit < 0 || dots.lit === index ? 1 : 0.35)
            Behavior on color { ColorAnimation { duration: 300 } }
        }
    }
    Item { width: 0; height: 8; Beat { id: beat; rate: 5; running: Theme.loops && dots.visible } }
}
