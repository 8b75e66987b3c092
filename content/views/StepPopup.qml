import QtQuick
import Korvo.Content
import Korvo.Design
import Korvo.Models

// The page of a step, beside its row where there is room. It follows the step while that runs.
//
//     StepPopup { id: popup }
//     StepLine { step: row; onOpened: popup.open(this) }
Item {
    id: popup

    property Item row: null // a StepLine
    readonly property bool isOpen: row !== null

    function open(stepLine) {
        if (row === stepLine)
            return close()
        parent = stepLine.Window.contentItem // over all of the window
        row = stepLine
        page.forceActiveFocus()
        place()
    }
    function close() {
        const before = row
        row = null
        before?.forceActiveFocus()
    }
    function place() {
        const at = row.mapToItem(popup, 0, 0)
        const right = at.x + row.width + 16
        page.x = right + page.width < width - 12 ? right : Math.max(12, width - page.width - 12)
        page.y = Math.max(12, Math.min(at.y + row.height / 2 - page.height / 3, height - page.height - 12))
    }

    anchors.fill: parent
    z: 100
    visible: isOpen
    onWidthChanged: if (isOpen) place()
    onHeightChanged: if (isOpen) place()

    MouseArea { anchors.fill: parent; onPressed: popup.close(); onWheel: wheel => wheel.accepted = false }
    Floating {
        id: page
        width: Math.min(608, popup.width - 24)
        height: Math.min(details.height + 32, popup.height - 24, 760)
        onHeightChanged: if (popup.isOpen) popup.place()
        Keys.onEscapePressed: popup.close()
        Accessible.role: Accessible.Dialog
        Accessible.name: popup.row?.step.title ?? ""

        Scrolling {
            anchors { fill: parent; margins: 1 }
            contentHeight: details.height + 32
            ground: page.color
            Loader {
                id: details
                x: 16
                y: 16
                width: parent.width - 32
                active: popup.isOpen
                sourceComponent: StepDetails { width: details.width; page: popup.row.step.page }
            }
        }
    }
}
