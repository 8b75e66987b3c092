import QtQuick
import Korvo.Design
import Korvo.Models

// The sessions: first what waits for the person, then what works, then the rest.
Rectangle {
    id: column

    required property Sidebar sidebar
    property bool isLive: true
    property string trouble        // why this computer doesn't answer
    signal opened(string session)
    signal newSession
    property string way            // out of it
    signal wayTaken

    function search() { field.input.forceActiveFocus() }

    color: Theme.sidebar

    Row {
        id: top
        x: 12
        y: 12
        width: parent.width - 24
        spacing: 6
        SearchField {
            id: field
            width: parent.width - create.width - 6
            placeholder: Texts.search
            key: "Ctrl K"
            onTextChanged: column.sidebar.search = text
            onSubmitted: {
                const first = list.firstSession()
                if (first)
                    column.opened(first)
            }
            onCancelled: list.forceActiveFocus()
            Keys.onDownPressed: list.forceActiveFocus()
        }
        Press { id: create; look: "primary"; icon: "plus"; size: field.height; hint: Texts.newSessionKey; onClicked: column.newSession() }
    }
    Notice {
        id: notice
        anchors { top: top.bottom; topMargin: 12; left: parent.left; right: parent.right; leftMargin: 12; rightMargin: 12 }
        visible: !column.isLive && column.trouble
        height: visible ? implicitHeight : 0
        text: column.trouble
        Press { text: column.way; size: 24; onClicked: column.wayTaken() }
    }
    ListView {
        id: list
        objectName: "sessions"
        anchors { top: notice.visible ? notice.bottom : top.bottom; topMargin: 4; bottom: parent.bottom; left: parent.left; right: parent.right }
        clip: true
        activeFocusOnTab: true
        keyNavigationEnabled: false
        boundsBehavior: Flickable.StopAtBounds
        highlightFollowsCurrentItem: false
        reuseItems: true
        currentIndex: -1
        Accessible.role: Accessible.List
        Accessible.name: Texts.sessions
        model: column.sidebar.rows

        function rowAt(place) { return place >= 0 && place < count ? model.data(model.index(place, 0), 256) : null }
        function firstSession() {
            for (let place = 0; place < count; ++place)
                if (!rowAt(place).isHeading)
                    return rowAt(place).id
            return ""
        }
        function move(by) {
            let place = currentIndex
            do
                place += by
            while (place >= 0 && place < count && rowAt(place).isHeading)
            if (place < 0 || place >= count)
                return
            currentIndex = place
            positionViewAtIndex(place, ListView.Contain)
        }
        Keys.onDownPressed: move(1)
        Keys.onUpPressed: move(-1)
        Keys.onReturnPressed: if (rowAt(currentIndex)) column.opened(rowAt(currentIndex).id)
        onActiveFocusChanged: if (activeFocus && currentIndex < 0) move(1)

        delegate: Loader {
            id: line
            required property var row
            required property int index
            width: list.width
            sourceComponent: row.isHeading ? heading : session

            Component {
                id: heading
                SidebarSection {
                    text: line.row.title + (line.row.count ? "  " + line.row.count : "")
                    TapHandler { onTapped: column.sidebar.fold(line.row.id) }
                }
            }
            Component {
                id: session
                SessionRow {
                    title: line.row.title
                    detail: line.row.detail
                    place: line.row.computer
                    aside: line.row.time
                    doing: line.row.doing
                    selected: line.row.isSelected
                    hovered: hover.hovered || (list.activeFocus && list.currentIndex === line.index)
                    Accessible.name: line.row.spoken
                    onPicked: column.opened(line.row.id)
                    HoverHandler { id: hover }
                }
            }
        }
    }
    EmptyState {
        visible: column.sidebar.isEmpty && (column.isLive || column.sidebar.hasSessions)
        title: column.sidebar.hasSessions ? Texts.noMatches : Texts.noSessions
        Press { visible: column.sidebar.hasSessions; text: Texts.clearSearch; onClicked: field.input.clear() }
    }
    Line { side: "right" }
}
