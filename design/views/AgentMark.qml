import QtQuick
import Korvo.Models
import Korvo.Design

// One agent's emblem: which program, what it does, and how much of its limit is left (`limit`, 0 to 1; below 0: no ring).
// Its helpers ride on that ring.
Item {
    id: mark

    property string agent: "claude" // codex, opencode, antigravity, other
    property string doing: "idle"   // working, waiting
    property real limit: -1
    property int shade: 0           // tells sessions apart: Theme.shadeOf(session)
    property int helpers: 0
    property color halo: Theme.canvas // the ground behind it
    property real size: 32
    property bool silent: false     // what stands beside it says as much
    readonly property color tint: Theme.agent(agent, shade)
    readonly property color readable: Theme.dark ? Theme.mix(tint, "#FFFFFF", 0.25) : tint

    function spoken() {
        const names = { claude: "Claude Code", codex: "Codex", opencode: "OpenCode", antigravity: "Antigravity" }
        const parts = [names[agent] || Texts.someAgent,
                       doing === "waiting" ? Texts.agentNeedsYou : doing === "working" ? Texts.agentWorking : Texts.agentIdle]
        if (limit >= 0)
            parts.push(Texts.limitLeft(Math.round(100 * Math.min(1, limit)).toString()))
        if (helpers > 0)
            parts.push(helpers === 1 ? Texts.oneHelper : Texts.helpers(helpers.toString()))
        return parts.join(", ")
    }

    Accessible.role: Accessible.Graphic
    Accessible.name: silent ? "" : spoken()
    Accessible.ignored: silent
    implicitWidth: size
    implicitHeight: size

    AgentSign {
        anchors.fill: parent
        agent: mark.agent
        disc: mark.limit < 0 ? 21 : 14.5
        fill: mark.doing === "waiting" ? Theme.poppy : mark.doing === "working" ? mark.tint : "transparent"
        edge: mark.doing === "idle" ? Theme.faint(mark.readable, 0.7) : "transparent"
        color: mark.doing === "waiting" ? Theme.overPoppy : mark.doing === "working" ? "#FFFFFF" : mark.readable
    }
    Arc {
        anchors { fill: parent; margins: mark.size * 1.7 / 48 }
        visible: mark.limit >= 0
        thickness: mark.size * 2.6 / 48
        sweep: 360 * Math.max(0, mark.limit)
        color: mark.limit < 0.1 ? Theme.poppy : mark.readable
        track: Theme.faint(mark.readable, 0.18)
    }
    Loader {
        anchors.fill: parent
        active: mark.helpers > 0 && mark.size >= 28 // smaller ones have no room for them
        sourceComponent: Helpers {
            count: mark.helpers
            moves: mark.doing === "working"
            color: mark.readable
            halo: mark.halo
        }
    }
}
