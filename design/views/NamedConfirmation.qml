import QtQuick
import Korvo.Models
import Korvo.Design

// A whole page before a risky command: it says in large words what happens to what. `facts`: [icon, sentence]. Return and
// Escape cancel; the buttons stay while the words scroll.
Rectangle {
    id: page

    property string badge
    property string icon: "warning"
    property string phrase
    property string detail
    property var facts: []
    property string confirm
    signal confirmed
    signal cancelled

    Accessible.role: Accessible.Dialog
    Accessible.name: phrase
    Keys.onReturnPressed: cancelled()
    Keys.onEnterPressed: cancelled()
    Keys.onEscapePressed: cancelled()
    onVisibleChanged: if (visible) forceActiveFocus()
    Component.onCompleted: if (visible) forceActiveFocus()
    implicitWidth: Theme.layout.form
    implicitHeight: words.contentHeight + bar.height
    color: Theme.canvas

    Scrolling {
        id: words
        width: parent.width
        height: parent.height - bar.height
        contentHeight: parts.height + 48

        Column {
            id: parts
            x: 24
            y: 24
            width: words.width - 48
            spacing: 8
            Row {
                spacing: 6
                Icon { anchors.verticalCenter: parent.verticalCenter; name: page.icon; weight: "fill"; size: 14; color: Theme.danger }
                Label { role: "lineStrong"; text: page.badge; color: Theme.danger }
            }
            Label { role: "headline"; width: parent.width; wrapMode: Text.Wrap; lineHeight: 1.1; font.letterSpacing: -0.3; text: page.phrase; Accessible.role: Accessible.Heading; Accessible.name: text }
            Label { visible: text; width: parent.width; wrapMode: Text.Wrap; text: page.detail; color: Theme.muted }
            Item { width: 1; height: 4; visible: page.facts.length }
            Repeater {
                model: page.facts
                Item {
                    id: fact
                    required property var modelData
                    width: parts.width
                    height: sentence.height + 4
                    Icon { name: fact.modelData[0]; size: 16; color: Theme.muted }
                    Label { id: sentence; x: 26; width: parent.width - x; wrapMode: Text.Wrap; lineHeight: 1.2; text: fact.modelData[1] }
                }
            }
        }
    }
    Item {
        id: bar
        anchors { left: parent.left; right: parent.right; bottom: parent.bottom }
        height: buttons.height + 24
        Line { side: "top" }
        Flow {
            id: buttons
            anchors { left: parent.left; right: parent.right; margins: 24; verticalCenter: parent.verticalCenter }
            layoutDirection: Qt.RightToLeft
            spacing: 8
            ArmedPress { width: Math.min(implicitWidth, buttons.width); text: page.confirm; onClicked: page.confirmed() }
            Press { size: 34; text: Texts.cancel; key: Texts.escapeKey; onClicked: page.cancelled() }
        }
    }
}
