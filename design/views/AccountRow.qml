import QtQuick
import Korvo.Models

// One account of an agent's provider. What stands inside are its buttons, which a pause doesn't dim; where it's narrow they
// go below.
Item {
    id: row

    property string agent: "claude"
    property int shade: 0
    property string title
    property string detail
    property bool working: false
    property bool paused: false
    property real limit: -1
    default property alias actions: actions.data
    readonly property bool wide: who.implicitWidth + actions.width + 12 <= width

    Accessible.role: Accessible.Grouping
    Accessible.name: title + ", " + detail
    implicitHeight: wide ? Math.max(who.height, actions.height) : who.height + 12 + actions.height

    Row {
        id: who
        y: row.wide ? (row.height - height) / 2 : 0
        spacing: 12
        opacity: row.paused ? Theme.dimmed(0.55) : 1
        AgentMark { anchors.verticalCenter: parent.verticalCenter; size: 32; agent: row.agent; shade: row.shade; doing: row.working ? "working" : "idle"; limit: row.limit; silent: true }
        Column {
            anchors.verticalCenter: parent.verticalCenter
            spacing: 2
            Label { width: Math.min(implicitWidth, row.width - 44); elide: Text.ElideRight; role: "rowStrong"; text: row.title; Accessible.ignored: true }
            Label { width: Math.min(implicitWidth, row.width - 44); elide: Text.ElideRight; role: "line"; text: row.detail; color: Theme.muted; Accessible.ignored: true }
        }
    }
    Row {
        id: actions
        x: row.wide ? row.width - width : 44
        y: row.wide ? (row.height - height) / 2 : who.height + 12
        spacing: 8
    }
}
