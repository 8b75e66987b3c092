import QtQuick
import Korvo.Models
import Korvo.Design

// An address on one of the person's computers, as a card that opens its preview. What stands inside is a picture of the page.
Surface {
    id: card

    property string title
    property string address
    property string place
    property var live               // undefined where nobody knows
    default property alias picture: picture.data
    signal clicked

    Accessible.role: Accessible.Button
    Accessible.name: [title, address, place].join(", ")
    Accessible.description: (live === undefined ? "" : (live ? Texts.listeningNow : Texts.notListening) + ". ") + Texts.opensPreview
    Accessible.onPressAction: clicked()
    Keys.onReturnPressed: clicked()
    Keys.onSpacePressed: clicked()
    activeFocusOnTab: true
    implicitWidth: 320
    implicitHeight: words.y + words.height + 12
    radius: Theme.radius.card
    color: pointer.containsMouse ? Theme.mix(Theme.surface, Theme.ink, 0.04) : Theme.surface
    edge: Theme.edge
    edgeWidth: Theme.edgeWidth
    ring: activeFocus ? Theme.faint(Theme.accent, 0.5) : "transparent"

    Item {
        id: picture
        x: 1
        y: 1
        width: parent.width - 2
        height: children.length ? 132 : 0
        clip: true
        Accessible.ignored: true
    }
    Line { visible: picture.height > 0; y: 133; height: pixel }
    Column {
        id: words
        x: 12
        y: picture.height + 12
        width: parent.width - 52
        spacing: 2
        Label { width: parent.width; role: "cardTitle"; elide: Text.ElideRight; text: card.title; Accessible.ignored: true }
        Row {
            spacing: 5
            Breath { anchors.verticalCenter: parent.verticalCenter; visible: card.live !== undefined; breathes: false; color: card.live ? Theme.accent : Theme.muted }
            Label { width: Math.min(implicitWidth, words.width - 13); role: "codeSmall"; elide: Text.ElideMiddle; text: card.address; color: Theme.mutedOnWash; Accessible.ignored: true }
        }
        Label { width: parent.width; role: "tag"; elide: Text.ElideRight; text: card.place; color: Theme.mutedOnWash; Accessible.ignored: true }
    }
    Icon { anchors { right: parent.right; rightMargin: 14; verticalCenter: words.verticalCenter } name: "compass"; size: 18; color: Theme.muted }
    MouseArea { id: pointer; anchors.fill: parent; hoverEnabled: true; cursorShape: Qt.PointingHandCursor; onClicked: card.clicked() }
}
