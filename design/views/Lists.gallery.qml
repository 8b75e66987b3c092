import QtQuick
import Korvo.Models
import Korvo.Design

ExamplePage {
    first: [
        Example {
            name: "Sessions"
            Surface {
                width: 300
                height: rows.height + 16
                radius: Theme.radius.field
                color: Theme.sidebar
                edge: Theme.edge
                Column {
                    id: rows
                    width: parent.width
                    SidebarSection { text: "Needs you" }
                    SessionRow { title: "Fix the flaky reconnect test"; detail: "Push the branch to origin?"; doing: "waiting"; selected: true; aside: "now" }
                    SessionRow { title: "Move settings into one file"; detail: "Run ./migrate --apply?"; place: "Codex"; doing: "waiting"; aside: "6 min"; answers: ["Allow", "Deny"] }
                    SidebarSection { text: "Working" }
                    SessionRow { title: "Upgrade the build image"; place: "build-server"; detail: "Running 412 tests"; aside: "4 min"; doing: "working"; hovered: true }
                    SessionRow { title: "Translate the onboarding"; place: "laptop"; detail: "Edited 9 files"; changes: [214, 38]; doing: "working" }
                    SidebarSection { text: "Idle" }
                    SessionRow { title: "Nightly benchmarks"; detail: "Quit with an error (code 137)"; aside: "03:40"; doing: "failed"; mark: "failed" }
                    SessionRow { title: "Review the relay's back-off"; aside: "Yesterday" }
                }
            }
        }
    ]
    second: [
        Example {
            name: "Menus"
            Floating {
                width: 300
                height: menu.height + 12
                tip: 60
                Column {
                    id: menu
                    x: 6
                    y: 6
                    width: parent.width - 12
                    MenuRow { text: "Open in the editor"; icon: "code"; key: "Ctrl O"; hovered: true }
                    MenuRow { text: "Rename"; icon: "pencil-simple" }
                    MenuRow { text: "Move to"; icon: "folder"; leads: true }
                    MenuRow { text: "laptop"; detail: "Here, with 3 sessions"; icon: "laptop"; picked: true }
                    MenuRow { text: "Delete"; icon: "trash"; destroys: true }
                }
            }
        },
        Example {
            name: "Over the window"
            Row {
                spacing: 8
                Press {
                    id: more
                    text: "More"
                    trailing: "caret-down"
                    onClicked: choices.openAt(more)
                    Menu {
                        id: choices
                        MenuRow { text: "Rename"; icon: "pencil-simple"; key: "F2" }
                        MenuRow { text: "Archive"; icon: "archive"; enabled: false }
                        MenuRow { text: "Delete"; icon: "trash"; destroys: true; onClicked: asking.open() }
                    }
                }
                Press { text: "Delete"; onClicked: asking.open() }
            }
            Sheet {
                id: asking
                Confirmation { title: "Delete this session?"; confirm: "Delete"; onCancelled: asking.close(); onConfirmed: asking.close() }
            }
        },
        Example {
            name: "Notices: waits for you, failed, quiet, narrow"
            Notice { width: parent.width; text: "Claude Code signed out on laptop"; reason: "Its sessions wait until you sign in again."; tone: "waiting"; Press { look: "ghost"; text: "Later" } Press { look: "primary"; text: "Sign in" } }
            Notice { width: parent.width; text: "The last 3 messages weren’t sent"; reason: "build-server hasn’t answered since 14:02."; tone: "failed"; Press { text: "Try again" } }
            Notice { width: parent.width; text: "Korvo 2.4 is installed when you quit." }
            Notice { width: 300; text: "The folder isn’t there any more"; words: "stat: No such file or directory"; tone: "failed"; Press { text: "Choose another" } }
        },
        Example {
            name: "Passing by"
            Row {
                spacing: 16
                Toast { text: "Copied" }
                Toast { text: "Codex asks something"; waiting: true }
                JumpPill { text: "Latest" }
                JumpPill { text: "Needs you"; icon: "arrow-up"; waiting: true }
            }
        },
        Example {
            name: "Nothing here yet"
            Item {
                width: parent.width
                height: 240
                EmptyState { icon: "chat-circle"; title: "No session open"; message: "Choose one from the list, or start another."; Press { text: "New session"; key: "Ctrl N" } }
            }
        }
    ]
}
