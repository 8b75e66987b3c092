import QtQuick
import Korvo.Models
import Korvo.Design

// The liquid in the theme's colours.
Liquid {
    casts: !Theme.dark
    above: Theme.dark ? Theme.mix(Theme.surface, Theme.ink, 0.07) : Theme.canvas
    below: Theme.dark ? Theme.mix(Theme.surface, Theme.canvas, 0.3) : Theme.mix(Theme.surface, Theme.border, 0.35)
    shine: Theme.dark ? Theme.faint(Theme.ink, 0.12) : "#FFFFFF"
    shade: Theme.dark ? Qt.rgba(0, 0, 0, 0.4) : Theme.faint(Theme.border, 0.8)
    edge: Theme.dark ? Theme.border : Theme.mix(Theme.border, Theme.canvas, 0.15)
}
