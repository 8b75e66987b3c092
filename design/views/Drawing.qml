import QtQuick

// One of the drawn pictures, sharp at any size.
Image {
    property string name
    property real size: 96
    property bool grey: false

    width: size
    height: size
    sourceSize: Qt.size(size * Screen.devicePixelRatio, size * Screen.devicePixelRatio) // in device pixels
    source: name ? Qt.resolvedUrl("pictures/" + (grey ? "grey/" : "") + name + ".svg") : ""
}
