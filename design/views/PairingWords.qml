import QtQuick
import Korvo.Models
import Korvo.Design

// The pairing code to read out: two words, and the rest below. They appear one after the other. `expires`: when, in
// milliseconds since 1970.
Surface {
    id: card

    property var words: []
    property int shown: 0
    property string host
    property real expires: 0
    property int seconds: 0
    default property alias status: status.data

    function count() { seconds = expires ? Math.max(0, Math.floor((expires - Date.now()) / 1000)) : 0 }

    onExpiresChanged: count()
    onWordsChanged: shown = Theme.calm ? words.length : 0
    implicitHeight: parts.height + 40
    radius: 20
    color: Theme.canvas
    edge: Theme.edge
    edgeWidth: Theme.edgeWidth

    Timer { interval: 140; repeat: true; running: card.shown < card.words.length; onTriggered: ++card.shown }
    Timer { interval: 1000; repeat: true; running: card.seconds > 0 && card.visible; onTriggered: card.count() }

    component Words: Row {
        id: line
        property int from
        property int to
        anchors.horizontalCenter: parent.horizontalCenter
        spacing: 6
        Repeater {
            model: Math.max(0, line.to - line.from)
            Row {
                id: word
                required property int index
                readonly property int place: line.from + index
                spacing: 6
                opacity: place < card.shown ? 1 : 0
                Behavior on opacity { NumberAnimation { duration: 240 } }
                Label { visible: word.index > 0; role: "headline"; text: "·"; color: Theme.muted; Accessible.ignored: true }
                Label { role: "headline"; font.letterSpacing: -0.2; text: card.words[word.place] || ""; Accessible.ignored: true }
            }
        }
    }
    Column {
        id: parts
        y: 20
        width: parent.width
        spacing: 12
        Column {
            width: parent.width
            spacing: 2
            Accessible.role: Accessible.StaticText
            Accessible.name: card.words.join(", ")
            Words { from: 0; to: Math.min(2, card.words.length) }
            Words { from: 2; to: card.words.length }
        }
        Row {
            anchors.horizontalCenter: parent.horizontalCenter
            visible: card.host || card.expires
            spacing: 8
            Label { id: host; visible: text; role: "code"; text: card.host }
            Digits {
                anchors.baseline: host.baseline
                visible: card.expires > 0
                text: card.seconds < 1 ? Texts.expired : Texts.expiresIn(Math.floor(card.seconds / 60).toString(), (card.seconds % 60).toString().padStart(2, "0"))
                color: card.seconds < 60 ? Theme.warning : Theme.muted
            }
        }
        Row { id: status; anchors.horizontalCenter: parent.horizontalCenter; spacing: 8 }
    }
}
