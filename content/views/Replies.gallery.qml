import QtQuick
import Korvo.Content
import Korvo.Design
import Korvo.Models

ExamplePage {
    id: page

    readonly property string code: "```cpp\nauto answer = relay.listen(route);  // first, so that nothing is missed\nTRY(relay.dial(route));\nreturn answer.within(3);\n```\n"
    readonly property string diff: "```diff\n--- a/relay/Connection.cpp\n+++ b/relay/Connection.cpp\n@@ -118,4 +118,5 @@ Task<Reply> Connection::ask(Route route)\n {\n-    TRY(relay.dial(route));\n-    return relay.listen(route).within(3);\n+    auto answer = relay.listen(route);\n+    TRY(relay.dial(route));\n+    return answer.within(3);\n }\n```\n"

    component Sized: ReplyStyle {
        font: Theme.type.message
        codeFont: Theme.type.code
        ink: Theme.ink
        muted: Theme.muted
        surface: Theme.surface
        codeGround: Theme.codeGround
    }

    first: [
        Example {
            name: "A reply"
            ReplyView {
                width: parent.width
                markdown: "It's a race, not a slow machine. The relay sometimes answers **before** anyone listens, and the test then waits for a second answer that never comes. Listening first fixes it:\n\n" + page.code
                    + "\n| 200 runs each | Failures | Median | Slowest |\n|---|--:|--:|--:|\n| Dial, then listen | 11 | 42 ms | 3.0 s |\n| **Listen, then dial** | **0** | 41 ms | 58 ms |\n\n" + page.diff
            }
        },
        Example {
            name: "While it is written"
            ReplyView {
                width: parent.width
                isGrowing: true
                markdown: "While you decide, I'm looking for the same order elsewhere. `Tunnel::open` dials before it listens too, but there the answer is kept, so noth"
            }
        },
        Example {
            name: "In a narrow column"
            ReplyView { width: 320; markdown: "Some words before it, which wrap around:\n\n" + page.code + "\n| First | Second column | Third one | A fourth | And a fifth |\n|---|---|---|---|---|\n| some words that wrap | b | c | d | e |\n" }
        }
    ]
    second: [
        Example {
            name: "Headings, lists, quotes"
            ReplyView {
                width: parent.width
                markdown: "# What I changed\n\nThe order is now the same everywhere. See [the notes](https://example.org), ~~the old ones~~ and *these*.\n\n## In the relay\n\n1. It listens first.\n2. The test no longer waits:\n   - no timeout was raised\n   - `ctest` runs it 200 times\n\n     A paragraph inside.\n3. Done.\n\n- [x] tests\n- [ ] notes, with a text that is long enough to go on in the next line, below its own words\n\n> What was said before, which also takes more than one line to be told in full, so its rule grows.\n>\n> - with a list\n\n---\n\nThe end."
            }
        },
        Example {
            name: "Other writing"
            ReplyView { width: parent.width; markdown: "中文测试：这是一个段落，`代码` 在中间。\n\nمرحبا بالعالم هذا نص عربي طويل بما يكفي ليمتد على أكثر من سطر واحد في هذا العرض الضيق من الصفحة.\n\nEmoji 🎉 👍🏽 among words." }
        },
        Example {
            name: "Text sizes"
            Repeater {
                model: [-3, 0, 5]
                ReplyView {
                    required property int modelData
                    width: parent.width
                    style: Sized { step: modelData }
                    markdown: "Some words with `code`, 中文 and عربي.\n\n- an item\n\n```sh\ngit push\n```"
                }
            }
        },
        Example {
            name: "Output that failed"
            ReplyView { width: parent.width; title: "Error"; wrapsCode: true; code: "npm ERR! Test failed. See above for more details, which may well take more than a single line of this block.\nexit 1" }
        }
    ]
}
