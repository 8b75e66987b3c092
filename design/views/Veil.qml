import QtQuick
import Korvo.Models

// Dims the window behind a sheet.
Rectangle {
    signal clicked

    color: Theme.veil
    MouseArea { anchors.fill: parent; hoverEnabled: true; acceptedButtons: Qt.AllButtons; onClicked: parent.clicked() }
}
