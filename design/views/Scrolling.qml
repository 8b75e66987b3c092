import QtQuick
import Korvo.Models
import Korvo.Design

// What is longer than its place. A thin bar shows where one is while it moves, and what isn't at its end fades out there.
Flickable {
    id: scroll

    property color ground: "transparent" // behind it, for the fading ends

    clip: contentHeight > height
    interactive: contentHeight > height
    boundsBehavior: Flickable.StopAtBounds
    contentWidth: width

    Surface {
        id: bar
        parent: scroll
        x: scroll.width - width
        y: Math.max(0, scroll.visibleArea.yPosition * scroll.height)
        width: 5
        height: Math.max(24, scroll.visibleArea.heightRatio * scroll.height)
        visible: scroll.contentHeight > scroll.height && opacity > 0
        radius: 2.5
        color: Theme.faint(Theme.ink, 0.35)
        opacity: scroll.moving || pause.running ? 1 : 0
        Behavior on opacity { NumberAnimation { duration: Theme.motion.state } }
    }
    onContentYChanged: pause.restart()
    Timer { id: pause; interval: 900 }
}
