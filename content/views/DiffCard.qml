import QtQuick
import Korvo.Content
import Korvo.Design
import Korvo.Models

// A diff: what it changed, Copy, and its lines, which scroll by themselves where there are many.
Surface {
    id: card

    property string text
    property string path           // where the diff itself names no file
    property bool showsTotals: true
    property real most: 540 // pixels of lines

    implicitHeight: header.height + lines.height + 5 // the corners are round
    radius: Theme.radius.field
    color: Theme.canvas
    edge: Theme.edge
    edgeWidth: Theme.edgeWidth

    Item {
        id: header
        width: parent.width
        height: 34 * Math.max(1, Theme.textScale)

        Icon { id: sign; x: 12; anchors.verticalCenter: parent.verticalCenter; name: "file-code"; size: 15 * Theme.textScale; color: Theme.muted }
        Label {
            x: sign.x + sign.size + 7
            anchors.verticalCenter: parent.verticalCenter
            width: Math.max(0, (counts.visible ? counts.x : copy.x) - x - 12)
            role: "codeSmall"
            elide: Text.ElideMiddle
            text: lines.files.length === 1 ? lines.files[0] : lines.files.length ? "" : card.path
        }
        Changes {
            id: counts
            anchors { right: copy.left; rightMargin: 8; verticalCenter: parent.verticalCenter }
            visible: card.showsTotals
            added: lines.added
            removed: lines.removed
        }
        CopyIcon {
            id: copy
            anchors { right: parent.right; rightMargin: 6; verticalCenter: parent.verticalCenter }
            label: Texts.copyDiff
            onCopy: lines.copy()
        }
        Line {}
    }
    DiffText {
        id: lines
        x: 1
        y: header.height
        width: parent.width - 2
        height: Math.min(card.most, contentHeight)
        style: ReplyLook
        text: card.text
    }
    Surface { // where one is
        x: parent.width - width - 3
        y: lines.y + lines.contentY / Math.max(1, lines.contentHeight) * lines.height
        width: 5
        height: Math.max(24, lines.height * lines.height / Math.max(1, lines.contentHeight))
        visible: lines.contentHeight > lines.height
        radius: 2.5
        color: Theme.faint(Theme.ink, 0.3)
    }
}
