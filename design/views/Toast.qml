import QtQuick
import Korvo.Models
import Korvo.Design

// A short message that comes and goes by itself.
Surface {
    id: toast

    property string text
    property bool waiting: false // it asks for the person

    Accessible.role: Accessible.AlertMessage
    Accessible.name: text
    implicitWidth: words.width + 32
    implicitHeight: Math.max(34, words.height + 16)
    radius: height / 2
    color: Theme.dark ? Theme.groupedRowRaised : Theme.canvas
    edge: Theme.dark && !Theme.strong ? Theme.faint(Theme.ink, 0.16) : Theme.edge
    edgeWidth: Theme.edgeWidth
    lift: 1
    Row {
        id: words
        anchors.centerIn: parent
        spacing: 8
        Surface { anchors.verticalCenter: parent.verticalCenter; visible: toast.waiting; width: 10; height: 10; radius: 5; color: Theme.poppy }
        Label { role: "rowStrong"; text: toast.text; Accessible.ignored: true }
    }
}
