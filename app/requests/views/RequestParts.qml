import QtQuick
import Korvo.Design
import Korvo.Models

// All that a tool would get. `seen` once the end of it was on screen with nothing folded.
Column {
    id: parts

    required property var asks
    property string subject
    property bool seen: false

    // Nothing above may hide its end: each of those that clip, down to the window.
    function look() {
        if (command.visible && command.folded)
            return
        for (let place = 0; place < longer.count; ++place)
            if (longer.itemAt(place).folded)
                return
        const end = mapToItem(null, 0, height).y
        if (end < 0 || end > Window.height)
            return
        for (let above = parent; above; above = above.parent)
            if (above.clip && (end < above.mapToItem(null, 0, 0).y || end > above.mapToItem(null, 0, above.height).y + 1))
                return
        seen = true
    }

    spacing: 10
    onSubjectChanged: seen = false
    Connections {
        target: parts.Window.window
        enabled: !parts.seen && parts.visible
        function onAfterAnimating() { parts.look() }
    }

    CommandBlock { id: command; width: parent.width; visible: text; text: parts.asks.command }
    Flow {
        width: parent.width
        visible: parts.asks.shortParts.length
        spacing: 16
        Repeater {
            model: parts.asks.shortParts
            Row {
                id: value
                required property var modelData
                spacing: 6
                Label { id: name; width: Math.min(implicitWidth, parts.width / 2); wrapMode: Text.WrapAnywhere; role: "line"; text: value.modelData[0]; color: Theme.muted }
                Label { anchors.baseline: name.baseline; width: Math.min(implicitWidth, parts.width - name.width - 6); wrapMode: Text.WrapAnywhere; role: "codeSmall"; text: value.modelData[1] }
            }
        }
    }
    Repeater {
        id: longer
        model: parts.asks.longParts
        Column {
            id: part
            required property var modelData
            readonly property bool folded: block.folded
            width: parts.width
            spacing: 4
            Label { visible: text; width: parent.width; role: "line"; wrapMode: Text.Wrap; text: part.modelData[0]; color: Theme.muted }
            CommandBlock { id: block; width: parent.width; sign: ""; text: part.modelData[1] }
        }
    }
}
