import QtQuick
import Korvo.Models
import Korvo.Design

// The mark of a choice: a box where several go together, a circle where one does. The row where it stands takes the clicks.
Surface {
    id: tick

    property bool on: false
    property bool round: false

    implicitWidth: 16
    implicitHeight: 16
    radius: round ? 8 : 4
    color: on && !round ? Theme.accent : "transparent"
    edge: on ? Theme.accent : Theme.choiceEdge
    edgeWidth: on && round ? 4.5 : 1
    Icon { anchors.centerIn: parent; visible: tick.on && !tick.round; name: "check"; weight: "bold"; size: 11; color: Theme.overAccent }
}
