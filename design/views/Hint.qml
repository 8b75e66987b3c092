import QtQuick
import Korvo.Models
import Korvo.Design

// Says what a button is for, once the pointer has rested on it. It lies over the window, below the button or above it.
Item {
    id: hint

    property Item owner
    property string text
    property bool due: false

    Timer { running: true; interval: 600; onTriggered: hint.due = true }
    Loader {
        active: hint.due
        sourceComponent: Surface {
            readonly property Item page: hint.owner.Window.contentItem
            readonly property rect place: hint.owner.mapToItem(page, Qt.rect(0, 0, hint.owner.width, hint.owner.height))
            parent: page
            z: 1000
            x: Math.max(6, Math.min(page.width - width - 6, place.x + (place.width - width) / 2))
            y: place.y + place.height + 6 + height < page.height ? place.y + place.height + 6 : place.y - height - 6
            width: Math.min(words.implicitWidth + 16, 300 * Theme.textScale)
            height: words.height + 10
            radius: Theme.radius.small
            color: Theme.dark ? Theme.groupedRowRaised : Theme.ink
            lift: Theme.dark ? 1 : 0 // words on ink need no shadow
            opacity: 0
            Component.onCompleted: opacity = 1
            Behavior on opacity { NumberAnimation { duration: Theme.motion.overlayIn } }
            Label { id: words; anchors.centerIn: parent; width: Math.min(implicitWidth, parent.width - 16); wrapMode: Text.Wrap; role: "tagMedium"; text: hint.text; color: Theme.dark ? Theme.ink : Theme.canvas; Accessible.ignored: true }
        }
    }
}
