import QtQuick
import Korvo.Models

// Lets a number go to its new value as the theme's motion has it:
//
//     Behavior on x { Glide { moment: "select" } }
NumberAnimation {
    property string moment: "state"
    readonly property string curve: Theme.calm, Theme.curve(moment)

    duration: Theme.motion[moment]
    easing {
        type: Easing.BezierSpline
        bezierCurve: curve === "snappy" || curve === "bouncy" ? [0.2, 0.9, 0.3, 1, 1, 1]
                   : curve === "smooth" ? [0.25, 0.8, 0.3, 1, 1, 1]
                   : curve === "easeOut" ? [0, 0, 0.58, 1, 1, 1] : [0.42, 0, 0.58, 1, 1, 1]
    }
}
