import QtQuick
import Korvo.Models
import Korvo.Design

// A computer by its kind, as hosts name it: "mac_studio", "linux_desktop" … Sizes: 40 in rows, 96, 168.
Item {
    id: computer

    property string kind: "other"
    property string shows: "online" // offline, waiting, updating
    property real progress: -1      // of an update; unknown below 0
    property real size: 40
    readonly property bool inRow: size <= 40
    readonly property var drawings: ({
        mac_studio: "macStudio", mac_mini: "macMini", macbook: "macBook", imac: "iMac", linux_desktop: "linuxDesktop",
        mini_pc: "miniPC", server: "server"
    })

    implicitWidth: size + (inRow ? 8 : 0)
    implicitHeight: implicitWidth

    Surface {
        anchors.fill: parent
        visible: computer.inRow
        radius: Theme.radius.medium
        color: Theme.surface
        opacity: picture.opacity
    }
    Drawing {
        id: picture
        anchors.centerIn: parent
        name: "computer-" + (computer.drawings[computer.kind] || "other")
        size: computer.size
        grey: computer.shows === "offline"
        opacity: grey ? Theme.dimmed(0.6) : 1
    }
    Surface {
        anchors { right: parent.right; top: parent.top; margins: computer.inRow ? -2 : computer.size * 0.06 }
        visible: computer.shows === "waiting"
        width: computer.size > 96 ? 20 : 12
        height: width
        radius: width / 2
        color: Theme.poppy
        edge: Theme.canvas
        edgeWidth: 2
    }
    Progress {
        anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom; bottomMargin: computer.inRow ? -4 : -8 }
        visible: computer.shows === "updating"
        width: computer.size * 0.56
        height: computer.inRow ? 2 : 4
        part: computer.progress
    }
}
