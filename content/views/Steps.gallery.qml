import QtQuick
import Korvo.Content
import Korvo.Design
import Korvo.Models

ExamplePage {
    id: page

    function step(kind, verb, target, more) {
        return Object.assign({kind: kind, verb: verb, target: target, note: "", added: 0, removed: 0, hasFailed: false, title: target, page: failed}, more)
    }
    readonly property var failed: ({
        title: "A command failed", command: "npm test -- auth", target: "", output: "FAIL src/auth/cookie.test.ts\n  ● keeps the session\n\n    expected 200, got 401",
        words: "", diff: "", added: 0, removed: 0, hasFailed: true, ending: "exit 1", endsBadly: true, isRunning: false,
        duration: "4.2 sec", fields: [], isEmpty: false
    })
    readonly property var searched: Object.assign({}, failed, {
        title: "Grep · listen(", command: "", output: "relay/Connection.cpp:120\nrelay/Tunnel.cpp:44", hasFailed: false, ending: "",
        fields: [{label: "Path", value: "relay/", isCode: true}, {label: "Pattern", value: "listen(", isCode: true}, {label: "Reason", value: "Where does it begin to listen?", isCode: false}]
    })
    readonly property var edited: Object.assign({}, failed, {
        title: "Edited Connection.cpp", command: "", target: "relay/Connection.cpp", output: "", hasFailed: false, ending: "", added: 1, removed: 1,
        diff: "@@ -120 +120 @@\n-    TRY(relay.dial(route));\n+    auto answer = relay.listen(route);\n"
    })

    first: [
        Example {
            name: "Work"
            WorkLine { width: parent.width; isLive: true; text: "**Read** 3 files"; startedAt: Date.now() - 18000 }
            WorkLine { width: parent.width; text: "**Read** 6 files · **searched** 2 times · **ran** 3 commands"; startedAt: 1; endedAt: 61001 }
            WorkLine { width: parent.width; text: "**Edited** 2 files"; added: 12; removed: 3; startedAt: 1; endedAt: 5001; isOpen: true }
            Column {
                x: 21
                width: parent.width - x
                StepLine { width: parent.width; step: page.step("search", "Searched", "listen(", {note: "1s"}) }
                StepLine { width: parent.width; step: page.step("read", "Read", "relay/Connection.cpp") }
                StepLine { width: parent.width; step: page.step("command", "Ran", "ctest -R reconnect --repeat until-fail:200", {note: "38s"}) }
                StepLine { width: parent.width; step: page.step("command", "Ran", "npm test -- auth", {note: "exit 1", hasFailed: true}) }
                StepLine { width: parent.width; step: page.step("edit", "Edited", "a/very/long/path/that/does/not/fit/into/the/line/of/the/column/relay/Connection.cpp", {added: 3, removed: 2}) }
                StepLine { width: parent.width; step: page.step("fetch", "Fetched", "https://example.org") }
                StepLine { width: parent.width; step: page.step("think", "Thought", "") }
                StepLine { width: parent.width; step: page.step("other", "Task", "Look for the same order elsewhere", {note: "2m"}) }
            }
            WorkLine { width: parent.width; hasOnlyThoughts: true; startedAt: 1; endedAt: 3001 }
            WorkLine { width: 260; isNarrow: true; text: "**Edited** 12 files"; added: 1200; removed: 340 }
        },
        Example {
            name: "A step that changed a file"
            StepDetails { width: parent.width; page: page.edited }
        }
    ]
    second: [
        Example {
            name: "A step that failed"
            StepDetails { width: parent.width; page: page.failed }
        },
        Example {
            name: "A search"
            StepDetails { width: parent.width; page: page.searched }
        }
    ]
}
