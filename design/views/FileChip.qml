import QtQuick
import Korvo.Models
import Korvo.Design

// A file on its way into a message. `shows`: ready, uploading (`part`, below 0 unknown), failed. It offers only what somebody
// takes: `retries`, `removable`. Delete removes it too.
Column {
    id: chip

    property string name
    property string icon: "file-text"
    property url picture           // small, with round corners already: the software renderer can't clip to them
    property string shows: "ready"
    property real part: -1
    property bool retries: true
    property bool removable: true
    property bool hovered: pointer.hovered
    signal retried
    signal removed

    Accessible.role: Accessible.ListItem
    Accessible.name: shows === "failed" ? Texts.fileFailed(name) : shows === "ready" ? name
                   : part < 0 ? Texts.fileUploading(name) : Texts.filePercentUploaded(name, Math.round(100 * part).toString())
    Keys.onDeletePressed: if (removable) removed()
    activeFocusOnTab: removable
    width: 56
    spacing: 4

    Surface {
        width: 56
        height: 56
        radius: Theme.radius.tile
        color: Theme.surface
        ring: chip.activeFocus ? Theme.faint(Theme.accent, 0.5) : "transparent"
        Image {
            anchors.fill: parent
            source: chip.picture
            sourceSize: Qt.size(56 * Screen.devicePixelRatio, 56 * Screen.devicePixelRatio)
            opacity: chip.shows === "ready" ? 1 : 0.55
        }
        Icon { anchors.centerIn: parent; visible: chip.picture == "" && chip.shows !== "failed"; name: chip.icon; size: 20; color: Theme.muted }
        Surface { anchors.fill: parent; radius: Theme.radius.tile; edge: chip.shows === "failed" ? Theme.danger : Theme.edge; edgeWidth: Theme.edgeWidth }
        Surface {
            x: 34
            y: 34
            visible: chip.shows === "uploading"
            width: 18
            height: 18
            radius: 9
            color: Theme.scrim
            Arc {
                anchors { fill: parent; margins: 2.5 }
                thickness: 2
                start: chip.part < 0 ? 360 * beat.seconds : 0
                sweep: 360 * (chip.part < 0 ? 0.7 : Math.max(0.04, chip.part))
                color: "#FFFFFF"
                track: chip.part < 0 ? "transparent" : Qt.rgba(1, 1, 1, 0.25)
                Beat { id: beat; running: Theme.loops && chip.shows === "uploading" && chip.part < 0 }
            }
        }
        Press {
            anchors.centerIn: parent
            visible: chip.shows === "failed" && chip.retries
            look: "danger"
            size: 20
            text: Texts.retryUpload
            hint: Texts.tryUploadAgain
            onClicked: chip.retried()
        }
        Surface {
            x: 34
            y: 4
            visible: chip.removable && (chip.hovered || chip.activeFocus)
            width: 18
            height: 18
            radius: 9
            color: Theme.scrim
            Accessible.role: Accessible.Button
            Accessible.name: Texts.removeNamed(chip.name)
            Accessible.onPressAction: chip.removed()
            Icon { anchors.centerIn: parent; name: "x"; weight: "bold"; size: 9; color: "#FFFFFF" }
            MouseArea { anchors.fill: parent; onClicked: chip.removed() }
        }
    }
    Label { width: 56; horizontalAlignment: Text.AlignHCenter; role: "fine"; elide: Text.ElideMiddle; text: chip.name; color: chip.shows === "failed" ? Theme.danger : Theme.muted; Accessible.ignored: true }
    HoverHandler { id: pointer }
}
