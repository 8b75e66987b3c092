// What a frame costs while somebody reads: the work of the window's thread, with the software renderer.

#include "content/views/DiffText.h"
#include "content/views/ReplyText.h"
#include "design/shown/Views.h"
#include "design/shown/WindowLoop.h"

#include <QtGui/QGuiApplication>
#include <QtQml/QQmlComponent>
#include <benchmark/benchmark.h>

#include <malloc.h>

namespace korvo::content {
namespace {

constexpr double height = 800;

// The Qt objects are optional so that they are built in the constructor's body, after the
// environment is set.
struct Program {
    Program()
    {
        // The platform is chosen while the application is constructed, so both variables have to
        // be set before that.
        qputenv("QT_QPA_PLATFORM", "offscreen");
        qputenv("QT_QUICK_BACKEND", "software");
        application.emplace(count, arguments);
        loop.emplace();
        views.emplace();
    }

    // QGuiApplication keeps a reference to the count and the pointer to the arguments, so they
    // have to live as long as it does.
    int count = 1;
    char name[8] = "bench";
    char* arguments[2] = {name, nullptr};
    std::optional<QGuiApplication> application;
    std::optional<views::WindowLoop> loop;
    std::optional<views::Views> views;
};

Program& program()
{
    // Created at the first call and not destroyed, so no Qt object is torn down while the process
    // exits.
    static auto& program = *new Program;
    return program;
}

struct Page {
    explicit Page(const char* qml)
    {
        component.emplace(&engine);
        component->setData(QByteArray("import QtQuick\nimport Korvo.Content\n") + qml, QUrl("qrc:/bench.qml"));
        item.reset(qobject_cast<QQuickItem*>(component->create()));
        window.resize(680, static_cast<int>(height));
        item->setParentItem(window.contentItem());
        window.show();
    }
    // Nothing runs an event loop between two steps, so what a loop would have done is done here by
    // hand. grabWindow() returns after the frame is drawn, so its cost falls into the measured
    // step.
    void draw()
    {
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        Changes::deliver();
        window.grabWindow();
    }

    QQmlEngine& engine = program().views->engine();
    QQuickWindow window;
    std::optional<QQmlComponent> component;
    // Declared last, so it is deleted first, while its window still exists. setParentItem() places
    // it in the window but doesn't make the window its owner.
    std::unique_ptr<QQuickItem> item;
};

// Appends whole parts until `size` is reached, so the text may be longer by less than one part.
// Each has a heading, prose, a list, code and a table.
std::string longReply(std::size_t size)
{
    std::string text;
    for (int part = 0; text.size() < size; ++part)
        text += fmt::format("## Part {}\n\nThe relay answers **before** anyone `listens()`, so the [test](https://x.org) waits for "
                            "a second answer that never comes.\nListening first fixes it:\n\n- one thing, and *another*\n- a "
                            "second item\n\n```cpp\nauto answer = relay.listen(route); // first\nreturn answer.within(3);\n```\n\n"
                            "| runs | failures |\n|---|--:|\n| dial | 11 |\n| listen | **0** |\n\n", part);
    return text;
}

// Moves the item up and tells it which stretch is in sight, in its own coordinates: a top of 1600
// gives y = -1600 and a view from 1600 to 2400.
void look(ReplyText& reply, double top)
{
    reply.setY(-top);
    reply.setViewTop(top);
    reply.setViewBottom(top + height);
}

void growsByAWord(benchmark::State& state)
{
    Page page("ReplyView { width: 620; isGrowing: true; viewBottom: 800 }");
    auto& reply = static_cast<ReplyText&>(*page.item);
    std::string text = longReply(static_cast<std::size_t>(state.range())) + "And so the last paragraph goes on";
    reply.setReply(Reply().grown(text));
    page.draw();
    // Goes to the end of the reply; one lower than the window stays at 0. The height is asked for
    // after a first draw.
    look(reply, std::max(0.0, reply.implicitHeight() - height));
    page.draw();
    std::size_t words = 0;
    for (auto step : state) {
        // Each 60th word ends the paragraph and begins another, so the last block doesn't grow
        // without end. grown() gets the whole text, not just the new word.
        text += ++words % 60 ? " word" : ".\n\nNext";
        reply.setReply(reply.reply().grown(text));
        page.draw();
    }
}
BENCHMARK(growsByAWord)->Arg(4'000)->Arg(400'000)->Unit(benchmark::kMillisecond);

void showsAScreenful(benchmark::State& state)
{
    Page page("ReplyView { width: 620; viewBottom: 800 }");
    auto& reply = static_cast<ReplyText&>(*page.item);
    const Reply read = Reply::read(longReply(400'000));
    reply.setReply(read);
    page.draw();
    double top = 0;
    for (auto step : state) {
        // Leaps three windows at a time, 0, 2400, 4800 and so on, so that a step shows none of the
        // screenful before it. Near the end it starts over.
        top = top + 3 * height < reply.implicitHeight() ? top + 3 * height : 0;
        look(reply, top);
        page.draw();
    }
}
BENCHMARK(showsAScreenful)->Unit(benchmark::kMillisecond);

void selectsByDrag(benchmark::State& state)
{
    Page page("ReplyView { width: 620; viewBottom: 800; selection: TextSelection {} }");
    auto& reply = static_cast<ReplyText&>(*page.item);
    reply.setReply(Reply::read(longReply(400'000)));
    look(reply, 100'000);
    page.draw();
    double y = 0;
    for (auto step : state) {
        y = y < height ? y + 7 : 0;
        // The selection begins at the start of the reply, far above the view, so the marks reach
        // from the top of the window down to y. y runs 0, 7, up to 805, then 0 again.
        reply.selection()->select({}, reply.reply(), {{}, reply.placeAt({300, 100'000 + y})});
        page.draw();
    }
}
BENCHMARK(selectsByDrag)->Unit(benchmark::kMillisecond);

void scrollsADiff(benchmark::State& state)
{
    Page page("DiffText { width: 620; height: 800; style: ReplyLook }");
    auto& lines = static_cast<DiffText&>(*page.item);
    std::string text = "--- a/x\n+++ b/x\n";
    for (int hunk = 0; hunk < 1000; ++hunk) {
        text += fmt::format("@@ -{0},20 +{0},20 @@ void f()\n", hunk * 100 + 1);
        for (int line = 0; line < 20; ++line)
            text += line % 5 ? " auto answer = relay.listen(\"route\"); // first, 42\n" : "+    if (answer) return 3.5;\n";
    }
    lines.setText(QString::fromStdString(text));
    // Events have to run until added() is no longer 0, so that the measuring starts after that.
    // The lines with a plus above are what ends this loop.
    while (!lines.added())
        QCoreApplication::processEvents();
    page.draw();
    for (auto step : state) {
        lines.setContentY(lines.contentY() + 57 < lines.contentHeight() - height ? lines.contentY() + 57 : 0);
        page.draw();
    }
}
BENCHMARK(scrollsADiff)->Unit(benchmark::kMillisecond);

// Bytes for each byte of a reply that is shown, and read from its beginning to its end.
void keeps(benchmark::State& state)
{
    const std::string text = longReply(400'000);
    Page page("ReplyView { width: 620; viewBottom: 800 }");
    auto& reply = static_cast<ReplyText&>(*page.item);
    reply.setReply(Reply::read(longReply(4'000))); // fonts and the like belong to everybody
    page.draw();
    reply.setReply({});
    page.draw();
    // Heap blocks in use plus those mapped on their own. Taken after `text` was made and a small
    // reply was shown and dropped, so neither counts as kept.
    const auto before = ::mallinfo2().uordblks + ::mallinfo2().hblkhd;
    for (auto step : state) {
        reply.setReply(Reply::read(text));
        for (double top = 0; top < 100'000; top += height)
            look(reply, top), page.draw();
    }
    const auto kept = ::mallinfo2().uordblks + ::mallinfo2().hblkhd - before;
    // 1,200,000 bytes kept for a text of 400,000 would give 3.
    state.counters["times"] = static_cast<double>(kept) / static_cast<double>(text.size());
}
// Once, since `before` is taken a single time and the counter describes one reply.
BENCHMARK(keeps)->Iterations(1)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace korvo::content
