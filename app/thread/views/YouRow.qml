import QtQuick
import Korvo.Design

// What the person said.
RowFrame {
    id: you
    Bubble { width: parent.width; text: you.row ? you.row.text : "" }
}
