import QtQuick
import Korvo.Design
import Korvo.Models

// What became of a request.
Receipt {
    id: line

    required property var became
    property string time
    property bool isCode

    icon: ({allowed: "check", denied: "x", withdrawn: "arrow-u-up-left", closed: "x"})[became.kind] || "check"
    text: ({allowed: Texts.allowed, denied: Texts.denied, answered: Texts.answered, withdrawn: Texts.requestWithdrawn, closed: Texts.requestClosed})[became.kind] || Texts.requestHandled
    subject: became.subject
    code: isCode
    aside: [became.place, time].filter(part => part).map(part => "· " + part).join(" ")
}
