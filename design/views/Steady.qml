import QtQuick

// Lies over what decides something, and says whether a press was meant for it: it has stood there for a moment, for the same
// thing. So the second click of a double click doesn't decide on what has slid under the pointer. Time counts only while the
// window answers, because who clicks on one that is stalled sees what was there before.
Item {
    id: steady

    property string subject              // what is decided on
    readonly property int delay: Math.max(500, Application.styleHints.mouseDoubleClickInterval)
    readonly property bool stands: stood >= delay
    property int stood: 0
    property point place
    property var began                   // whether it stood when the pointer went down; undefined for a key

    function admits() { return began === undefined ? stands : began }
    function look() {
        const now = mapToItem(null, 0, 0)
        if (Math.abs(now.x - place.x) + Math.abs(now.y - place.y) > 2) {
            place = now
            stood = 0
        }
    }

    anchors.fill: parent
    z: 1
    onSubjectChanged: stood = 0
    onVisibleChanged: stood = 0
    Connections { target: steady.Window.window; function onAfterAnimating() { steady.look() } }
    Timer { interval: 50; repeat: true; running: steady.visible && !steady.stands; onTriggered: steady.stood += interval }
    PointHandler {
        onActiveChanged: {
            steady.look()
            if (active)
                steady.began = steady.stands
            else
                Qt.callLater(() => steady.began = undefined) // the click is still to be told
        }
    }
}
