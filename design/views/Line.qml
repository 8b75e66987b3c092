import QtQuick
import Korvo.Models

// A line one device pixel thin, along the bottom of what it stands in, or its top, left or right.
Rectangle {
    property string side: "bottom"
    readonly property real pixel: 1 / Screen.devicePixelRatio
    readonly property bool upright: side === "left" || side === "right"

    x: side === "right" ? parent.width - pixel : 0
    y: side === "bottom" ? parent.height - pixel : 0
    width: upright ? pixel : parent.width
    height: upright ? parent.height : pixel
    color: Theme.edge
}
