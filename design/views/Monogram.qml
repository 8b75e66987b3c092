import QtQuick
import Korvo.Models
import Korvo.Design

// One or two letters for a name, always in the same colour.
Surface {
    id: monogram

    property string name
    property real size: 28

    function colorOf(name) {
        let hash = 5381
        for (const letter of name.toLowerCase())
            hash = (Math.imul(hash, 33) + letter.codePointAt(0)) >>> 0
        return ["#4A7A32", "#5B5A8E", "#A8573A", "#4F7690", "#9A7324", "#A9412F", "#5F7F63", "#7A4F6F"][hash % 8]
    }
    function lettersOf(name) {
        const isPart = letter => /[0-9]/.test(letter) || letter.toLowerCase() !== letter.toUpperCase() || letter > "\u2fff"
        const letters = Array.from(name)
        return letters.filter((letter, place) => isPart(letter) && !(place && isPart(letters[place - 1]))).slice(0, 2).join("").toUpperCase() || "?"
    }

    implicitWidth: size
    implicitHeight: size
    radius: size / 2
    color: colorOf(name)
    Label {
        anchors.centerIn: parent
        font { pixelSize: monogram.size * (text.length < 2 ? 0.44 : 0.36); weight: Font.DemiBold }
        text: monogram.lettersOf(monogram.name)
        color: "#FFFFFF"
        Accessible.ignored: true
    }
}
