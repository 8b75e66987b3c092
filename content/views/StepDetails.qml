import QtQuick
import Korvo.Content
import Korvo.Design
import Korvo.Models

// All of one step: what it touched and how it ended, then the thing itself, its diff, its output or the agent's words, and what
// it was called with.
Column {
    id: details

    required property var page // StepPage (content/steps/StepPage.h)

    spacing: Theme.space.large

    TextSelection { id: selection }

    Column {
        width: parent.width
        spacing: Theme.space.compact

        Label {
            width: parent.width
            role: details.page.command ? "code" : "title"
            font.weight: Font.DemiBold
            wrapMode: Text.Wrap
            maximumLineCount: 12
            elide: Text.ElideRight
            text: details.page.command || details.page.title
            Accessible.role: Accessible.Heading
            Accessible.name: text
        }
        Item {
            width: parent.width
            height: Math.max(copy.visible ? copy.height : 0, facts.height)

            Flow {
                id: facts
                anchors.verticalCenter: parent.verticalCenter
                width: parent.width - (copy.visible ? copy.width + 8 : 0)
                spacing: Theme.space.small

                Label {
                    visible: text
                    width: Math.min(implicitWidth, parent.width)
                    role: "codeSmall"
                    elide: Text.ElideLeft
                    text: details.page.target
                    color: Theme.muted
                }
                Changes {
                    visible: details.page.added + details.page.removed > 0
                    role: "line"
                    added: details.page.added
                    removed: details.page.removed
                }
                Row {
                    id: ending
                    readonly property color tint: details.page.endsBadly ? Theme.danger : details.page.isRunning ? Theme.warning : Theme.accent
                    visible: details.page.ending
                    spacing: 5
                    Surface { anchors.verticalCenter: parent.verticalCenter; width: 7; height: 7; radius: 3.5; color: ending.tint }
                    Label { role: "line"; text: details.page.ending; color: ending.tint }
                }
                Label { visible: text; role: "line"; text: details.page.duration; color: Theme.muted }
            }
            CopyIcon {
                id: copy
                anchors { right: parent.right; verticalCenter: parent.verticalCenter }
                visible: details.page.command
                onCopy: Clipboard.copy(details.page.command)
            }
        }
    }
    DiffCard { width: parent.width; visible: text; showsTotals: false; path: details.page.target; text: details.page.diff }
    ReplyView {
        width: parent.width
        visible: code
        code: details.page.output
        title: details.page.hasFailed ? Texts.error : Texts.output
        wrapsCode: details.page.hasFailed
        key: "output"
        selection: selection
    }
    ReplyView {
        width: parent.width
        visible: markdown
        markdown: details.page.output ? "" : details.page.words
        key: "words"
        selection: selection
    }
    Surface {
        width: parent.width
        height: fields.height + 24
        visible: details.page.fields.length > 0
        radius: Theme.radius.medium
        color: Theme.surface

        Column {
            id: fields
            x: 14
            y: 12
            width: parent.width - 28
            spacing: Theme.space.medium

            Label { role: "lineStrong"; text: Texts.details; Accessible.role: Accessible.Heading; Accessible.name: text }
            Repeater {
                model: details.page.fields
                Column {
                    id: field
                    required property var modelData
                    width: fields.width
                    spacing: 2
                    Label { role: "tag"; color: Theme.muted; text: field.modelData.label }
                    Label {
                        width: parent.width
                        role: field.modelData.isCode ? "codeSmall" : "row"
                        wrapMode: Text.Wrap
                        maximumLineCount: 12
                        elide: Text.ElideRight
                        text: field.modelData.value
                    }
                }
            }
        }
    }
    Label { visible: details.page.isEmpty; role: "row"; color: Theme.muted; text: Texts.noDetail }
}
