import QtQuick
import Korvo.Models
import Korvo.Design

ExamplePage {
    first: [
        StepPage {
            width: 520
            height: 620
            radius: Theme.radius.medium
            edge: Theme.edge
            split: true
            count: 4
            current: 1
            picture: "phone"
            title: "Say these words to your phone"
            message: "Or type them there. They work once, and only while this page is open."
            PairingWords {
                width: parent.width
                words: ["harbor", "copper", "lantern"]
                host: "laptop"
                CopyPress { look: "ghost"; title: "Copy"; words: "harbor copper lantern" }
            }
            StepRows { width: parent.width; rows: [["Computer", "laptop"], ["Reached through", "This network"]] }
            actions: [Capsule { text: "Connecting"; working: true }, Capsule { text: "Back"; look: "secondary" }]
        },
        Example {
            name: "Pictures"
            Flow {
                width: parent.width
                spacing: 16
                Repeater {
                    model: ["island", "laptop", "phone", "pebbles", "pebblesMismatch", "sprout", "watch", "lock", "bell", "camera", "hourglass"]
                    Artwork { required property string modelData; size: 70; name: modelData }
                }
            }
            Row {
                spacing: 16
                Artwork { size: 150; name: "lock"; badge: "approved" }
                Artwork { size: 150; name: "bell"; badge: "alert" }
                Artwork { size: 150; name: "camera"; badge: "unsure"; dimmed: true }
            }
        }
    ]
    second: [
        StepPage {
            width: 400
            height: 620
            radius: Theme.radius.medium
            edge: Theme.edge
            count: 4
            current: 2
            title: "Scan it instead"
            message: "Point your phone’s camera here."
            PairingCard { objectName: "code"; anchors.horizontalCenter: parent.horizontalCenter; text: "https://korvo.example/pair#harbor-copper-lantern" }
            Waiting { anchors.horizontalCenter: parent.horizontalCenter; text: "Waiting for your phone" }
            actions: Capsule { text: "Copy the link"; icon: "copy"; look: "secondary" }
        }
    ]
}
