import QtQuick
import Korvo.Models

// `MenuRow`s at the button that opens them, or where the pointer is. It closes when one was chosen.
//
//     Press { id: more; text: "More"; onClicked: menu.openAt(more) }
//     Menu { id: menu; MenuRow { text: "Rename"; onClicked: rename() } }
Overlay {
    id: menu

    default property alias rows: column.data
    property real breadth: 220 * Math.max(1, Theme.textScale)

    // Below the item, or at a point in it.
    function openAt(item, point) {
        open()
        const below = item.mapToItem(menu, point?.x ?? 0, point?.y ?? item.height + 4)
        const above = item.mapToItem(menu, 0, point?.y ?? -4).y - ground.height
        ground.x = Math.max(8, Math.min(below.x, width - ground.width - 8))
        ground.y = below.y + ground.height <= height - 8 || above < 8 ? Math.max(8, Math.min(below.y, height - ground.height - 8)) : above
        if (before === item && !point) // by key
            step(-1, 1)
    }
    // Goes on from a row to the next that can be chosen, and round at the end.
    function step(from, by) {
        const all = column.children
        for (let i = 1; i <= all.length; ++i) {
            const row = all[(from + by * i + 2 * all.length) % all.length]
            if (row instanceof MenuRow && row.visible && row.enabled)
                return row.forceActiveFocus()
        }
    }
    function chosen() { return Array.from(column.children).findIndex(row => row.activeFocus) }

    onWidthChanged: close()
    onHeightChanged: close()
    Keys.onDownPressed: step(chosen(), 1)
    Keys.onUpPressed: step(Math.max(0, chosen()), -1)
    Keys.onTabPressed: close()

    MouseArea { anchors.fill: parent; hoverEnabled: true; acceptedButtons: Qt.AllButtons; onPressed: menu.close(); onWheel: {} }
    Floating {
        id: ground
        width: menu.breadth
        height: Math.min(column.height + 12, menu.height - 16)
        Accessible.role: Accessible.PopupMenu

        Scrolling {
            anchors { fill: parent; margins: 6 }
            contentHeight: column.height
            ground: parent.color
            Column {
                id: column
                width: parent.width
                onChildrenChanged: Array.from(children).filter(row => row instanceof MenuRow).forEach(row => row.menu = menu)
            }
        }
    }
}
