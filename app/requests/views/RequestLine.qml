import QtQuick
import Korvo.Design
import Korvo.Models

// What became of a request.
Receipt {
    id: line

    required property var became
    property string time
    property bool isCode
    property bool isBrief // the step below says what it was about

    icon: ({allowed: "check", denied: "x", withdrawn: "arrow-u-up-left", closed: "x"})[became.kind] || "check"
    text: ({allowed: Texts.allowed, denied: Texts.denied, answered: Texts.answered, withdrawn: Texts.requestWithdrawn, closed: Texts.requestClosed})[became.kind] || Texts.requestHandled
    subject: isBrief ? "" : became.subject
    code: isCode
    aside: [became.place, time].filter(part => part).map(part => "· " + part).join(" ")
}
