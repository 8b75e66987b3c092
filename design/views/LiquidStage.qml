import QtQuick
import Korvo.Models

// Switches between writing and talking: the message box melts into the voice orb and back. The three items of the text state
// and the orb's place stand inside the stage; while it moves, the liquid is drawn in their stead.
Item {
    id: stage

    property bool voice: false
    property Item capsule
    property Item leading              // the round buttons beside it, if there are some
    property Item trailing
    property Item sphere
    property string mood: "listening"
    property real level: -1            // how loud it is
    readonly property string phase: moving ? (voice ? "rising" : "falling") : voice ? "voice" : "text"
    readonly property bool moving: rise.running || fall.running
    property real progress: voice ? 1 : 0

    function placeOf(item) { return item && item.width > 0 ? item.mapToItem(stage, Qt.rect(0, 0, item.width, item.height)) : Qt.rect(0, 0, 0, 0) }
    function turn() { // a new turn clears what the last one left
        rise.stop()
        fall.stop()
        if (Theme.calm || !capsule || !sphere) {
            progress = voice ? 1 : 0
            return
        }
        liquid.capsule = placeOf(capsule)
        liquid.leading = placeOf(leading)
        liquid.trailing = placeOf(trailing)
        liquid.sphere = placeOf(sphere)
        liquid.rising = voice
        if (voice)
            rise.start()
        else
            fall.start()
    }

    onVoiceChanged: turn()
    Component.onCompleted: {
        rise.stop()
        fall.stop()
        progress = voice ? 1 : 0
    }

    Binding { target: stage.capsule; property: "opacity"; value: stage.phase === "text" ? 1 : 0 }
    Binding { target: stage.leading; property: "opacity"; value: stage.phase === "text" ? 1 : 0 }
    Binding { target: stage.trailing; property: "opacity"; value: stage.phase === "text" ? 1 : 0 }
    Binding { target: stage.sphere; property: "opacity"; value: stage.phase === "voice" ? 1 : 0 }

    NumberAnimation { // swings past its end, as a spring does
        id: rise
        target: stage
        property: "progress"
        to: 1
        duration: 620
        easing { type: Easing.OutBack; overshoot: 1.1 }
    }
    NumberAnimation {
        id: fall
        target: stage
        property: "progress"
        to: 0
        duration: 520
        easing { type: Easing.BezierSpline; bezierCurve: [0.45, 0, 0.2, 1, 1, 1] }
    }
    LiquidBody {
        id: liquid
        anchors.fill: parent
        z: 1
        visible: stage.moving
        progress: stage.progress
        VoiceOrb {
            x: liquid.dots.x
            y: liquid.dots.y
            size: liquid.dots.width
            visible: liquid.reveal > 0
            reveal: liquid.reveal
            count: Math.min(19, Math.max(9, Math.round(0.84 * liquid.sphere.width / 18 + 5) | 1))
            mood: stage.mood
            voice: stage.level
        }
    }
}
