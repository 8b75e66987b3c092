import QtQuick
import Korvo.Models

// A page of the gallery: two columns of Examples.
Rectangle {
    id: page

    property alias first: first.data
    property alias second: second.data

    implicitWidth: 1180
    implicitHeight: Math.max(first.height, second.height) + 72
    width: implicitWidth
    height: implicitHeight
    color: Theme.canvas
    Column { id: first; x: 40; y: 36; width: 520; spacing: 28 }
    Column { id: second; x: 620; y: 36; width: 520; spacing: 28 }
}
