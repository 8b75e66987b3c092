import QtQuick
import Korvo.Content
import Korvo.Design
import Korvo.Models

// What can be copied of a message: first what is selected in it, then all. It goes when it has served.
//
//     Component { id: menu; CopyMenu {} }
//     menu.createObject(this, {at: Qt.point(x, y), owner: this, message: text})
Menu {
    id: menu

    required property point at     // in its owner
    required property Item owner   // gets the focus afterwards
    property string message
    property string selected
    property string time           // when it was said

    breadth: 190 * Math.max(1, Theme.textScale)
    onClosed: destroy()
    Component.onCompleted: {
        owner.forceActiveFocus()
        openAt(owner, at)
        step(-1, 1)
    }

    Label { visible: text; x: 10; height: implicitHeight + 8; verticalAlignment: Text.AlignVCenter; role: "tag"; color: Theme.mutedOnWash; text: menu.time }
    MenuRow { visible: menu.selected; icon: "selection"; text: Texts.copy; onClicked: Clipboard.copy(menu.selected) }
    MenuRow { icon: "copy"; text: Texts.copyMessage; onClicked: Clipboard.copy(menu.message) }
}
