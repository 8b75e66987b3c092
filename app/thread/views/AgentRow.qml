import QtQuick
import Korvo.Content

// What the agent said.
RowFrame {
    id: agent
    property TextSelection selection
    property real viewTop: -1e9
    property real viewBottom: 1e9
    readonly property alias isDragged: reply.isDragged
    signal selecting(real y) // in the row

    ReplyView {
        id: reply
        width: parent.width
        reply: agent.row.reply
        isGrowing: agent.row.isLive
        key: agent.row.id
        time: agent.row.time
        selection: agent.selection
        viewTop: agent.viewTop - parent.y
        viewBottom: agent.viewBottom - parent.y
        onSelecting: y => agent.selecting(y + parent.y)
    }
}
