import QtQuick
import Korvo.Models
import Korvo.Design

// Where there is nothing yet: why, and what to do. It stands a little above the middle.
Column {
    id: empty

    property string icon
    property string title
    property string message
    property string note           // comes and goes without moving the rest
    property bool busy: false
    property bool brand: false
    default property alias action: action.data

    x: (parent.width - width) / 2
    y: Math.max(32, (parent.height - height) * 0.45)
    width: Math.min(380 * Math.min(1.5, Theme.textScale), parent.width - 32)
    spacing: 8

    BrandMark { anchors.horizontalCenter: parent.horizontalCenter; visible: empty.brand; size: 40; height: 48 }
    Icon { anchors.horizontalCenter: parent.horizontalCenter; visible: empty.icon && !empty.brand; name: empty.icon; size: 24; height: 30; color: Theme.muted }
    Label {
        width: parent.width
        horizontalAlignment: Text.AlignHCenter
        role: empty.brand ? "title" : "cardTitle"
        wrapMode: Text.Wrap
        text: empty.title
        Accessible.role: Accessible.Heading
        Accessible.name: text
    }
    Label { width: parent.width; visible: text; horizontalAlignment: Text.AlignHCenter; role: "row"; lineHeight: 1.25; wrapMode: Text.Wrap; text: empty.message; color: Theme.muted }
    Row { id: action; anchors.horizontalCenter: parent.horizontalCenter; visible: children.length; topPadding: 8; spacing: 8 }
    Item {
        width: parent.width
        height: 24
        Row {
            anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom }
            visible: empty.note
            spacing: 4
            StateMark { anchors.verticalCenter: parent.verticalCenter; visible: empty.busy; shows: "working" }
            Label { anchors.verticalCenter: parent.verticalCenter; role: "line"; text: empty.note; color: Theme.muted }
        }
    }
}
