import QtQuick
import Korvo.Content
import Korvo.Design
import Korvo.Models

// What stands in the corner of a code block: its language and Copy.
Row {
    id: tools

    required property var reply
    required property int block
    property string language

    height: press.height
    spacing: 2

    Label {
        anchors.verticalCenter: parent.verticalCenter
        role: "tag"
        text: press.copied ? Texts.copied : tools.language
        color: press.copied ? Theme.accent : Theme.muted
    }
    CopyIcon { id: press; onCopy: tools.reply.copyBlock(tools.block) }
}
