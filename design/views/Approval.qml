import QtQuick
import Korvo.Models
import Korvo.Design

// An agent waits for a yes or a no. What stands inside it (a diff) is shown in place of a command. All words come from its
// user; what is risky is never the main button.
RequestCard {
    id: card

    property string question
    property string command
    property string sign: "$ "
    property var fields: []            // what else the agent hands to the tool: [name, value]
    property string risk               // the host's warning
    property string reason             // the agent's own words
    property string allow
    property string deny
    property string more               // says what the small sign at the end shows; empty: nothing
    property string why                // why Allow is off, in words
    property string subject: command   // what is decided on: a press counts only when it has stood there for a moment
    default property alias change: inside.data
    signal allowed
    signal denied
    signal moreAsked

    Label { role: "cardTitle"; width: parent.width; wrapMode: Text.Wrap; text: card.question }
    CommandBlock { width: parent.width; visible: card.command; sign: card.sign; text: card.command }
    Column { id: inside; width: parent.width; visible: children.length }
    Flow {
        width: parent.width
        visible: card.fields.length
        spacing: 16
        Repeater {
            model: card.fields
            Row {
                required property var modelData
                spacing: 6
                Label { id: name; role: "line"; text: parent.modelData[0]; color: Theme.muted }
                Label { anchors.baseline: name.baseline; width: Math.min(implicitWidth, card.width - 60 - name.width); elide: Text.ElideMiddle; role: "codeSmall"; text: parent.modelData[1] }
            }
        }
    }
    Column {
        width: parent.width
        visible: card.risk || card.reason
        spacing: 4
        Label { visible: text; width: parent.width; role: "lineMedium"; wrapMode: Text.Wrap; text: card.risk; color: Theme.danger }
        Label { visible: text; width: parent.width; role: "line"; wrapMode: Text.Wrap; text: card.reason; color: Theme.muted }
    }
    Item {
        width: parent.width
        height: buttons.height
        Row {
            id: buttons
            spacing: 8
            SteadyPress {
                subject: card.subject
                look: card.risk ? "plain" : "primary"
                icon: card.risk ? "warning" : ""
                text: card.allow
                enabled: !card.why
                tint: card.risk ? Theme.danger : words
                onMeant: card.allowed()
            }
            SteadyPress { subject: card.subject; text: card.deny; onMeant: card.denied() }
        }
        Label {
            anchors { left: buttons.right; leftMargin: 12; right: info.left; verticalCenter: parent.verticalCenter }
            role: "line"
            elide: Text.ElideRight
            text: card.why
            color: Theme.muted
        }
        Press { id: info; anchors { right: parent.right; rightMargin: -6; verticalCenter: parent.verticalCenter } visible: card.more; look: "ghost"; icon: "info"; hint: card.more; onClicked: card.moreAsked() }
    }
}
