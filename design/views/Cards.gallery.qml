import QtQuick
import Korvo.Models
import Korvo.Design

ExamplePage {
    first: [
        Example {
            name: "What waits for an answer"
            RequestCard {
                width: parent.width
                title: "Needs you"
                aside: "Bash"
                Label { role: "cardTitle"; text: "Push the branch to origin?" }
                CommandBlock { width: parent.width; text: "git push --force-with-lease origin fix-reconnect" }
                Row {
                    spacing: 8
                    Press { look: "primary"; text: "Allow once" }
                    Press { text: "Deny" }
                }
            }
            CommandBlock { width: parent.width; text: "cat <<END\n1\n2\n3\n4\n5\n6\n7\n8\nEND" }
        },
        Example {
            name: "Said, and sent"
            Bubble { width: parent.width; text: "Is the relay's back-off sound when a thousand clients lose it at once?" }
            Bubble { width: parent.width; own: false; highlighted: true; text: "Almost." }
            Row {
                spacing: 8
                FileBubble { name: "profile-of-start.json"; size: "48 KB"; icon: "file-code" }
                FileBubble { own: false; name: "release-notes.md"; size: "6 KB" }
            }
            Row {
                spacing: 16
                FileChip { name: "profile.json"; icon: "file-code"; hovered: true }
                FileChip { name: "trace.log"; shows: "uploading"; part: 0.3 }
                FileChip { name: "notes.pdf"; icon: "file-pdf"; shows: "uploading" }
                FileChip { name: "core.dump"; shows: "failed" }
            }
            TypingDots {}
        },
        Example {
            name: "On its way"
            Skeleton { width: parent.width; height: 220; due: true }
        }
    ]
    second: [
        Example {
            name: "Previews"
            LinkCard { title: "The start page"; address: "localhost:5173"; place: "laptop"; live: true }
            AddressPill { address: "localhost:5173"; place: "laptop"; live: false }
        },
        Example {
            name: "Files of a review"
            ChipStrip { width: parent.width; selected: "b"; chips: [["a", "Relay.cpp", "+3 −2", true], ["b", "Connection.cpp", "+12 −4"], ["c", "Tunnel.cpp", "+1"], ["d", "Notes.md"], ["e", "More.md"]] }
        },
        Example {
            name: "The way of a change"
            StepTrack { width: parent.width; steps: [["Review", "done"], ["Commit", "done"], ["Push", "current"], ["Pull request", "upcoming"], ["Merge", "upcoming"]] }
            StepTrack { width: parent.width; steps: [["Review", "done"], ["Commit", "done"], ["Push", "unconfirmed"], ["Pull request", "skipped", "gh isn't signed in"], ["Merge", "failed"]] }
        },
        Example {
            name: "Progress: known and unknown"
            Progress { width: 240; part: 0.4; hint: "Update" }
            Progress { width: 240; part: -1; hint: "Update" }
        },
        Example {
            name: "Terminals"
            TerminalKeys { keys: [["esc", "esc", "Escape"], ["tab", "tab", "Tab"], ["ctrl", "ctrl", "Control", true], ["|", "|", "Pipe"], ["up", "↑", "Up"]] }
            Readout { title: "13 px"; detail: "80 × 24" }
        }
    ]
}
