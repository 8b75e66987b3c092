import QtQuick
import Korvo.Models
import Korvo.Design

// Signing in at a provider's page with a code: the way there, the code, and a place for what the page gives back. `expires`:
// when, in milliseconds since 1970. Nothing that was typed outlives it.
Column {
    id: form

    property url page
    property string code
    property real expires: 0
    property string field          // the label of what comes back; empty: nothing does
    property bool sending: false
    property bool expired: false
    signal submitted(string text)

    function look() {
        const left = expires - Date.now()
        expired = left <= 0
        if (expired)
            input.text = ""
        else
            end.interval = Math.min(left, 2147483647)
        end.running = !expired
    }
    function send() {
        const words = input.text
        if (!words.trim() || sending)
            return
        input.text = ""
        submitted(words)
    }

    onExpiresChanged: look()
    onVisibleChanged: if (!visible) input.text = ""
    spacing: 12
    enabled: !sending

    Timer { id: end; onTriggered: form.look() }
    Label { visible: form.expired; width: parent.width; wrapMode: Text.Wrap; text: Texts.codeExpired }
    Press {
        readonly property string host: /^\w+:\/\/([^\/:?#]+)/.exec(form.page)?.[1] || Texts.signInPage
        visible: !form.expired
        look: "link"
        text: Texts.openPage(host)
        trailing: "arrow-up-right"
        onClicked: Qt.openUrlExternally(form.page)
    }
    Row {
        visible: !form.expired && form.code
        spacing: 16
        Label { id: code; role: "headline"; font.family: "Geist Mono"; text: form.code }
        Press {
            anchors.verticalCenter: parent.verticalCenter
            icon: "copy"
            text: Texts.copyCode
            onClicked: Clipboard.copyForAWhile(form.code, (form.expires - Date.now()) / 1000)
        }
    }
    Row {
        visible: !form.expired && form.field
        spacing: 8
        Field { id: input; width: 260; placeholder: form.field; input.echoMode: TextInput.Password; onAccepted: form.send() }
        Press { anchors.verticalCenter: parent.verticalCenter; text: Texts.sendCode; enabled: input.text.trim().length > 0; onClicked: form.send() }
    }
}
