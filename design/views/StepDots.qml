import QtQuick
import Korvo.Models
import Korvo.Design

// Where a guided page stands among its like.
Row {
    id: dots

    property int count
    property int current

    Accessible.role: Accessible.StaticText
    Accessible.name: Texts.stepOf((current + 1).toString(), count)
    spacing: 6
    Repeater {
        model: dots.count
        Surface {
            required property int index
            width: index === dots.current ? 18 : 6
            height: 6
            radius: 3
            color: Theme.faint(Theme.ink, index === dots.current ? 1 : Theme.strong ? 0.4 : 0.15)
            Behavior on width { Glide { moment: "state" } }
        }
    }
}
