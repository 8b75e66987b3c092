import QtQuick
import Korvo.Models

// A page of the gallery: two columns of Examples.
Rectangle {
    id: page

    property alias first: first.data
    property alias second: second.data

    readonly property real column: 520 * Theme.textScale

    implicitWidth: 2 * column + 140
    implicitHeight: Math.max(first.height, second.height) + 72
    width: implicitWidth
    height: implicitHeight
    color: Theme.canvas
    Column { id: first; x: 40; y: 36; width: page.column; spacing: 28 }
    Column { id: second; x: 100 + page.column; y: 36; width: page.column; spacing: 28 }
}
