import QtQuick

// Shows what is in it in the middle of the window, and dims the rest.
//
//     Press { text: "Remove"; onClicked: asking.open() }
//     Sheet { id: asking; Confirmation { confirm: "Remove"; onCancelled: asking.close(); onConfirmed: { asking.close(); remove() } } }
Overlay {
    id: sheet

    default property alias content: middle.data
    property bool leaves: false // a click beside it closes it

    onOpened: if (Window.activeFocusItem === sheet) focusFirst()

    Veil { anchors.fill: parent; onClicked: if (sheet.leaves) sheet.close() }
    Item {
        id: middle
        x: Math.round((parent.width - width) / 2)
        y: Math.round((parent.height - height) / 2)
        width: childrenRect.width
        height: childrenRect.height
    }
}
