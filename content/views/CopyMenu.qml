import QtQuick
import Korvo.Content
import Korvo.Design
import Korvo.Models

// What can be copied of a message: first what is selected in it, then all. It goes when it has served.
//
//     Component { id: menu; CopyMenu {} }
//     menu.createObject(this, {at: Qt.point(x, y), owner: this, message: text})
Item {
    id: menu

    required property point at     // in its owner
    required property Item owner   // gets the focus back
    property string message
    property string selected
    property string time           // when it was said

    function close() {
        owner.forceActiveFocus()
        destroy()
    }
    function copy(words) {
        Clipboard.copy(words)
        close()
    }

    parent: Window.contentItem
    anchors.fill: parent
    z: 200
    Component.onCompleted: {
        const place = owner.mapToItem(menu, at)
        ground.x = Math.max(8, Math.min(place.x, width - ground.width - 8))
        ground.y = Math.max(8, Math.min(place.y, height - ground.height - 8))
        ;(selected ? part : whole).forceActiveFocus()
    }

    MouseArea { anchors.fill: parent; acceptedButtons: Qt.AllButtons; onPressed: menu.close() }
    Floating {
        id: ground
        width: 190 * Math.max(1, Theme.textScale)
        height: rows.height + 12
        Accessible.role: Accessible.PopupMenu
        Keys.onEscapePressed: menu.close()

        Column {
            id: rows
            x: 6
            y: 6
            width: parent.width - 12
            Label { visible: text; x: 10; height: implicitHeight + 8; verticalAlignment: Text.AlignVCenter; role: "tag"; color: Theme.mutedOnWash; text: menu.time }
            MenuRow { id: part; visible: menu.selected; icon: "selection"; text: Texts.copy; Keys.onDownPressed: whole.forceActiveFocus(); onClicked: menu.copy(menu.selected) }
            MenuRow { id: whole; icon: "copy"; text: Texts.copyMessage; Keys.onUpPressed: if (part.visible) part.forceActiveFocus(); onClicked: menu.copy(menu.message) }
        }
    }
}
