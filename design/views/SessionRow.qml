import QtQuick
import Korvo.Models
import Korvo.Design

// A session in the sidebar: one line when it rests, two when there is news, and its answers when it waits.
Item {
    id: row

    property string title
    property string detail
    property string place          // the computer or the agent
    property string aside          // a time
    property var changes           // [added, removed]
    property var answers: []       // words of buttons; the first one is the one to press
    property string doing: "idle"  // waiting, working, failed, done
    property bool selected: false
    property string mark           // a StateMark, where the heading doesn't name the state
    property bool hovered: pointer.containsMouse
    signal picked
    signal answered(int index)

    readonly property color quiet: selected || hovered ? Theme.mix(Theme.ink, Theme.sidebar, 0.3) : Theme.muted
    readonly property bool news: doing === "done" || doing === "failed" || doing === "waiting"

    Accessible.role: Accessible.ListItem
    Accessible.name: [title, detail, place, aside].filter(part => part).join(", ")
    Accessible.selectable: true
    Accessible.selected: selected
    Accessible.onPressAction: picked()
    width: parent ? parent.width : 0
    implicitHeight: title_.height + (detail ? detail_.height + 18 : 16) + (Theme.roomy ? under.height : 0)
                    + (answers.length ? buttons.height + 9 : 0)

    Surface {
        anchors { fill: parent; leftMargin: 8; rightMargin: 8 }
        radius: Theme.radius.row
        color: row.selected ? Theme.sidebarSelected : row.hovered ? Theme.hover : "transparent"
        edge: row.selected && Theme.strong ? Theme.muted : "transparent"
        edgeWidth: 1
        ring: row.activeFocus ? Theme.faint(Theme.accent, 0.5) : "transparent"
    }
    MouseArea { id: pointer; anchors.fill: parent; hoverEnabled: true; onClicked: row.picked() }
    Loader { // what only some rows have is only made for them
        x: 14
        y: title_.y + (title_.height - height) / 2
        active: row.mark
        sourceComponent: StateMark { shows: row.mark }
    }
    Label {
        id: title_
        x: row.mark ? 36 : 20
        y: 8
        width: Theme.roomy ? row.width - x - 20 : Math.min(implicitWidth, place_.x - x - 8)
        wrapMode: Theme.roomy ? Text.Wrap : Text.NoWrap // large words take more lines, and what stood beside them goes below
        maximumLineCount: Theme.roomy ? 4 : 1
        role: row.news ? "sidebarStrong" : row.detail ? "sidebarTitle" : "sidebarQuiet"
        elide: Text.ElideRight
        text: row.title
        color: row.detail ? Theme.ink : Theme.mix(Theme.ink, Theme.sidebar, 0.3)
        Accessible.ignored: true
    }
    Label {
        id: place_
        x: row.width - 20 - width
        anchors.baseline: title_.baseline
        width: Math.min(implicitWidth, row.width / 2)
        visible: !Theme.roomy
        role: "sidebarAside"
        elide: Text.ElideRight
        text: row.detail ? row.place : row.aside
        color: row.quiet
        Accessible.ignored: true
    }
    Label {
        id: detail_
        x: title_.x
        y: title_.y + title_.height + 2
        width: (Theme.roomy ? row.width - 12 : row.changes ? counts.x : row.aside ? time.x : row.width - 12) - x - 8
        wrapMode: title_.wrapMode
        maximumLineCount: title_.maximumLineCount
        visible: row.detail
        role: "sidebarDetail"
        elide: Text.ElideRight
        text: row.detail
        color: row.doing === "failed" ? Theme.danger : row.doing === "waiting" ? Theme.mix(Theme.ink, Theme.sidebar, 0.2) : row.quiet
        Accessible.ignored: true
    }
    Label {
        id: time
        x: row.width - 20 - width
        anchors.baseline: detail_.baseline
        visible: row.detail && !row.changes && !Theme.roomy
        role: "sidebarAside"
        text: row.aside
        color: row.quiet
        Accessible.ignored: true
    }
    Label {
        id: under
        x: title_.x
        y: (row.detail ? detail_.y + detail_.height : title_.y + title_.height)
        width: row.width - x - 20
        visible: Theme.roomy
        role: "sidebarAside"
        elide: Text.ElideRight
        text: Theme.roomy ? [row.place, row.aside].filter(part => part).join(" · ") : ""
        color: row.quiet
        Accessible.ignored: true
    }
    Loader {
        id: counts
        x: row.width - 20 - width
        y: Theme.roomy ? under.y : detail_.y + (detail_.height - height) / 2
        active: !!row.changes
        sourceComponent: Changes { role: "sidebarAside"; added: row.changes[0]; removed: row.changes[1] }
    }
    Loader {
        id: buttons
        x: title_.x
        anchors { bottom: parent.bottom; bottomMargin: 8 }
        active: row.answers.length
        sourceComponent: Row {
            spacing: 6
            Repeater {
                model: row.answers
                Press {
                    required property string modelData
                    required property int index
                    size: 24
                    look: index ? "plain" : "primary"
                    text: modelData
                    onClicked: row.answered(index)
                }
            }
        }
    }
}
