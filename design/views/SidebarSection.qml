import QtQuick
import Korvo.Models

// A heading in the sidebar.
Item {
    id: section

    property string text

    Accessible.role: Accessible.Heading
    Accessible.name: text
    width: parent ? parent.width : 0
    implicitHeight: Math.max(48, words.implicitHeight + 28)

    Label {
        id: words
        x: 20
        anchors { bottom: parent.bottom; bottomMargin: 8 }
        width: parent.width - 40
        role: "sidebarSection"
        elide: Text.ElideRight
        text: section.text
        Accessible.ignored: true
    }
}
