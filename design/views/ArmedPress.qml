import QtQuick
import Korvo.Models
import Korvo.Design

// Destroys something, so it ignores whoever clicks before having read: it can be pressed half a second after it has appeared,
// and then once. A line along its foot shows how long that takes.
Press {
    id: button

    property bool ready: true    // but for that
    property bool armed: false
    property bool acted: false
    property real part: 0
    readonly property int delay: Math.max(500, Application.styleHints.mouseDoubleClickInterval)

    function arm() {
        armed = acted = false
        part = 0
        if (visible) {
            wait.restart()
            if (!Theme.calm)
                bar.restart()
        } else {
            wait.stop()
            bar.stop()
        }
    }

    size: 34
    tint: Theme.danger
    wraps: true
    tip: Texts.cantBeUndone
    takesReturn: false
    enabled: ready && armed && !acted
    Accessible.description: Texts.cantBeUndone
    onClicked: acted = true
    onVisibleChanged: arm()
    Component.onCompleted: arm()

    Timer { id: wait; interval: button.delay; onTriggered: button.armed = true }
    NumberAnimation { id: bar; target: button; property: "part"; from: 0; to: 1; duration: button.delay }
    Surface {
        x: 8
        y: parent.height - height
        visible: !button.armed && button.part > 0
        width: (parent.width - 16) * button.part
        height: 2
        radius: 1
        color: Theme.danger
    }
}
