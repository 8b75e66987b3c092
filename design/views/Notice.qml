import QtQuick
import Korvo.Models
import Korvo.Design

// What stands in the way, in one sentence, and the way on. `tone`: quiet, waiting, failed. What stands inside are its buttons.
Surface {
    id: notice

    property string text
    property string reason
    property string words          // as the computer said it
    property string tone: "quiet"
    property bool busy: false
    property bool framed: true     // not where it stands in a list
    default property alias actions: actions.data

    readonly property bool acts: actions.visibleChildren.length > 0
    readonly property bool wide: !Theme.roomy && width > 320 // its buttons stand beside the sentence
    readonly property real inset: framed ? 12 : 0

    implicitHeight: 2 * inset + (!acts ? parts.height : wide ? Math.max(parts.height, actions.height - 4) : parts.height + actions.height + 10)
    radius: Theme.radius.medium
    edge: framed ? Theme.edge : "transparent"
    edgeWidth: Theme.edgeWidth

    StateMark {
        id: mark
        x: notice.inset - 2
        y: notice.inset + (first.implicitHeight / first.lineCount - height) / 2
        shows: notice.busy ? "working" : notice.tone === "waiting" ? "approval" : notice.tone === "failed" ? "failed" : "offline"
    }
    Column {
        id: parts
        x: mark.x + mark.width + 6
        y: notice.inset
        width: (notice.wide && notice.acts ? actions.x - 12 : notice.width - notice.inset) - x
        spacing: 3
        Label { id: first; role: notice.reason ? "rowStrong" : "row"; width: parent.width; wrapMode: Text.Wrap; text: notice.text }
        Label { visible: text; role: "line"; width: parent.width; wrapMode: Text.Wrap; lineHeight: 1.15; text: notice.reason; color: Theme.mutedOnWash }
        Label { visible: text; topPadding: 4; role: "codeSmall"; width: parent.width; wrapMode: Text.Wrap; lineHeight: 1.15; text: notice.words; color: Theme.mutedOnWash }
    }
    Row {
        id: actions
        x: notice.wide ? notice.width - width - Math.max(0, notice.inset - 2) : parts.x
        y: notice.wide ? Math.max(0, notice.inset - 4) : parts.y + parts.height + 10
        spacing: 6
    }
}
