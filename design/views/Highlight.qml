import QtQuick
import Korvo.Models
import Korvo.Design

// The ground of the chosen row, which glides to the next one that is chosen. It stands in the same item as the rows, before
// them. Where `list` changes, the rows are others, and nothing glides.
Surface {
    id: highlight

    property Item row
    property var list
    property bool glides: false

    onListChanged: glides = false
    onRowChanged: Qt.callLater(() => { highlight.glides = true })
    x: row ? row.x + 8 : 0
    y: row ? row.y : 0
    width: row ? row.width - 16 : 0
    height: row ? row.height : 0
    visible: !!row
    radius: Theme.radius.row
    color: Theme.sidebarSelected
    edge: Theme.strong ? Theme.muted : "transparent"
    edgeWidth: 1
    Behavior on y { enabled: highlight.glides && !Theme.calm; Glide { moment: "select" } }
    Behavior on height { enabled: highlight.glides && !Theme.calm; Glide { moment: "select" } }
}
