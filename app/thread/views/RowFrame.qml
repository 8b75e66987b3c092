import QtQuick
import Korvo.Design
import Korvo.Models

// What stands above each row: the distance to the one before it, and the line that says when.
Item {
    id: frame

    property var row
    default property alias content: content.data
    readonly property bool isYours: row && row.kind === "you"
    readonly property real gap: !row || row.gap === "none" ? 0 : row.gap === "run" ? (isYours ? 6 : 10) : isYours ? 28 : 20

    implicitHeight: content.y + content.childrenRect.height

    Label {
        id: day
        visible: text
        y: frame.gap
        width: parent.width
        horizontalAlignment: Text.AlignHCenter
        role: "tag"
        color: Theme.muted
        text: frame.row ? frame.row.day : ""
    }
    Item {
        id: content
        y: frame.gap + (day.visible ? day.height + 20 : 0)
        width: parent.width
    }
}
