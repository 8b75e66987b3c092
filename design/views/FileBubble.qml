import QtQuick
import Korvo.Models
import Korvo.Design

// A file in a conversation.
Surface {
    id: bubble

    property string name
    property string size
    property string icon: "file-text"
    property bool own: true // the person sent it
    readonly property color words: own ? Theme.canvas : Theme.ink

    Accessible.role: Accessible.StaticText
    Accessible.name: name + ", " + size
    implicitWidth: parts.width + 28
    implicitHeight: Math.max(36, parts.height + 16)
    radius: Theme.radius.bubble
    color: own ? Theme.ink : Theme.surface

    Row {
        id: parts
        anchors.centerIn: parent
        spacing: 8
        Icon { anchors.verticalCenter: parent.verticalCenter; name: bubble.icon; size: 16; color: bubble.words }
        Label { id: title; width: Math.min(220 * Theme.textScale, implicitWidth); role: "rowStrong"; elide: Text.ElideMiddle; text: bubble.name; color: bubble.words; Accessible.ignored: true }
        Label { anchors.baseline: title.baseline; role: "line"; text: bubble.size; color: Theme.faint(bubble.words, 0.7); Accessible.ignored: true }
    }
}
