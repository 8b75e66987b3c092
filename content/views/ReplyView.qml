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
    style: ReplyLook
    codeTools: Component { CodeTools {} }
    diffView: Component { DiffCard {} }
    onLinkActivated: address => Qt.openUrlExternally(address)
}
