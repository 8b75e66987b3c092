import QtQuick

// Lies over all of its window and keeps the focus in itself until it closes. What had the focus before gets it back, unless
// something else took it meanwhile. `Menu` and `Sheet` are made of it.
FocusScope {
    id: overlay

    default property alias parts: place.data
    property Item before // had the focus
    signal opened
    signal closed

    function open() {
        before = Window.activeFocusItem
        parent = Window.contentItem
        visible = true
        forceActiveFocus()
        opened()
    }
    function close() {
        if (!visible)
            return
        const kept = activeFocus
        visible = false
        if (kept && before)
            before.forceActiveFocus()
        else if (kept)
            focus = false // else what is typed would still go here
        closed()
    }
    function focusFirst() { start.nextItemInFocusChain(true).forceActiveFocus(Qt.TabFocusReason) }
    function focusLast() { end.nextItemInFocusChain(false).forceActiveFocus(Qt.BacktabFocusReason) }

    visible: false
    width: parent?.width ?? 0
    height: parent?.height ?? 0
    z: 100
    Keys.onEscapePressed: close()

    Item { id: start; activeFocusOnTab: true; onActiveFocusChanged: if (activeFocus) overlay.focusLast() }
    Item { id: place; width: overlay.width; height: overlay.height }
    Item { id: end; activeFocusOnTab: true; onActiveFocusChanged: if (activeFocus) overlay.focusFirst() }
}
