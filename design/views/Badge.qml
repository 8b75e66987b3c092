import QtQuick
import Korvo.Models
import Korvo.Design

// A short word or a number on a pill. `tone`: quiet, accent, waiting, danger.
Surface {
    id: badge

    property string text
    property string tone: "quiet"
    property bool dot: false
    readonly property color strong: tone === "waiting" ? Theme.poppy : tone === "danger" ? Theme.danger
                                  : tone === "accent" ? Theme.accent : Theme.muted

    Accessible.role: Accessible.StaticText
    Accessible.name: text
    implicitWidth: Math.max(words.width + 14, implicitHeight)
    implicitHeight: Math.max(18, words.height + 4)
    radius: height / 2
    color: tone === "quiet" ? Theme.hover : Theme.faint(strong, 0.16)

    Row {
        id: words
        anchors.centerIn: parent
        spacing: 5
        Surface {
            anchors.verticalCenter: parent.verticalCenter
            visible: badge.dot
            width: 6; height: 6; radius: 3
            color: badge.strong
        }
        Label {
            role: "tagStrong"
            text: badge.text
            color: badge.tone === "waiting" ? Theme.poppyShades.words : badge.tone === "danger" ? Theme.dangerShades.words
                 : badge.tone === "accent" ? Theme.accentShades.words : Theme.ink
            Accessible.ignored: true
        }
    }
}
