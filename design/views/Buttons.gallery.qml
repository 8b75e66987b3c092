import QtQuick
import Korvo.Models
import Korvo.Design

ExamplePage {
    first: [
        Example {
            name: "Buttons: at rest, pointed at, pressed, by keyboard, not now"
            Repeater {
                model: [["primary", "Allow once"], ["plain", "Deny"], ["danger", "Delete"], ["waiting", "Answer"], ["ghost", "Review"]]
                Row {
                    id: looks
                    required property var modelData
                    spacing: 14
                    Press { look: looks.modelData[0]; text: looks.modelData[1] }
                    Press { look: looks.modelData[0]; text: looks.modelData[1]; hovered: true }
                    Press { look: looks.modelData[0]; text: looks.modelData[1]; pressed: true }
                    Press { look: looks.modelData[0]; text: looks.modelData[1]; ringed: true }
                    Press { look: looks.modelData[0]; text: looks.modelData[1]; enabled: false }
                }
            }
            Flow {
                width: parent.width
                spacing: 10
                Press { look: "round"; icon: "arrow-up"; hint: "Send" }
                Press { look: "round"; icon: "arrow-up"; hint: "Send"; enabled: false }
                Press { look: "ghost"; icon: "terminal-window"; hint: "Terminal" }
                Press { look: "ghost"; icon: "terminal-window"; hint: "Terminal"; hovered: true }
                Press { text: "Open in"; trailing: "caret-down" }
                Press { text: "New session"; icon: "plus"; key: "Ctrl N" }
                Press { look: "link"; text: "Show all"; height: 28 * Theme.textScale }
            }
        },
        Example {
            name: "Of guided pages: working, secondary, destructive"
            Row {
                spacing: 8
                Capsule { text: "Continue" }
                Capsule { text: "Connecting"; working: true }
                Capsule { text: "Back"; look: "secondary" }
                Capsule { text: "Remove"; look: "destructive" }
            }
        },
        Example {
            name: "Held for 1.2 seconds: at rest, held, done"
            HoldPress { width: parent.width; action: "merge into main" }
            HoldPress { width: parent.width; action: "merge into main"; held: 0.45 }
            HoldPress { width: parent.width; action: "merge into main"; sent: true }
        }
    ]
    second: [
        Example {
            name: "Fields"
            Row {
                spacing: 14
                Field { width: 190; placeholder: "Name this computer" }
                Field { width: 190; text: "build-server"; focused: true }
            }
            Row {
                spacing: 14
                Field { width: 190; text: "No such folder"; wrong: true }
                Field { width: 190; text: "Not now"; enabled: false }
            }
            SearchField { width: 394; placeholder: "Search sessions"; key: "Ctrl K" }
            SearchField {
                width: parent.width
                text: "reconnect"
                focused: true
                SearchToken { text: "Claude Code"; tint: Theme.agent("claude", 0) }
                SearchToken { text: "laptop"; icon: "laptop"; hovered: true }
                SearchToken { text: "Needs you"; icon: "hand"; removable: false }
            }
            AnswerField { width: parent.width; placeholder: "Your answer" }
        },
        Example {
            name: "Choices"
            Row {
                spacing: 16
                Toggle { on: true; hint: "On" }
                Toggle { hint: "Off" }
                Tick {}
                Tick { on: true }
                Tick { round: true }
                Tick { round: true; on: true }
            }
            Choice { width: 284; names: ["State", "Groups", "Computers"]; hint: "Order" }
            Flow {
                width: parent.width
                spacing: 8
                Chip { icon: "laptop"; text: "laptop" }
                Chip { icon: "folder"; text: "korvo"; hovered: true }
                Chip { icon: "hard-drives"; text: "build-server"; warns: true }
                Chip { icon: "folder"; text: "Scratch folder"; opens: false }
            }
        },
        Example {
            name: "Shortcuts: set, listening, none, pointed at"
            Row {
                spacing: 16
                KeyRecorder { command: "New session"; keys: ["Ctrl", "N"] }
                KeyRecorder { command: "Search"; keys: []; hovered: false }
                KeyRecorder { command: "Close the pane" }
                KeyRecorder { command: "Next that needs you"; keys: ["Ctrl", "Shift", "J"]; hovered: true }
            }
        }
    ]
}
