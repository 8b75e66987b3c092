import QtQuick
import Korvo.Content
import Korvo.Design
import Korvo.Models

// What stands in the corner of a code block: its language and Copy. The code may pass below it.
Surface {
    id: tools

    required property var reply
    required property int block
    property string language

    width: row.width + 10
    height: 24
    radius: Theme.radius.small
    color: Theme.surface

    Row {
        id: row
        x: 8
        anchors.verticalCenter: parent.verticalCenter
        spacing: 2
        Label {
            anchors.verticalCenter: parent.verticalCenter
            role: "tag"
            text: press.copied ? Texts.copied : tools.language
            color: press.copied ? Theme.accent : Theme.muted
        }
        CopyIcon { id: press; onCopy: tools.reply.copyBlock(tools.block) }
    }
}
