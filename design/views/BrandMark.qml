import QtQuick
import Korvo.Models
import Korvo.Design

// The app's own mark, which can tell a state: idle, working, done, waiting, failed, offline.
Tuft {
    id: mark

    property real size: 24

    implicitWidth: size
    implicitHeight: size
    color: Theme.accent
    waiting: Theme.poppy
    failed: Theme.danger
    phase: beat.seconds / 2.4
    Beat { id: beat; rate: 10; running: Theme.loops && mark.shows === "working" }
}
