import QtQuick
import Korvo.Models
import Korvo.Design

// How much an agent may do without asking: asks (quiet), elevated, bypass (loud, and read out as a warning).
Surface {
    id: badge

    property string text
    property string level: "asks"
    readonly property bool loud: level === "bypass"
    readonly property color tint: loud ? "#FFFFFF" : level === "elevated" ? Theme.warning : Theme.muted

    Accessible.role: Accessible.StaticText
    Accessible.name: loud ? Texts.permissionWarning(text) : text
    implicitWidth: words.width + (loud ? 16 : 0)
    implicitHeight: words.height + 4
    radius: height / 2
    color: loud ? Theme.destructiveFill : "transparent"
    Row {
        id: words
        anchors.centerIn: parent
        spacing: 4
        Icon { anchors.verticalCenter: parent.verticalCenter; name: badge.loud ? "shield-warning" : badge.level === "elevated" ? "shield-plus" : "shield-check"; weight: badge.loud ? "fill" : "regular"; size: 12 * Theme.textScale; color: badge.tint }
        Label { role: badge.loud ? "tagStrong" : "tag"; text: badge.text; color: badge.tint; Accessible.ignored: true }
    }
}
