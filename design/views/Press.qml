import QtQuick
import Korvo.Models
import Korvo.Design

// Every button. Its look is one of:
//   primary  the one thing to do here        plain    another choice beside it
//   danger   destroys something              waiting  asks for the person
//   ghost    ground only under the pointer   link     words in the accent's colour
//   round    an icon in a circle of ink
Item {
    id: press

    property string look: "plain"
    property string text
    property string icon
    property string trailing           // a second icon, after the words
    property string key                // its shortcut, shown quietly
    property string hint: text         // what assistive technology says, and the pointer where there are no words
    property string tip: iconOnly ? hint : "" // appears when the pointer rests on it
    property real size: Theme.control
    property real iconSize: look === "round" ? 14 : 16
    property bool selected: false
    property bool hovered: pointer.containsMouse
    property bool pressed: pointer.containsPress
    property bool ringed: activeFocus  // a click doesn't focus it, so this is by keyboard
    property color tint: words         // of all that stands on it
    property bool wraps: false         // long words take more lines instead of being cut
    property bool takesReturn: true    // else it leaves that key to the dialog where it stands
    signal clicked

    readonly property real washed: !enabled ? 0 : pressed ? 0.14 : hovered || selected ? 0.08 : 0
    property real wash: washed         // a press shows at once, and its end fades; a change of theme never does
    readonly property bool iconOnly: !text && !key
    readonly property bool bare: look === "link"
    readonly property bool filled: look === "primary" || look === "danger" || look === "waiting" || look === "round"
    readonly property color words: {
        switch (look) {
        case "primary": return Theme.overAccent
        case "danger": return "#FFFFFF"
        case "waiting": return Theme.overPoppy
        case "round": return enabled ? Theme.canvas : Theme.muted
        case "link": return Theme.accent
        case "ghost": return iconOnly ? Theme.faint(Theme.ink, 0.8) : washed ? Theme.ink : Theme.muted
        }
        return Theme.ink
    }
    readonly property color fill: {
        switch (look) {
        case "primary": return Qt.tint(Theme.accent, Theme.faint(words, wash))
        case "danger": return Qt.tint(Theme.destructiveFill, Theme.faint(words, wash))
        case "waiting": return Qt.tint(Theme.poppy, Theme.faint(words, wash))
        case "round": return enabled ? Qt.tint(Theme.ink, Theme.faint(words, wash)) : Theme.hover
        case "plain": return Theme.faint(Theme.ink, (Theme.dark ? 0.10 : 0.06) + wash)
        }
        return Theme.faint(Theme.ink, wash)
    }
    readonly property real margin: bare ? 0 : size < 28 ? 9 : 12
    // What its words have to share with the rest when it is narrower than it would like.
    readonly property real others: 2 * margin + (icon ? sign.size + 6 : 0) + (key ? chord.implicitWidth + 6 : 0) + (trailing ? caret.size + 6 : 0)

    function act(event) {
        event.accepted = !event.isAutoRepeat
        if (event.accepted)
            clicked()
    }

    Accessible.role: Accessible.Button
    Accessible.name: hint
    Accessible.onPressAction: clicked()
    Keys.onReturnPressed: event => takesReturn ? act(event) : event.accepted = false
    Keys.onEnterPressed: event => takesReturn ? act(event) : event.accepted = false
    Keys.onSpacePressed: event => act(event)
    activeFocusOnTab: true
    implicitWidth: iconOnly ? implicitHeight : label.implicitWidth + others
    implicitHeight: bare ? label.implicitHeight : iconOnly ? size : Math.max(size, label.height + 8)
    opacity: enabled || look === "round" ? 1 : Theme.dimmed(0.45)
    Behavior on wash { enabled: !press.pressed; NumberAnimation { duration: Theme.motion.hover } }

    Surface { // gives way a little to a press; scaled, it would tear
        anchors { fill: parent; margins: press.bare ? -3 : press.pressed && press.filled && !Theme.calm ? 1 : 0 }
        radius: press.look === "round" ? height / 2 : press.iconOnly || press.bare ? Theme.radius.small : Theme.radius.button
        color: press.bare ? "transparent" : press.fill
        ring: press.ringed ? Theme.faint(Theme.accent, 0.5) : "transparent"
    }
    Row {
        anchors.centerIn: parent
        spacing: 6

        Icon {
            id: sign
            anchors.verticalCenter: parent.verticalCenter
            visible: press.icon
            name: press.icon
            size: press.iconSize * (press.iconOnly ? 1 : Theme.textScale)
            weight: press.filled ? "bold" : "regular"
            color: press.tint
        }
        Label {
            id: label
            anchors.verticalCenter: parent.verticalCenter
            visible: press.text
            width: Math.min(implicitWidth, Math.max(0, press.width - press.others))
            role: press.size < 28 || press.bare ? "lineMedium" : "rowMedium"
            elide: press.wraps ? Text.ElideNone : Text.ElideRight
            wrapMode: press.wraps ? Text.Wrap : Text.NoWrap
            horizontalAlignment: Text.AlignHCenter
            text: press.text
            color: press.tint
            Accessible.ignored: true
        }
        Label {
            id: chord
            anchors.verticalCenter: parent.verticalCenter
            visible: press.key
            role: "tag"
            text: press.key
            color: press.tint
            opacity: 0.7
            Accessible.ignored: true
        }
        Icon {
            id: caret
            anchors.verticalCenter: parent.verticalCenter
            visible: press.trailing
            name: press.trailing
            size: 10 * Theme.textScale
            weight: "bold"
            color: press.tint
        }
    }
    Loader { active: pointer.containsMouse && !pointer.pressed && press.tip; sourceComponent: Hint { owner: press; text: press.tip } }
    MouseArea {
        id: pointer
        anchors.fill: parent
        hoverEnabled: true
        cursorShape: press.bare ? Qt.PointingHandCursor : Qt.ArrowCursor
        onClicked: press.clicked()
    }
}
