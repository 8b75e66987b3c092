import QtQuick
import Korvo.Models
import Korvo.Design

// A line of a menu or a list to choose from. What stands inside it is its sign.
Item {
    id: row

    property string icon
    property string text
    property string detail
    property string key            // its shortcut
    property bool picked: false
    property bool leads: false     // opens what is below it
    property bool destroys: false
    property bool hovered: pointer.containsMouse
    property real size: 12 + 16 * Theme.textScale         // of the sign's place
    default property alias sign: sign.data
    property var menu              // a `Menu` that it stands in, where only one row is lit, by pointer or key
    signal clicked

    readonly property color words: !enabled ? Theme.mutedOnWash : destroys ? Theme.danger : Theme.ink

    Accessible.role: Accessible.MenuItem
    Accessible.name: detail ? text + ", " + detail : text
    Accessible.checked: picked
    Accessible.onPressAction: clicked()
    Keys.onReturnPressed: clicked()
    Keys.onSpacePressed: clicked()
    onClicked: if (!leads) menu?.close()
    onHoveredChanged: if (hovered && menu) forceActiveFocus()
    width: parent ? parent.width : 0
    implicitHeight: Math.max(detail ? 46 : 32, column.implicitHeight + 12)

    Surface {
        anchors.fill: parent
        radius: Theme.radius.button
        color: (row.activeFocus || row.hovered && !row.menu) && row.enabled ? Theme.hover : "transparent"
    }
    Item {
        id: sign
        x: 10
        width: row.size - 6
        height: parent.height
        opacity: row.enabled ? 1 : Theme.dimmed(0.5)
        Icon { anchors.verticalCenter: parent.verticalCenter; visible: row.icon; name: row.icon; size: 16 * Theme.textScale; color: row.destroys ? Theme.danger : Theme.mutedOnWash }
    }
    Column {
        id: column
        x: 10 + row.size
        anchors.verticalCenter: parent.verticalCenter
        width: parent.width - x - (row.key ? chord.width + 18 : row.picked || row.leads ? 34 : 10)
        spacing: 2
        Label { role: "rowMedium"; width: parent.width; elide: Text.ElideRight; text: row.text; color: row.words; Accessible.ignored: true }
        Label { visible: text; role: "line"; width: parent.width; elide: Text.ElideRight; text: row.detail; color: Theme.mutedOnWash; Accessible.ignored: true }
    }
    Label { id: chord; anchors { right: parent.right; rightMargin: 10; verticalCenter: parent.verticalCenter } visible: text; role: "tag"; text: row.key; color: Theme.mutedOnWash; Accessible.ignored: true }
    Icon {
        anchors { right: parent.right; rightMargin: 10; verticalCenter: parent.verticalCenter }
        visible: (row.picked || row.leads) && !row.key
        name: row.picked ? "check" : "caret-right"
        size: row.picked ? 14 : 10
        weight: "bold"
        color: row.picked ? Theme.accent : Theme.mutedOnWash
    }
    MouseArea { id: pointer; anchors.fill: parent; hoverEnabled: true; onClicked: row.clicked() }
}
