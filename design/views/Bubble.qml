import QtQuick
import Korvo.Models
import Korvo.Design

// What the person said, on the right in ink; or what somebody else did, on the left.
Item {
    id: bubble

    property string text
    property bool own: true
    property bool highlighted: false
    readonly property real most: Math.min(520 * Theme.textScale, width * 0.8)

    implicitHeight: words.height + 18

    Surface {
        x: bubble.own ? parent.width - width : 0
        width: words.width + 28
        height: parent.height
        radius: Theme.radius.bubble
        color: bubble.own ? Theme.ink : Theme.surface
        edge: bubble.highlighted ? Theme.poppy : "transparent"
        edgeWidth: 1.5

        Label {
            id: words
            x: 14
            y: 11 // optically in the middle
            width: Math.min(implicitWidth, bubble.most - 28)
            role: "message"
            lineHeight: 1.2
            wrapMode: Text.Wrap
            text: bubble.text
            color: bubble.own ? Theme.canvas : Theme.ink
        }
    }
}
