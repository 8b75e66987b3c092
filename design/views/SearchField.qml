import QtQuick
import Korvo.Models
import Korvo.Design

// A search with its filters, which stand inside as SearchTokens. The first Escape clears the words, the next one cancels.
Surface {
    id: field

    property alias text: input.text
    property alias input: input
    property string placeholder
    property string role: "row"
    property string key                // the shortcut that leads here
    property bool focused: input.activeFocus
    default property alias tokens: tokens.data
    signal submitted(bool withShift)
    signal cancelled

    implicitWidth: 260
    implicitHeight: Math.max(36, input.implicitHeight + 16)
    radius: Theme.radius.field
    color: Theme.dark ? Theme.field : Theme.sidebarRaised
    edge: focused ? Theme.accent : Theme.dark && !Theme.strong ? "transparent" : Theme.edge
    edgeWidth: focused ? 1 : Theme.edgeWidth
    ring: focused ? Theme.faint(Theme.accent, 0.25) : "transparent"

    Icon { id: lens; x: 10; anchors.verticalCenter: parent.verticalCenter; name: "magnifying-glass"; size: 15 * Theme.textScale; color: Theme.muted }
    Row { id: tokens; x: lens.x + lens.width + 7; anchors.verticalCenter: parent.verticalCenter; spacing: 4 }
    Writing {
        id: input
        x: tokens.width ? tokens.x + tokens.width + 8 : tokens.x
        width: (cross.visible ? cross.x : chord.visible ? chord.x : parent.width) - x - 6
        height: parent.height
        role: field.role
        placeholder: field.placeholder
        Keys.onReturnPressed: event => field.submitted(event.modifiers & Qt.ShiftModifier)
        Keys.onEnterPressed: event => field.submitted(event.modifiers & Qt.ShiftModifier)
        Keys.onEscapePressed: {
            if (text)
                input.clear()
            else
                field.cancelled()
        }
    }
    Label {
        id: chord
        anchors { right: parent.right; rightMargin: 10; verticalCenter: parent.verticalCenter }
        visible: field.key && !field.text && !field.focused
        role: "tag"
        text: field.key
        color: Theme.muted
        Accessible.ignored: true
    }
    Press {
        id: cross
        anchors { right: parent.right; rightMargin: 6; verticalCenter: parent.verticalCenter }
        visible: field.text
        activeFocusOnTab: false // Escape does it
        look: "ghost"
        icon: "x"
        iconSize: 12
        size: 24
        hint: Texts.clearSearchField
        onClicked: {
            input.clear()
            input.forceActiveFocus()
        }
    }
}
