import QtQuick
import Korvo.Content
import Korvo.Design
import Korvo.Models

// What an agent said.
//
//     ReplyView { width: column.width; reply: row.reply; key: row.id; selection: words }
//
// `TextSelection { id: words }` stands once for all replies of a view, so that one part of one of them is selected. Where the
// reply is scrolled, `viewTop` and `viewBottom` say what of it is in sight.
ReplyText {
    id: view

    property string time // when it was said, for the menu

    style: ReplyLook
    codeTools: Component { CodeTools {} }
    diffView: Component { DiffCard {} }
    onLinkActivated: address => Qt.openUrlExternally(address)
    onMenuRequested: (x, y) => menu.createObject(view, {at: Qt.point(x, y), owner: view, message: markdown, time: time,
                                                        selected: selection && selection.owner === key ? selection.text : ""})

    Component { id: menu; CopyMenu {} }
}
