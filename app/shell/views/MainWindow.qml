import QtQuick
import Korvo.App.Session
import Korvo.App.Start
import Korvo.Design
import Korvo.Models

Window {
    id: window

    required property App app

    width: 1100
    height: 760
    minimumWidth: 900
    minimumHeight: 560
    visible: true
    color: Theme.canvas
    title: app.screen.isOpen ? app.screen.title : "Korvo"

    // Started by keys.
    function newSession() { if (app.isLive && !sheet.visible) sheet.begin() }
    function search() { list.search() }
    function write() { page.write() }
    function toggleFullScreen() { visibility = visibility === Window.FullScreen ? Window.Windowed : Window.FullScreen }

    KeyFilter { press: (stroke, focus) => Commands.press(stroke.key, stroke.control, stroke.alt, stroke.shift, stroke.super, focus) }
    SidebarColumn {
        id: list
        objectName: "sidebar"
        width: Settings.sidebarWidth
        height: parent.height
        sidebar: window.app.sidebar
        isLive: window.app.isLive
        trouble: window.app.isStranger ? Texts.hostIsStrange : window.app.trouble
        way: window.app.isStranger ? Texts.restartHost : Texts.tryAgain
        onOpened: session => {
            window.app.open(session)
            page.write()
        }
        onWayTaken: window.app.isStranger ? window.app.restartHost() : window.app.tryAgain()
        onNewSession: sheet.begin()
    }
    SessionPage {
        id: page
        anchors { left: list.right; right: parent.right; top: parent.top; bottom: parent.bottom }
        visible: window.app.screen.isOpen
        onVisibleChanged: if (visible) write()
        screen: window.app.screen
    }
    Item {
        anchors.fill: page
        visible: !window.app.screen.isOpen
        EmptyState {
            brand: true
            title: "Korvo"
            message: Texts.nothingOpen
            Press { look: "primary"; text: Texts.newSession; enabled: window.app.isLive; onClicked: sheet.begin() }
        }
    }
    StartSheet {
        id: sheet
        session: window.app.newSession
    }
}
