import QtQuick
import Korvo.Models
import Korvo.Design

// Tells a size for a moment, over what has it: "13 px" above "80 × 24".
Surface {
    property alias title: title.text
    property alias detail: detail.text

    Accessible.role: Accessible.StaticText
    Accessible.name: title.text + ", " + detail.text
    implicitWidth: Math.ceil(Math.max(title.implicitWidth, detail.implicitWidth) / 8) * 8 + 32 // a digit more or less moves nothing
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
        Label { id: title; anchors.horizontalCenter: parent.horizontalCenter; role: "rowStrong"; Accessible.ignored: true }
        Label { id: detail; anchors.horizontalCenter: parent.horizontalCenter; role: "tag"; color: Theme.muted; Accessible.ignored: true }
    }
}
