import QtQuick
import Korvo.Models
import Korvo.Design

// An agent's helpers, as dots on its ring that circle while it works. More than five are counted at the end.
Item {
    id: dots

    property int count
    property bool moves
    property color color
    property color halo
    readonly property real unit: width / 48

    Beat { id: beat; running: Theme.loops && dots.moves }
    Repeater {
        model: Math.min(6, dots.count)
        Surface {
            id: dot
            required property int index
            readonly property real angle: (32 * index - 50 + (dots.moves ? 360 * beat.seconds / 14 : 0)) * Math.PI / 180
            readonly property bool counts: index === 5

            x: dots.width / 2 + 21 * dots.unit * Math.cos(angle) - width / 2
            y: dots.width / 2 + 21 * dots.unit * Math.sin(angle) - width / 2
            width: (counts ? 13 : 9.8) * dots.unit
            height: width
            radius: width / 2
            color: dots.halo
            Surface {
                anchors.centerIn: parent
                visible: !dot.counts
                width: 5.8 * dots.unit
                height: width
                radius: width / 2
                color: dots.color
            }
            Label { // stays upright
                anchors.centerIn: parent
                visible: dot.counts
                font { pixelSize: Math.max(8, 9 * dots.unit); weight: Font.Bold }
                text: "+" + (dots.count - 5)
                color: dots.color
            }
        }
    }
}
