import QtQuick
import Korvo.Models
import Korvo.Design

// One of a few, side by side. Left and Right choose too.
Surface {
    id: choice

    property var names: []
    property int picked: 0
    property string hint
    signal chosen(int index)

    Accessible.role: Accessible.PageTabList
    Accessible.name: hint
    Keys.onLeftPressed: if (picked > 0) chosen(picked - 1)
    Keys.onRightPressed: if (picked < names.length - 1) chosen(picked + 1)
    activeFocusOnTab: true
    implicitWidth: 90 * names.length
    implicitHeight: 34 * Math.max(1, Theme.textScale)
    radius: Theme.radius.field
    color: Theme.faint(Theme.ink, Theme.dark ? 0.07 : 0.05)
    ring: activeFocus ? Theme.faint(Theme.accent, 0.5) : "transparent"

    Surface {
        x: 2 + choice.picked * width
        y: 2
        width: (choice.width - 4) / choice.names.length
        height: choice.height - 4
        radius: choice.radius - 2
        color: Theme.dark ? Theme.faint(Theme.ink, 0.13) : Theme.sidebarRaised
        edge: Theme.dark && !Theme.strong ? "transparent" : Theme.edge
        edgeWidth: Theme.edgeWidth
        Behavior on x { Glide { moment: "select" } }
    }
    Row {
        x: 2
        Repeater {
            model: choice.names
            Label {
                id: name
                required property string modelData
                required property int index
                Accessible.role: Accessible.PageTab
                Accessible.name: modelData
                Accessible.selected: index === choice.picked
                Accessible.onPressAction: choice.chosen(index)
                width: (choice.width - 4) / choice.names.length
                height: choice.height
                horizontalAlignment: Text.AlignHCenter
                verticalAlignment: Text.AlignVCenter
                elide: Text.ElideRight
                role: index === choice.picked ? "lineStrong" : "lineMedium"
                text: modelData
                color: index === choice.picked ? Theme.ink : Theme.mutedOnWash
                MouseArea { anchors.fill: parent; onPressed: choice.chosen(name.index) }
            }
        }
    }
}
