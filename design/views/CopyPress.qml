import QtQuick
import Korvo.Models
import Korvo.Design

// Copies, and says so for a moment in its own place.
Press {
    id: button

    property string title
    property string words          // what it copies

    implicitWidth: Math.max(usual.implicitWidth, done.implicitWidth) + others
    text: pause.running ? Texts.copied : title
    icon: pause.running ? "check" : "copy"
    onClicked: {
        Clipboard.copy(words)
        pause.restart()
    }
    Timer { id: pause; interval: 1500 }
    Label { id: usual; visible: false; role: "rowMedium"; text: button.title }
    Label { id: done; visible: false; role: "rowMedium"; text: Texts.copied }
}
