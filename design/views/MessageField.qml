import QtQuick
import Korvo.Models
import Korvo.Design

// Where a message is written. It grows line by line to six lines and then scrolls. Keys go to `pressed` first: who accepts
// one there (Return, to send) keeps it from the text. Files that are pasted or dropped are handed over, if somebody takes them.
Flickable {
    id: field

    property alias text: edit.text
    property alias edit: edit
    property string placeholder
    property string hint: placeholder
    property int mostLines: 6
    property bool takesFiles: false
    readonly property bool composing: edit.inputMethodComposing // an input method holds letters: leave the keys to it
    readonly property font look: Theme.type.message
    readonly property real line: Math.ceil(metrics.height) + 3
    signal pressed(var event)
    signal filesTaken(var urls)
    signal pictureTaken            // it lies on the clipboard

    // Puts another text in place, the caret at its end, with nothing to undo.
    function replace(words) {
        if (words === edit.text)
            return
        edit.text = words
        edit.cursorPosition = edit.length
    }
    function paste() {
        const files = takesFiles ? Clipboard.files() : []
        if (files.length)
            filesTaken(files)
        else if (takesFiles && Clipboard.hasPicture())
            pictureTaken()
        else
            edit.paste()
    }
    function show(place) { // the caret
        if (place.y < contentY)
            contentY = place.y
        else if (place.y + place.height > contentY + height)
            contentY = place.y + place.height - height
    }

    implicitWidth: 480
    implicitHeight: Math.min(mostLines, Math.max(1, Math.round(edit.contentHeight / line))) * line
    contentHeight: edit.height
    contentWidth: width
    clip: contentHeight > height
    interactive: contentHeight > height
    boundsBehavior: Flickable.StopAtBounds
    onHeightChanged: show(edit.cursorRectangle)

    FontMetrics { id: metrics; font: edit.font }
    TextEdit {
        id: edit

        Accessible.role: Accessible.EditableText
        Accessible.name: field.hint
        Accessible.multiLine: true
        activeFocusOnTab: true
        y: 1 // the space between lines is below them
        width: field.width
        wrapMode: TextEdit.Wrap
        textFormat: TextEdit.PlainText
        selectByMouse: true
        persistentSelection: true
        color: Theme.ink
        selectionColor: Theme.selection
        selectedTextColor: Theme.ink
        font { family: field.look.family; pixelSize: field.look.pixelSize; weight: field.look.weight }
        cursorDelegate: Caret { owner: edit }
        onCursorRectangleChanged: field.show(cursorRectangle)
        Keys.onPressed: event => {
            event.accepted = false
            field.pressed(event)
            if (!event.accepted && event.matches(StandardKey.Paste)) {
                event.accepted = true
                field.paste()
            }
        }
        Keys.onMenuPressed: menu.open()
        TextMenu { id: menu; edit: edit; paste: field.paste }
        LineSpacing { document: edit.textDocument; extra: 3 }
    }
    Label {
        y: edit.y
        width: field.width
        visible: !edit.length && !edit.preeditText
        role: "message"
        elide: Text.ElideRight
        text: field.placeholder
        color: Theme.muted
        Accessible.ignored: true
    }
    DropArea {
        width: field.width
        height: edit.height
        onEntered: drag => drag.accepted = edit.enabled && !edit.readOnly && (drag.hasUrls ? field.takesFiles : drag.hasText)
        onPositionChanged: drag => {
            if (!drag.hasUrls)
                edit.cursorPosition = edit.positionAt(drag.x, drag.y)
        }
        onDropped: drop => {
            if (drop.hasUrls)
                field.filesTaken(drop.urls)
            else
                edit.insert(edit.positionAt(drop.x, drop.y), drop.text)
            drop.accept(Qt.CopyAction)
            edit.forceActiveFocus()
        }
    }
}
