import QtQuick
import Korvo.Models
import Korvo.Design

// One page of a guided flow: dots, picture, title, message, what it is about, buttons. `split`: the picture has its own half.
// What is longer than the page scrolls under the buttons.
Surface {
    id: page

    property bool split: false
    property int count: 0
    property int current: 0
    property string picture
    property string badge
    property string mood: "still"
    property string title
    property string message
    default property alias content: content.data
    property alias actions: actions.data
    readonly property int lines: split ? Text.AlignLeft : Text.AlignHCenter

    color: Theme.canvas

    Rectangle { visible: page.split; x: page.radius; width: parent.width / 2 - x; height: parent.height; color: Theme.surface }
    Surface { visible: page.split && page.radius; width: parent.width / 2; height: parent.height; radius: page.radius; color: Theme.surface }
    Artwork {
        x: page.width / 4 - size / 2
        y: (page.height - size) / 2
        visible: page.split && page.picture
        size: Theme.roomy ? 110 : 242
        name: page.picture
        badge: page.badge
        mood: page.mood
    }
    Scrolling {
        id: scroll
        x: page.split ? page.width / 2 + 32 : 24
        width: page.split ? Math.min(440, page.width / 2 - 64) : page.width - 48
        height: actions.y - 12
        contentHeight: column.height + column.y + 12

        Column {
            id: column
            y: page.split ? 32 : 24
            width: scroll.width
            spacing: 16
            StepDots { x: page.split ? 0 : (parent.width - width) / 2; visible: page.count; count: page.count; current: page.current }
            Artwork { anchors.horizontalCenter: parent.horizontalCenter; visible: !page.split && page.picture; size: Theme.roomy ? 80 : 150; name: page.picture; badge: page.badge; mood: page.mood }
            Column {
                width: parent.width
                spacing: 8
                Label { role: "welcome"; width: parent.width; wrapMode: Text.Wrap; lineHeight: 1.05; font.letterSpacing: -0.4; horizontalAlignment: page.lines; text: page.title; Accessible.role: Accessible.Heading; Accessible.name: text }
                Label { visible: text; role: "message"; width: parent.width; wrapMode: Text.Wrap; lineHeight: 1.3; horizontalAlignment: page.lines; text: page.message; color: Theme.muted }
            }
            Column { id: content; width: parent.width; spacing: 12 }
        }
    }
    Row {
        id: actions
        x: page.split ? page.width / 2 + 32 : (page.width - width) / 2
        y: page.height - height - (page.split ? 32 : 24)
        spacing: 8
    }
}
