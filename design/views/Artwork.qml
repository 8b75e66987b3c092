import QtQuick
import Korvo.Models
import Korvo.Design

// A guided page's picture. `badge`: unsure, alert, approved. `mood` moves it once when it is shown: recoverable shakes it,
// failed lets it sink a little, celebrating lets it grow in; floating goes on.
Item {
    id: artwork

    property string name           // island, laptop, phone, pebbles, pebblesMismatch, sprout, watch, lock, bell, camera, hourglass
    property real size: 220
    property bool dimmed: false
    property string badge
    property string mood: "still"
    property real shake: 0

    function play() {
        moves.stop()
        grow.stop()
        shake = 0
        picture.scale = 1
        if (Theme.calm)
            return
        if (mood === "recoverable")
            moves.start()
        if (mood === "celebrating")
            grow.start()
    }

    onMoodChanged: play()
    Component.onCompleted: play()
    implicitWidth: size
    implicitHeight: size

    SequentialAnimation {
        id: moves
        PauseAnimation { duration: 350 }
        NumberAnimation { target: artwork; property: "shake"; from: 0; to: 1; duration: 550; easing.type: Easing.OutQuad }
    }
    SequentialAnimation {
        id: grow
        PropertyAction { target: picture; property: "scale"; value: 0.55 }
        PauseAnimation { duration: 350 }
        NumberAnimation { target: picture; property: "scale"; to: 1; duration: 600; easing { type: Easing.OutBack; overshoot: 1.3 } }
    }
    Beat { id: beat; rate: 30; running: Theme.loops && artwork.mood === "floating" }

    Item {
        id: picture
        x: 8 * (1 - artwork.shake) * Math.sin(6 * Math.PI * artwork.shake)
        y: artwork.mood === "failed" ? 6 : artwork.mood === "floating" ? -3 + 3 * Math.cos(Math.PI * beat.seconds / 3.2) : 0
        width: artwork.size
        height: artwork.size
        transformOrigin: Item.Bottom
        Drawing { name: artwork.name; size: artwork.size; grey: artwork.dimmed; opacity: artwork.dimmed ? Theme.dimmed(0.55) : 1 }
        Surface {
            visible: artwork.badge
            x: Math.round(artwork.size * 0.69)
            y: x
            width: Math.round(artwork.size * 0.19) + 6
            height: width
            radius: width / 2
            color: artwork.badge === "unsure" ? Theme.poppy : artwork.badge === "alert" ? Theme.destructiveFill : Theme.accent
            edge: Theme.canvas
            edgeWidth: 3
            Icon {
                anchors.centerIn: parent
                name: artwork.badge === "unsure" ? "question-mark" : artwork.badge === "alert" ? "exclamation-mark" : "check"
                weight: "bold"
                size: Math.round(parent.width * 0.5)
                color: artwork.badge === "unsure" ? Theme.overPoppy : artwork.badge === "alert" ? "#FFFFFF" : Theme.overAccent
            }
        }
    }
}
