import QtQuick
import Korvo.Models
import Korvo.Design

// A filter in a search. An agent's has a dot in its colour, any other an icon. One that can be taken away goes by a click, its
// cross, or Delete.
Surface {
    id: token

    property string text
    property string icon
    property color tint: "transparent"
    property bool removable: true
    property bool hovered: pointer.containsMouse
    signal removed

    Accessible.role: removable ? Accessible.Button : Accessible.StaticText
    Accessible.name: text
    Accessible.description: removable ? Texts.removesFilter : ""
    Accessible.onPressAction: if (removable) removed()
    Keys.onDeletePressed: if (removable) removed()
    Keys.onPressed: event => {
        event.accepted = removable && [Qt.Key_Backspace, Qt.Key_Space, Qt.Key_Return].includes(event.key)
        if (event.accepted)
            removed()
    }
    activeFocusOnTab: removable
    implicitWidth: words.width + 16
    implicitHeight: Math.max(22, words.height + 6)
    radius: height / 2
    color: Theme.faint(tint.a ? tint : Theme.muted, removable && (hovered || activeFocus) ? 0.28 : 0.16)
    ring: activeFocus ? Theme.faint(Theme.accent, 0.5) : "transparent"

    Row {
        id: words
        anchors.centerIn: parent
        spacing: 4
        Surface { anchors.verticalCenter: parent.verticalCenter; visible: token.tint.a; width: 8; height: 8; radius: 4; color: token.tint }
        Icon { anchors.verticalCenter: parent.verticalCenter; visible: token.icon && !token.tint.a; name: token.icon; size: 12 * Theme.textScale; color: Theme.ink }
        Label { anchors.verticalCenter: parent.verticalCenter; role: "lineMedium"; text: token.text; Accessible.ignored: true }
        Icon { anchors.verticalCenter: parent.verticalCenter; visible: token.removable && (token.hovered || token.activeFocus); name: "x"; weight: "bold"; size: 9 * Theme.textScale; color: Theme.ink }
    }
    MouseArea { id: pointer; anchors.fill: parent; enabled: token.removable; hoverEnabled: true; onClicked: token.removed() }
}
