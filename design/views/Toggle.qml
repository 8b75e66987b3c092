import QtQuick
import Korvo.Models
import Korvo.Design

// On or off. The caller keeps the value: `on: settings.x; onToggled: settings.x = !on`.
Surface {
    id: toggle

    property bool on: false
    property string hint
    signal toggled

    Accessible.role: Accessible.CheckBox
    Accessible.name: hint
    Accessible.checkable: true
    Accessible.checked: on
    Accessible.onToggleAction: toggled()
    Accessible.onPressAction: toggled()
    Keys.onSpacePressed: event => { if (!event.isAutoRepeat) toggled() }
    activeFocusOnTab: true
    implicitWidth: 34
    implicitHeight: 20
    radius: 10
    color: Theme.mix(Theme.faint(Theme.ink, Theme.strong ? 0.5 : 0.22), Theme.accent, (knob.x - 2) / 14)
    ring: activeFocus ? Theme.faint(Theme.accent, 0.5) : "transparent"
    opacity: enabled ? 1 : Theme.dimmed(0.45)
    Surface {
        id: knob
        x: toggle.on ? 16 : 2
        y: 2
        width: 16; height: 16; radius: 8
        color: toggle.on ? Theme.overAccent : "#FFFFFF"
        Behavior on x { Glide { moment: "press" } }
    }
    MouseArea { anchors.fill: parent; onClicked: toggle.toggled() }
}
