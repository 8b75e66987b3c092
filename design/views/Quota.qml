import QtQuick
import Korvo.Models

// How much of one of an account's limits is left, as it was last seen. `rest`: 0 to 1, below 0 unknown. What was seen is
// shown as it was, also where nothing is left by now.
Column {
    id: quota

    property string text
    property real rest: -1
    property bool exhausted: false
    property bool unverified: false
    property string seen
    property string reset
    readonly property string amountLeft: rest < 0 ? Texts.usageUnknown : Texts.usageLeft(Math.floor(100 * Math.min(1, rest)).toString())

    Accessible.role: Accessible.StaticText
    Accessible.name: [text, amountLeft, exhausted ? Texts.noCapacityLeft : "", unverified ? Texts.availabilityUnverified : "", seen, reset].filter(part => part).join(", ")
    spacing: 6

    Flow {
        width: parent.width
        Label { id: words; width: Math.max(implicitWidth, parent.width - amount.width); role: "lineMedium"; text: quota.text; Accessible.ignored: true }
        Label { id: amount; role: "line"; text: quota.amountLeft; color: quota.exhausted ? Theme.danger : quota.rest < 0 ? Theme.muted : Theme.ink; Accessible.ignored: true }
    }
    Progress { width: parent.width; height: 5; visible: quota.rest >= 0; part: quota.rest; tint: quota.exhausted ? Theme.danger : Theme.accent; Accessible.ignored: true }
    Label { visible: quota.exhausted; width: parent.width; wrapMode: Text.Wrap; role: "tagMedium"; text: Texts.noCapacityLeft; color: Theme.warning; Accessible.ignored: true }
    Label { visible: quota.unverified; width: parent.width; wrapMode: Text.Wrap; role: "tag"; text: Texts.availabilityUnverified; color: Theme.muted; Accessible.ignored: true }
    Label { width: parent.width; wrapMode: Text.Wrap; role: "tag"; text: [quota.seen, quota.reset].filter(part => part).join("  ·  "); color: Theme.muted; Accessible.ignored: true }
}
