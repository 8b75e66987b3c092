import QtQuick
import Korvo.Models

// Something outside is waited for: its dot breathes.
Row {
    id: waiting

    property string text

    spacing: 8
    Breath { anchors.verticalCenter: parent.verticalCenter; width: 10; height: 10 }
    Label { role: "rowStrong"; text: waiting.text }
}
