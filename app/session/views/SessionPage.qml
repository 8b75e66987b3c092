import QtQuick
import Korvo.App.Composer
import Korvo.App.Thread
import Korvo.App.Session
import Korvo.Design
import Korvo.Models

// The open session: whose it is, its conversation, and where the person writes.
Item {
    id: page

    required property SessionScreen screen

    function write() { composer.field.edit.forceActiveFocus() }

    Keys.onEscapePressed: page.screen.composer.stop() // the first one has left the box or the card
    Keys.onPressed: event => {
        event.accepted = event.matches(StandardKey.Undo)
        if (event.accepted)
            page.screen.decisions.undoLatest()
    }

    ThreadPage {
        id: conversation
        anchors { fill: parent; topMargin: header.height }
        thread: page.screen.thread
        bottomInset: composer.height + 24
        requestRow: Component { RequestRow { screen: page.screen; onStepOpened: line => conversation.showStep(line) } }
    }
    Rectangle { // the thread ends softly above the composer
        anchors { left: parent.left; right: parent.right; bottom: parent.bottom; rightMargin: 12 }
        height: composer.height + 36
        gradient: Gradient {
            GradientStop { position: 0; color: Theme.faint(Theme.canvas, 0) }
            GradientStop { position: 0.3; color: Theme.canvas }
        }
    }
    ComposerBox {
        id: composer
        anchors { bottom: parent.bottom; bottomMargin: 16; horizontalCenter: parent.horizontalCenter }
        width: Math.min(Theme.reading, page.width - 56) + 32
        composer: page.screen.composer
        onSent: conversation.view.scrollToEnd()
        onEscaped: conversation.view.forceActiveFocus()
        onUndone: page.screen.decisions.undoLatest()
    }

    Rectangle {
        id: header
        width: parent.width
        height: 52
        color: Theme.canvas

        AgentMark {
            id: mark
            x: 16
            anchors.verticalCenter: parent.verticalCenter
            size: 28
            agent: page.screen.provider
            doing: page.screen.doing
            silent: true
        }
        Column {
            x: mark.x + 38
            anchors.verticalCenter: parent.verticalCenter
            width: parent.width - x - 12
            spacing: 1
            Label {
                width: parent.width
                role: "rowStrong"
                elide: Text.ElideRight
                text: page.screen.title
                Accessible.role: Accessible.Heading
                Accessible.name: text
            }
            Label { width: parent.width; role: "tag"; elide: Text.ElideRight; text: page.screen.place; color: Theme.muted }
        }
        Line {}
    }
}
