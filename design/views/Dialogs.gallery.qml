import QtQuick
import Korvo.Models
import Korvo.Design

ExamplePage {
    first: [
        Example {
            name: "Before something is destroyed"
            Confirmation {
                width: parent.width
                title: "Remove build-server?"
                message: "This computer forgets its sessions and can’t be reached from here any more. What the agents changed on its disk stays."
                lists: [["These sessions end", ["Upgrade the build image", "Nightly benchmarks"]], ["This account is signed out", ["Claude Code, work@example.com"]]]
                confirm: "Remove build-server"
            }
        },
        Example {
            name: "Something safe"
            Confirmation { width: parent.width; weight: "safe"; title: "Leave without saving the note?"; confirm: "Leave" }
        }
    ]
    second: [
        Example {
            name: "A whole page"
            Surface {
                width: 482
                height: page.height + 2
                edge: Theme.edge
                NamedConfirmation {
                    id: page
                    x: 1
                    y: 1
                    badge: "Runs without asking"
                    phrase: "Codex may do anything on laptop until this session ends"
                    detail: "It no longer asks before it runs a command or changes a file."
                    confirm: "Let Codex run everything"
                    facts: [["terminal-window", "Commands run at once, those that delete too."], ["globe", "It may send what it finds to the internet."],
                            ["arrow-counter-clockwise", "You can take it back at any time; what has run stays."]]
                }
            }
        }
    ]
}
