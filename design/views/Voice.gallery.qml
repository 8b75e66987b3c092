import QtQuick
import Korvo.Models
import Korvo.Design

// Click the voice button: the message box melts into the orb.
ExamplePage {
    id: page

    first: [
        Example {
            name: "The voice orb: ready, listening, working, speaking, resting"
            Row {
                spacing: 16
                Repeater {
                    model: ["idle", "listening", "thinking", "speaking", "resting"]
                    VoiceOrb { required property string modelData; size: 90; mood: modelData }
                }
            }
        },
        Example {
            name: "The message box melts into it"
            LiquidStage {
                id: stage
                width: parent.width
                height: 340
                capsule: box
                leading: plus
                trailing: talk
                sphere: ball
                Row {
                    anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom; bottomMargin: 30 }
                    spacing: 8
                    Press { id: plus; size: 36; icon: "plus"; hint: "Attach" }
                    Surface { id: box; width: 200; height: 36; radius: 18; color: Theme.canvas; edge: Theme.edge; Label { x: 16; anchors.verticalCenter: parent.verticalCenter; text: "Message"; color: Theme.muted } }
                    Press { id: talk; size: 36; icon: "waveform"; hint: "Talk"; onClicked: stage.voice = true }
                }
                Item {
                    id: ball
                    anchors.horizontalCenter: parent.horizontalCenter
                    y: 20
                    width: 200
                    height: 200
                    LiquidBody { anchors { fill: parent; margins: -24 } progress: 1; sphere: Qt.rect(24, 24, 200, 200); capsule: Qt.rect(24, 24, 200, 200) }
                    VoiceOrb { anchors.centerIn: parent; size: 168; mood: "listening"; count: 15; visible: stage.voice }
                    MouseArea { anchors.fill: parent; enabled: stage.voice; onClicked: stage.voice = false }
                }
            }
        }
    ]
    second: [
        Example {
            name: "On the way there"
            Row {
                Repeater {
                    model: [0.25, 0.5, 0.75]
                    LiquidBody {
                        required property real modelData
                        width: 170
                        height: 260
                        progress: modelData
                        capsule: Qt.rect(45, 200, 80, 30)
                        sphere: Qt.rect(20, 20, 130, 130)
                        leading: Qt.rect(8, 200, 30, 30)
                        trailing: Qt.rect(132, 200, 30, 30)
                    }
                }
            }
        },
        Example {
            name: "The meadow sways with the voice and parts under the pointer"
            VoiceMeadow { width: parent.width; height: 150 }
        }
    ]
}
