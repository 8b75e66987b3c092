import QtQuick
import Korvo.Content
import Korvo.Design

// What the person said.
RowFrame {
    id: you

    Bubble {
        width: parent.width
        text: you.row ? you.row.text : ""
        TapHandler {
            acceptedButtons: Qt.RightButton
            onTapped: point => menu.createObject(you, {at: point.position, owner: you, message: you.row.text, time: you.row.time})
        }
    }
    Component { id: menu; CopyMenu {} }
}
