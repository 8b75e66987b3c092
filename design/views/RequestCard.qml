import QtQuick
import Korvo.Models
import Korvo.Design

// What waits for the person: a question, an approval. Its parts stand inside, one below the other.
Surface {
    id: card

    property string title          // empty where the card above has said it
    property string aside          // the tool, quietly
    property string tone: "waiting" // failed, quiet
    default property alias parts: column.data

    Accessible.role: Accessible.Grouping
    Accessible.name: title
    implicitHeight: column.height + 26
    radius: Theme.radius.medium
    color: Theme.canvas
    edge: Theme.edge
    edgeWidth: Theme.edgeWidth

    Column {
        id: column
        x: 16
        y: 13
        width: parent.width - 32
        spacing: 10

        Item {
            width: parent.width
            height: heading.height
            visible: card.title
            Surface { anchors.verticalCenter: parent.verticalCenter; width: 8; height: 8; radius: 4; color: card.tone === "failed" ? Theme.danger : card.tone === "quiet" ? Theme.muted : Theme.poppy }
            Label { id: heading; x: 15; role: "lineStrong"; text: card.title; color: card.tone === "failed" ? Theme.danger : card.tone === "quiet" ? Theme.muted : Theme.warning; Accessible.ignored: true }
            Label { anchors { right: parent.right; baseline: heading.baseline } role: "tag"; text: card.aside; color: Theme.muted }
        }
    }
}
