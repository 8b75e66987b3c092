import QtQuick
import Korvo.Models
import Korvo.Design

// A Label for what counts: 0:18, 412. Nothing moves while its digits change.
FixedDigits {
    property string role: "line"

    Accessible.role: Accessible.StaticText
    Accessible.name: text
    font: Theme.type[role]
    color: Theme.ink
}
