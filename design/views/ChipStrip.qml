import QtQuick
import Korvo.Models
import Korvo.Design

// One of many things in a line that scrolls; the chosen one comes to the middle. `chips`: [id, title, detail, done].
ListView {
    id: strip

    property var chips: []
    property string selected
    signal chosen(string id)

    function show(moves) {
        const place = chips.findIndex(chip => chip[0] === selected)
        if (place < 0)
            return
        const from = contentX
        positionViewAtIndex(place, ListView.Center)
        if (moves && !Theme.calm && contentX !== from) {
            glide.from = from
            glide.to = contentX
            glide.restart()
        }
    }

    onSelectedChanged: show(true)
    Component.onCompleted: show(false)
    implicitHeight: 26 * Math.max(1, Theme.textScale)
    orientation: ListView.Horizontal
    boundsBehavior: Flickable.StopAtBounds
    leftMargin: 16
    rightMargin: 16
    spacing: 8
    model: chips
    Glide { id: glide; moment: "list"; target: strip; property: "contentX" }

    delegate: Surface {
        id: chip
        required property var modelData
        readonly property bool on: modelData[0] === strip.selected
        readonly property color words: on ? Theme.canvas : Theme.ink

        Accessible.role: Accessible.PageTab
        Accessible.name: [modelData[1], modelData[2], modelData[3] ? Texts.markedGood : ""].filter(part => part).join(", ")
        Accessible.selected: on
        Accessible.onPressAction: strip.chosen(modelData[0])
        Keys.onReturnPressed: strip.chosen(modelData[0])
        Keys.onSpacePressed: strip.chosen(modelData[0])
        activeFocusOnTab: true
        width: parts.width + 24
        height: strip.height
        radius: height / 2
        color: on ? Theme.ink : pointer.containsMouse ? Theme.mix(Theme.surface, Theme.ink, 0.06) : Theme.surface
        ring: activeFocus ? Theme.faint(Theme.accent, 0.5) : "transparent"
        Row {
            id: parts
            anchors.centerIn: parent
            spacing: 5
            Icon { anchors.verticalCenter: parent.verticalCenter; visible: !!chip.modelData[3]; name: "check"; weight: "bold"; size: 11; color: chip.words }
            Label { id: title; role: "codeSmall"; font.weight: Font.Medium; text: chip.modelData[1]; color: chip.words; Accessible.ignored: true }
            Label { anchors.baseline: title.baseline; visible: text; role: "tag"; text: chip.modelData[2] || ""; color: chip.on ? Theme.faint(Theme.canvas, 0.7) : Theme.mutedOnWash; Accessible.ignored: true }
        }
        MouseArea { id: pointer; anchors.fill: parent; hoverEnabled: true; onClicked: strip.chosen(chip.modelData[0]) }
    }
}
