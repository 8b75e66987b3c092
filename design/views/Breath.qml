import QtQuick
import Korvo.Models
import Korvo.Design

// A dot that tells that something is alive, by fading and coming back.
Item {
    id: dot

    property color color: Theme.accent
    property bool breathes: true
    readonly property real breath: Theme.loops && breathes && beat.seconds ? 0.5 + 0.5 * Math.cos(Math.PI * beat.seconds / 1.2) : 1

    implicitWidth: 8
    implicitHeight: 8
    Surface {
        anchors.centerIn: parent
        width: dot.width * (0.8 + 0.2 * dot.breath)
        height: width
        radius: width / 2
        color: Theme.faint(dot.color, 0.45 + 0.55 * dot.breath)
    }
    Beat { id: beat; rate: 15; running: Theme.loops && dot.breathes }
}
