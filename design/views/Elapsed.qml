import QtQuick
import Korvo.Models

// How long something has been going on, counting up: 0:18, 1:02:05. `since`: milliseconds since 1970.
Digits {
    id: elapsed

    property real since
    property int seconds: 0

    function count() { seconds = Math.max(0, Math.floor((Date.now() - since) / 1000)) }
    function two(number) { return number.toString().padStart(2, "0") }

    onSinceChanged: count()
    text: seconds < 3600 ? Math.floor(seconds / 60) + ":" + two(seconds % 60)
                         : Math.floor(seconds / 3600) + ":" + two(Math.floor(seconds / 60) % 60) + ":" + two(seconds % 60)
    Timer { interval: 1000; repeat: true; running: elapsed.since > 0 && elapsed.visible && elapsed.Window.active; triggeredOnStart: true; onTriggered: elapsed.count() }
}
