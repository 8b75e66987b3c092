import QtQuick
import Korvo.Models
import Korvo.Design

// A command as the agent wrote it: six lines at first, and a button for the rest. Nothing of it is ever cut off.
Surface {
    id: block

    property string text
    property string sign: "$ "     // "" before what isn't a command
    property bool open: false
    property color ground: Theme.canvas // where it lies
    readonly property int most: 6
    readonly property bool folds: whole.lineCount > most
    readonly property bool folded: folds && !open

    Accessible.role: Accessible.StaticText
    Accessible.name: sign ? Texts.commandSpoken(text) : text
    // Whole, so that the words below it are drawn sharply.
    implicitHeight: Math.floor(command.height) + 16 + (folds ? more.height : 0)
    radius: Theme.radius.small
    color: Theme.mix(ground, Theme.ink, Theme.dark ? 0.09 : 0.05)

    component Code: Label {
        width: block.width - 22
        role: "code"
        lineHeight: 1.15
        wrapMode: Text.WrapAnywhere
        text: block.sign + block.text
        Accessible.ignored: true
    }
    Code { id: whole; visible: false } // counts the lines
    Code {
        id: command
        x: 11
        y: 9 // optically in the middle
        maximumLineCount: block.folded ? block.most : 2147483647
    }
    Rectangle { // it goes on
        visible: block.folded
        anchors { left: parent.left; right: parent.right; bottom: more.top }
        height: 34
        gradient: Gradient {
            GradientStop { position: 0; color: Theme.faint(block.color, 0) }
            GradientStop { position: 1; color: Theme.faint(block.color, 0.85) }
        }
    }
    Item {
        id: more
        visible: block.folds
        anchors { left: parent.left; right: parent.right; bottom: parent.bottom }
        height: button.height + 16
        Line { side: "top" }
        Press {
            id: button
            x: 11
            anchors.verticalCenter: parent.verticalCenter
            look: "link"
            text: block.open ? Texts.showLess : Texts.showAllLines(whole.lineCount)
            trailing: block.open ? "caret-up" : "caret-down"
            onClicked: block.open = !block.open
        }
    }
}
