import QtQuick
import Korvo.Models
import Korvo.Design

// A link to scan, on paper that is white in the dark too. There is no card for a link that fits no code.
Surface {
    id: card

    property alias text: code.text
    property real size: 210

    Accessible.role: Accessible.Graphic
    Accessible.name: Texts.pairingCode
    visible: code.readable
    implicitWidth: size + 40
    implicitHeight: size + 40
    radius: 26
    color: "#FFFFFF"
    edge: Theme.dark ? "transparent" : Theme.edge
    edgeWidth: Theme.edgeWidth
    PairingCode { id: code; anchors.centerIn: parent; width: card.size; height: card.size }
}
