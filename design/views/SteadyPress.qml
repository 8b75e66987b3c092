import QtQuick

// Decides something that can't be taken back at will, so only a press that was meant for it counts. Listen to `meant`.
Press {
    id: press
    property alias subject: steady.subject
    signal meant

    onClicked: if (steady.admits()) meant()
    Steady { id: steady }
}
