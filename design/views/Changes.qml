import QtQuick
import Korvo.Models

// Added and removed lines, counted.
Row {
    id: changes

    property int added
    property int removed
    property string role: "lineMedium"

    spacing: 5
    Label { role: changes.role; text: "+" + changes.added; color: Theme.accent }
    Label { role: changes.role; text: "−" + changes.removed; color: Theme.danger }
}
