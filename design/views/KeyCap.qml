import QtQuick
import Korvo.Models
import Korvo.Design

// A key to press.
Surface {
    id: cap

    property string text

    implicitWidth: Math.max(implicitHeight, words.implicitWidth + 8)
    implicitHeight: Math.max(18, words.implicitHeight + 4)
    radius: 4
    edge: Theme.edge
    edgeWidth: 1
    Label { id: words; anchors.centerIn: parent; role: "tagStrong"; text: cap.text; color: Theme.mutedOnWash }
}
