import QtQuick
import Korvo.Models
import Korvo.Design

// Tells a size for a moment, over what has it: "13 px" above "80 × 24".
Surface {
    property alias title: title.text
    property alias detail: detail.text

    Accessible.role: Accessible.StaticText
    Accessible.name: title.text + ", " + detail.text
    implicitWidth: Math.max(title.implicitWidth, detail.implicitWidth) + 32
    implicitHeight: column.height + 18
    radius: Theme.radius.medium
    color: Theme.faint(Theme.dark ? Theme.groupedRowRaised : Theme.canvas, 0.94)
    edge: Theme.edge
    edgeWidth: Theme.edgeWidth
    lift: 1
    Column {
        id: column
        anchors.centerIn: parent
        spacing: 2
        Digits { id: title; anchors.horizontalCenter: parent.horizontalCenter; role: "rowStrong"; Accessible.ignored: true }
        Digits { id: detail; anchors.horizontalCenter: parent.horizontalCenter; role: "tag"; color: Theme.muted; Accessible.ignored: true }
    }
}
