import QtQuick
import Korvo.Models
import Korvo.Design

ExamplePage {
    component Swatch: Column {
        id: swatch
        property string name
        property color color
        spacing: 5
        Surface { width: 62; height: 34; radius: Theme.radius.button; color: swatch.color; edge: Theme.edge }
        Label { role: "fine"; text: swatch.name; color: Theme.muted }
    }
    first: [
        Row {
            spacing: 10
            BrandMark { size: 30 }
            Label { anchors.verticalCenter: parent.verticalCenter; role: "welcome"; text: "Korvo" }
        },
        Example {
            name: "Colours"
            Grid {
                columns: 7
                spacing: 10
                Repeater {
                    model: ["canvas", "surface", "sidebar", "sidebarSelected", "groupedPage", "groupedRow", "border", "muted", "ink", "accent", "warning", "poppy", "danger", "sage"]
                    Swatch { required property string modelData; name: modelData; color: Theme[modelData] }
                }
            }
        }
    ]
    second: [
        Example {
            name: "Words"
            Grid {
                columns: 3
                columnSpacing: 28
                rowSpacing: 9
                verticalItemAlignment: Grid.AlignVCenter
                Repeater {
                    model: ["welcome", "headline", "title", "section", "cardTitle", "message", "rowStrong", "rowMedium", "row", "lineStrong", "lineMedium", "line", "tagStrong", "tag", "fine", "code"]
                    Label { required property string modelData; role: modelData; text: modelData }
                }
            }
        }
    ]
}
