import QtQuick
import Korvo.Design
import Korvo.Models

// A line about the agent itself: it failed, it was stopped, it wants to say something.
RowFrame {
    id: status
    Label {
        width: parent.width
        role: "line"
        wrapMode: Text.Wrap
        color: Theme.muted
        text: status.row ? status.row.text : ""
    }
}
