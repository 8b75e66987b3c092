import QtQuick
import Korvo.Models
import Korvo.Design

// Messages that wait for the agent, above the composer. `held`: after a stop they wait for the person, and `note` says so.
Column {
    id: queue

    property var messages: []
    property bool held: false
    property bool now: true        // the first can go at once
    property string note
    property string first          // "Next"
    property string then           // "Then"
    property string waits          // "Held"
    property string send           // "Send now"
    property string remove         // "Remove from queue"
    signal sent(int index)
    signal removed(int index)
    signal edited(int index)       // its words were clicked, to change them

    spacing: 4

    Label { visible: text; width: parent.width; bottomPadding: 4; wrapMode: Text.Wrap; role: "line"; text: queue.note; color: queue.held ? Theme.warning : Theme.muted }
    Repeater {
        model: queue.messages
        Item {
            id: row
            required property string modelData
            required property int index
            readonly property bool pointed: pointer.hovered || send.activeFocus || cross.activeFocus
            readonly property bool sends: queue.now && !index && (queue.held || pointed)

            Accessible.role: Accessible.ListItem
            Accessible.name: place.text + ", " + modelData
            width: queue.width
            height: Math.max(26, words.height + 8)

            Label { id: place; anchors.verticalCenter: parent.verticalCenter; role: "line"; text: queue.held ? queue.waits : row.index ? queue.then : queue.first; color: queue.held ? Theme.warning : Theme.muted; Accessible.ignored: true }
            Surface {
                x: Math.max(40, place.width + 10)
                width: (row.index ? cross.x - 8 : send.x - 6) - x
                height: parent.height
                radius: height / 2
                color: row.pointed ? Theme.mix(Theme.surface, Theme.ink, 0.06) : Theme.surface
                MouseArea { anchors.fill: parent; onClicked: queue.edited(row.index) }
                Label { id: words; x: 12; anchors.verticalCenter: parent.verticalCenter; width: parent.width - 24; role: "line"; elide: Text.ElideRight; maximumLineCount: 1; text: row.modelData; Accessible.ignored: true }
            }
            Press { id: send; x: cross.x - width - 6; anchors.verticalCenter: parent.verticalCenter; visible: !row.index; opacity: row.sends ? 1 : 0; enabled: row.sends || activeFocus; size: 24; text: queue.send; onClicked: queue.sent(row.index) }
            Press { id: cross; anchors { right: parent.right; verticalCenter: parent.verticalCenter } look: "ghost"; size: 20; iconSize: 12; icon: "x"; hint: queue.remove; onClicked: queue.removed(row.index) }
            HoverHandler { id: pointer }
        }
    }
}
