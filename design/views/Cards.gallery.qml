import QtQuick
import Korvo.Models
import Korvo.Design

ExamplePage {
    first: [
        Example {
            name: "What waits for an answer"
            Approval {
                width: parent.width
                title: "Needs you"
                aside: "Bash"
                question: "Push the branch to origin?"
                command: "git push --force-with-lease origin fix-reconnect"
                reason: "Replaces 2 commits that only you have pushed."
                allow: "Allow once"
                deny: "Deny"
                more: "Show the full request"
            }
            Approval {
                width: parent.width
                title: "Needs you"
                question: "Delete the build folder?"
                command: "rm -rf build"
                fields: [["Folder", "~/korvo"]]
                risk: "Deletes files that can’t be brought back."
                allow: "Allow once"
                deny: "Deny"
                why: "laptop is offline"
            }
            RequestCard {
                width: parent.width
                title: "Claude Code asks"
                Question {
                    question: "Which version should the notes start from?"
                    atOnce: true
                    other: "Something else…"
                    options: [["2.3, the last release", "41 changes, 6 of them for people"], ["2.2, the last long-lived one", "118 changes"]]
                }
            }
            RequestCard {
                width: parent.width
                title: "Codex asks"
                Question {
                    question: "What should go into it?"
                    several: true
                    picked: [0]
                    other: "Something else…"
                    options: [["Fixes"], ["Drafts", "They may be wrong", true]]
                }
                Press { look: "primary"; text: "Send answer" }
            }
            Receipt { width: parent.width; text: "Allowed"; subject: "npm test"; aside: "on laptop"; rest: 0.6; action: "Undo" }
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
            Queue { width: parent.width; messages: ["Then write a test that fails with the old order", "And tell me how long it takes"]; first: "Next"; then: "Then"; waits: "Held"; send: "Send now"; remove: "Remove from queue" }
            Queue { width: parent.width; held: true; note: "Stopped. Queued messages wait until you send them."; messages: ["Then write a test"]; waits: "Held"; send: "Send now"; remove: "Remove from queue" }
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
