import QtQuick
import Korvo.Models

// Whose request it is: the worktree, what it is about, and how much the agent may do.
Column {
    id: identity

    property string worktree
    property string line
    property string trailing
    property string permission
    property string level: "asks"

    Accessible.role: Accessible.StaticText
    Accessible.name: [worktree, permission, trailing, line].filter(part => part).join(", ")
    spacing: 2
    Item {
        width: parent.width
        height: heading.height
        Label { id: heading; width: Math.min(implicitWidth, badge.x - 8); role: "rowStrong"; elide: Text.ElideMiddle; text: identity.worktree; Accessible.ignored: true }
        PermissionBadge { id: badge; x: (aside.text ? aside.x - 8 : parent.width) - width; anchors.verticalCenter: parent.verticalCenter; visible: text; text: identity.permission; level: identity.level; Accessible.ignored: true }
        Digits { id: aside; anchors { right: parent.right; baseline: heading.baseline } role: "tagMedium"; text: identity.trailing; color: Theme.muted; Accessible.ignored: true }
    }
    Label { width: parent.width; role: "line"; elide: Text.ElideMiddle; text: identity.line; color: Theme.muted; Accessible.ignored: true }
}
