import QtQuick
import Korvo.Models
import Korvo.Design

ExamplePage {
    first: [
        Example {
            name: "Agents: needs you, working with helpers, more of them than fit, idle, hardly anything left"
            Row {
                spacing: 16
                AgentMark { size: 48; agent: "claude"; doing: "waiting"; limit: 0.62 }
                AgentMark { size: 48; agent: "codex"; doing: "working"; limit: 0.85; helpers: 3 }
                AgentMark { size: 48; agent: "opencode"; doing: "working"; limit: 0.4; helpers: 7 }
                AgentMark { size: 48; agent: "antigravity"; limit: 0.4 }
                AgentMark { size: 48; agent: "other"; limit: 0.06 }
            }
            Row {
                spacing: 16
                Repeater {
                    model: ["claude", "codex", "opencode", "antigravity", "other"]
                    AgentMark { required property string modelData; size: 22; agent: modelData; doing: "working" }
                }
                Repeater {
                    model: 4
                    AgentMark { required property int index; size: 22; shade: index; doing: "working" }
                }
            }
        },
        Example {
            name: "In lists: needs you, works, idle"
            Row {
                spacing: 16
                Repeater {
                    model: ["waiting", "working", "idle"]
                    AgentStatus { required property string modelData; size: 32; doing: modelData }
                }
                Repeater {
                    model: ["waiting", "working", "idle"]
                    AgentStatus { required property string modelData; size: 22; agent: "opencode"; doing: modelData }
                }
            }
        },
        Example {
            name: "The app itself: idle, working, done, needs you, failed, offline"
            Row {
                spacing: 16
                Repeater {
                    model: ["idle", "working", "done", "waiting", "failed", "offline"]
                    BrandMark { required property string modelData; size: 48; shows: modelData }
                }
            }
            Row {
                spacing: 16
                Repeater {
                    model: ["idle", "working", "done", "waiting", "failed", "offline"]
                    BrandMark { required property string modelData; size: 18; shows: modelData; color: Theme.ink }
                }
            }
        },
        Example {
            name: "States and badges"
            Flow {
                width: parent.width
                spacing: 16
                Repeater {
                    model: ["approval", "question", "working", "done", "failed", "offline"]
                    Row {
                        required property string modelData
                        spacing: 5
                        StateMark { anchors.verticalCenter: parent.verticalCenter; shows: parent.modelData }
                        Label { role: "line"; text: parent.modelData; color: Theme.muted }
                    }
                }
            }
            Flow {
                width: parent.width
                spacing: 10
                Badge { text: "3"; tone: "waiting" }
                Badge { text: "Asks first"; dot: true; tone: "waiting" }
                Badge { text: "Live"; dot: true; tone: "accent" }
                Badge { text: "Failed"; dot: true; tone: "danger" }
                Badge { text: "main" }
                KeyCap { text: "1" }
                KeyCap { text: "Esc" }
                Changes { added: 214; removed: 38 }
            }
            Flow {
                width: parent.width
                spacing: 16
                PermissionBadge { text: "Asks first" }
                PermissionBadge { text: "Edits freely"; level: "elevated" }
                PermissionBadge { text: "Runs everything"; level: "bypass" }
            }
        }
    ]
    second: [
        Example {
            name: "Computers: waits, offline, updating"
            Row {
                spacing: 24
                Computer { size: 96; kind: "linux_desktop"; shows: "waiting" }
                Computer { size: 96; kind: "macbook"; shows: "offline" }
                Computer { size: 96; kind: "server"; shows: "updating"; progress: 0.4 }
            }
            Row {
                spacing: 12
                Repeater {
                    model: ["mac_studio", "mac_mini", "macbook", "imac", "linux_desktop", "mini_pc", "server", "other"]
                    Computer { required property string modelData; kind: modelData }
                }
            }
        },
        Example {
            name: "Accounts and what is left of their limits"
            Surface {
                width: parent.width
                height: accounts.height + 32
                radius: Theme.radius.medium
                edge: Theme.edge
                Column {
                    id: accounts
                    x: 16
                    y: 16
                    width: parent.width - 32
                    spacing: 16
                    AccountRow {
                        width: parent.width
                        title: "Work"; detail: "Claude Code · work@example.com"; working: true; limit: 0.62
                        Press { text: "Pause" }
                        Press { look: "ghost"; icon: "dots-three"; hint: "More" }
                    }
                    Row {
                        x: 44
                        spacing: 24
                        Quota { width: 200; text: "5 hours"; rest: 0.62; seen: "Seen just now"; reset: "resets 17:00" }
                        Quota { width: 200; text: "Day"; rest: 0.04; exhausted: true; seen: "Seen 12 min ago"; reset: "resets 00:00" }
                    }
                    Item { width: parent.width; height: 1; Line {} }
                    AccountRow {
                        width: parent.width
                        agent: "codex"; title: "Personal"; detail: "Codex · paused"; paused: true; limit: 0.4
                        Press { text: "Resume" }
                    }
                    Quota { x: 44; width: 200; text: "Month"; unverified: true; seen: "Never seen" }
                }
            }
        },
        Example {
            name: "Whose request it is, and which of them"
            Identity { width: 320; worktree: "fix-reconnect"; line: "Push the branch to origin?"; permission: "Asks first"; trailing: "4 min" }
            LinePlace { position: 2; count: 3 }
            Row {
                spacing: 8
                Monogram { name: "Ada Lovelace" }
                Monogram { name: "laptop" }
                Elapsed { anchors.verticalCenter: parent.verticalCenter; since: 1 }
            }
        },
        Example {
            name: "Signing in"
            SignInCode { page: "https://auth.example.com/device"; code: "KXRT-94QM"; expires: 4000000000000; field: "Code from the page" }
        }
    ]
}
