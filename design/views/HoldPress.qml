import QtQuick
import Korvo.Models
import Korvo.Design

// Does something risky after it was held for 1.2 seconds. Let go early, nothing happens. By key and for assistive technology
// it asks by name instead (`asked`: its user shows a Confirmation and calls `fire`).
Item {
    id: button

    property string action       // "merge into main"
    property color tint: Theme.accent
    property bool sent: false
    property real held: 0        // 0 to 1
    readonly property bool holding: hold.running
    signal performed
    signal asked

    function fire() {
        if (!enabled || sent)
            return
        release()
        sent = true
        performed()
    }
    function release() {
        hold.stop()
        if (!sent)
            back.restart()
    }
    function ask(event) {
        if (!event.isAutoRepeat && enabled && !sent)
            asked()
    }

    Accessible.role: Accessible.Button
    Accessible.name: Texts.pressAndHold(action)
    Accessible.description: enabled ? Texts.asksToConfirmFirst : Texts.notAvailableYet
    Accessible.onPressAction: if (enabled && !sent) asked()
    Keys.onSpacePressed: event => ask(event)
    Keys.onReturnPressed: event => ask(event)
    activeFocusOnTab: true
    implicitWidth: 300
    implicitHeight: Math.max(40, words.height + 22)
    opacity: enabled ? 1 : Theme.dimmed(0.45)
    onEnabledChanged: if (!enabled) release()

    NumberAnimation { id: hold; target: button; property: "held"; from: 0; to: 1; duration: 1200; onFinished: button.fire() }
    NumberAnimation { id: back; target: button; property: "held"; to: 0; duration: Theme.motion.list }

    Item {
        id: body
        anchors { fill: parent; margins: button.holding && !Theme.calm ? 1 : 0 } // gives way a little
        Surface {
            anchors.fill: parent
            radius: height / 2
            color: button.tint
            ring: button.activeFocus ? Theme.faint(Theme.accent, 0.5) : "transparent"
        }
        Item { // the fill ends upright
            width: button.sent ? parent.width : parent.width * button.held
            height: parent.height
            clip: true
            Surface { width: body.width; height: body.height; radius: height / 2; color: Theme.mix(button.tint, Theme.dark ? "#FFFFFF" : "#000000", 0.25) }
        }
    }
    Label {
        id: words
        anchors.centerIn: parent
        width: Math.min(implicitWidth, parent.width - 32)
        horizontalAlignment: Text.AlignHCenter
        wrapMode: Text.Wrap
        role: "rowStrong"
        text: button.sent ? Texts.sendingHeld : button.holding ? Texts.keepHolding : Texts.pressAndHold(button.action)
        color: Theme.overAccent
        Accessible.ignored: true
    }
    MouseArea {
        anchors.fill: parent
        enabled: !button.sent
        onPressed: {
            back.stop()
            hold.restart()
        }
        onReleased: button.release()
        onCanceled: button.release()
        onPositionChanged: mouse => { // pulled away
            if (button.holding && (mouse.x < -28 || mouse.y < -28 || mouse.x > width + 28 || mouse.y > height + 28))
                button.release()
        }
    }
}
