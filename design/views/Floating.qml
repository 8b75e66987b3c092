import QtQuick
import Korvo.Models
import Korvo.Design

// What lies over the window: a sheet, a menu, a popover. `tip`: where a popover points at its button, from the left.
Surface {
    id: floating

    property bool raised: false // lies over a sheet
    property real tip: -1

    radius: Theme.radius.medium
    color: Theme.dark ? (raised ? Theme.groupedRowRaised : Theme.groupedRow) : Theme.canvas
    edge: Theme.strong ? Theme.muted : Theme.faint(Theme.ink, Theme.dark ? 0.16 : 0.14)
    edgeWidth: Theme.edgeWidth
    lift: 2

    MouseArea { anchors.fill: parent; hoverEnabled: true; acceptedButtons: Qt.AllButtons } // what lies below isn't meant
    Tip {
        x: floating.tip - width / 2
        y: 1 - height
        visible: floating.tip >= 0
        color: floating.color
        edge: floating.edge
    }
}
