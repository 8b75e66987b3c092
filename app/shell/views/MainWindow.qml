import QtQuick

Window {
    width: 1100
    height: 760
    minimumWidth: 900
    minimumHeight: 560
    visible: true
    title: "Korvo"

    Text {
        anchors.centerIn: parent
        text: "Korvo"
        font { family: "Geist"; pixelSize: 26; weight: Font.DemiBold }
    }
}
