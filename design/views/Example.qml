import QtQuick
import Korvo.Models

// Something on a page of the gallery, and what it shows.
Column {
    property string name

    width: parent ? parent.width : 0
    spacing: 12
    Label { role: "lineMedium"; text: parent.name; color: Theme.muted }
}
