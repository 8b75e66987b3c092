import QtQuick
import Korvo.Models

// Words in one of the theme's roles: "row", "lineStrong", "code" (design/Theme.h has them all).
Text {
    property string role: "row"
    readonly property font look: Theme.type[role]

    color: Theme.ink
    linkColor: Theme.accent
    font { family: look.family; pixelSize: look.pixelSize; weight: look.weight }
    textFormat: Text.PlainText
}
