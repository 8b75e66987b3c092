import QtQuick
import Korvo.Models
import Korvo.Design

// All components in all their states, in any look.
Window {
    id: window

    required property Gallery gallery
    required property Surroundings surroundings

    width: 1440
    height: 900
    visible: true
    color: Theme.canvas
    title: "Korvo gallery"

    component Switch: Row {
        id: row
        property string text
        property alias on: toggle.on
        signal toggled
        spacing: 8
        Toggle { id: toggle; anchors.verticalCenter: parent.verticalCenter; hint: row.text; onToggled: row.toggled() }
        Label { role: "line"; text: row.text }
    }
    Rectangle {
        id: sidebar
        width: 220
        height: parent.height
        color: Theme.sidebar
        Column {
            x: 8
            y: 12
            width: parent.width - 16
            Repeater {
                model: window.gallery.pages
                MenuRow {
                    required property GalleryPage row
                    text: row.name
                    size: 0
                    picked: window.gallery.page === row.id
                    onClicked: window.gallery.page = row.id
                }
            }
        }
        Column {
            anchors { left: parent.left; right: parent.right; bottom: parent.bottom; margins: 16 }
            spacing: 10
            Switch { text: "Dark"; on: window.surroundings.isDark; onToggled: window.surroundings.isDark = !on }
            Switch { text: "More contrast"; on: window.surroundings.wantsContrast; onToggled: window.surroundings.wantsContrast = !on }
            Switch { text: "Less motion"; on: window.surroundings.wantsLessMotion; onToggled: window.surroundings.wantsLessMotion = !on }
            Choice { width: parent.width; hint: "Theme"; names: ["H", "L", "D", "B"]; picked: window.gallery.themeIndex; onChosen: index => window.gallery.chooseTheme(index) }
            Choice { width: parent.width; hint: "Text size"; names: ["1", "1.5", "2"]; picked: window.surroundings.textScale * 2 - 2; onChosen: index => window.surroundings.textScale = 1 + index / 2 }
        }
        Line { side: "right" }
    }
    Scrolling {
        anchors { left: sidebar.right; right: parent.right; top: parent.top; bottom: parent.bottom }
        contentWidth: Math.max(width, page.width)
        contentHeight: page.height
        flickableDirection: Flickable.AutoFlickIfNeeded
        Loader { id: page; source: window.gallery.page }
    }
    Connections {
        target: window.gallery
        function onVersionChanged() {
            page.active = false
            page.active = true
        }
    }
}
