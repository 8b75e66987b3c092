// What the parts cost: making them, and drawing those that move.

#include "design/shown/Views.h"
#include "design/shown/WindowLoop.h"
#include "design/views/Liquid.h"
#include "design/views/Meadow.h"
#include "design/views/Orb.h"

#include <QtGui/QGuiApplication>
#include <QtGui/QPainter>
#include <QtQml/QQmlComponent>
#include <benchmark/benchmark.h>

namespace korvo::views {
namespace {

// The surroundings that the items need, held for the whole run. The members are optional so that
// the constructor can set the environment before it makes the first of them.
struct Program {
    Program()
    {
        // Qt reads both when the application and the first window are made, so they come before
        // everything else.
        qputenv("QT_QPA_PLATFORM", "offscreen");
        qputenv("QT_QUICK_BACKEND", "software");
        application.emplace(count, arguments);
        loop.emplace();
        views.emplace();
        window.emplace();
    }

    int count = 1;
    char name[8] = "bench";
    // Qt keeps referring to the count and the arguments, so they live as long as the application.
    char* arguments[2] = {name, nullptr};
    std::optional<QGuiApplication> application;
    std::optional<WindowLoop> loop;
    std::optional<Views> views;
    std::optional<QQuickWindow> window;
};

Program& program()
{
    // Made at the first use and not destroyed, so no window or engine is taken down while the
    // process ends.
    static auto& program = *new Program;
    return program;
}

void make(benchmark::State& state, const char* qml)
{
    // The component is set up once, outside the loop: what is measured is making an object and, as
    // it goes out of scope in the same round, destroying it.
    QQmlComponent component(&program().views->engine());
    component.setData(QByteArray("import QtQuick\nimport Korvo.Models\nimport Korvo.Design\n") + qml, QUrl("qrc:/bench.qml"));
    for (auto _ : state) {
        const std::unique_ptr<QObject> object(component.create());
        // A loop over the state isn't ended by the error itself, hence the return.
        if (!object)
            return state.SkipWithError("can't be made");
    }
}
BENCHMARK_CAPTURE(make, Text, R"(Text { text: "Words" })");
BENCHMARK_CAPTURE(make, Label, R"(Label { role: "row"; text: "Words" })");
BENCHMARK_CAPTURE(make, Surface, R"(Surface { width: 100; height: 40; radius: 7; color: Theme.surface })");
BENCHMARK_CAPTURE(make, Icon, R"(Icon { name: "plus" })");
BENCHMARK_CAPTURE(make, Press, R"(Press { text: "Allow once" })");
BENCHMARK_CAPTURE(make, AgentMark, R"(AgentMark { doing: "working"; limit: 0.4 })");
BENCHMARK_CAPTURE(make, AgentStatus, R"(AgentStatus { doing: "working" })");
BENCHMARK_CAPTURE(make, SessionRow,
                  R"(SessionRow { title: "Fix the flaky reconnect test"; detail: "Push the branch?"; place: "laptop"; aside: "now" })");

template <class Item>
void draw(benchmark::State& state, QSize size, auto change)
{
    Item item;
    item.setParentItem(program().window->contentItem());
    item.setSize(size);
    // Painting goes straight into an image, so neither the scene graph nor a texture is part of
    // the measure.
    QImage image(size, QImage::Format_ARGB32_Premultiplied);
    double moment = 0;
    for (auto _ : state) {
        // Moves on by about a frame at 60 per second, so successive rounds paint different
        // moments.
        change(item, moment += 0.016);
        QPainter painter(&image);
        item.paint(&painter);
    }
}
void drawOrb(benchmark::State& state)
{
    draw<Orb>(state, {220, 220}, [](Orb& orb, double moment) { orb.setProperty("seconds", moment); });
}
void drawLiquid(benchmark::State& state)
{
    draw<Liquid>(state, {620, 500}, [](Liquid& liquid, double moment) {
        liquid.setProperty("capsule", QRectF(100, 440, 420, 40));
        liquid.setProperty("sphere", QRectF(180, 60, 260, 260));
        // Keeps what follows the point, so a moment of 1.25 gives 0.25 and the progress starts
        // anew after about 62 rounds.
        liquid.setProperty("progress", moment - static_cast<int>(moment));
    });
}
void drawMeadow(benchmark::State& state)
{
    draw<Meadow>(state, {1100, 150}, [](Meadow& meadow, double moment) { meadow.setProperty("seconds", moment); });
}
BENCHMARK(drawOrb);
BENCHMARK(drawLiquid);
BENCHMARK(drawMeadow);

} // namespace
} // namespace korvo::views
