import QtQuick
import Korvo.Models
import Korvo.Design

// A thin bar: how far something has come, or how much is left. Below 0 the amount is unknown and a piece glides along.
Surface {
    id: bar

    property real part: 0
    property string hint
    property color tint: Theme.accent
    property real moment: beat.seconds / 1.4 % 1

    Accessible.role: Accessible.ProgressBar
    Accessible.name: hint
    implicitWidth: 120
    implicitHeight: 4
    radius: height / 2
    color: Theme.mix(Theme.canvas, Theme.border, Theme.dark ? 1 : 0.8)
    Surface {
        readonly property real from: bar.part < 0 ? bar.width * (1.35 * (Theme.loops ? bar.moment : 0.5) - 0.35) : 0
        readonly property real to: bar.part < 0 ? from + bar.width * 0.35 : Math.max(bar.height, bar.width * Math.min(1, bar.part))
        x: Math.max(0, from)
        width: Math.max(0, Math.min(bar.width, to) - x)
        visible: bar.part !== 0
        height: bar.height
        radius: bar.radius
        color: bar.tint
    }
    Beat { id: beat; rate: 30; running: Theme.loops && bar.part < 0 }
}
