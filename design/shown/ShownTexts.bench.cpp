/*
 * Times how long it takes to build a ShownTexts from 5000 generated texts, wrap it for a QML
 * engine and read one property by name. Names, texts and engine are made before the timed loop.
 */
#include "design/shown/ShownTexts.h"

#include <QtCore/QCoreApplication>
#include <QtQml/QQmlComponent>
#include <QtQml/QQmlEngine>
#include <benchmark/benchmark.h>

namespace korvo {
namespace {

// What the first use of Texts costs, with as many as there will be.
void showFiveThousandTexts(benchmark::State& state)
{
    int count = 0;
    QCoreApplication application(count, nullptr);
    std::vector<std::string> names;
    while (names.size() < 5000)
        names.push_back(fmt::format("text{}", names.size()));
    std::vector<Text> texts;
    // Each fourth text, from text0 on, takes an argument and so becomes a method. text4999, which
    // is read below, isn't one of them: 4999 % 4 is 3.
    for (const std::string& name : names)
        texts.push_back({name, name, texts.size() % 4 == 0 ? "@" : "", {"A text", {}}});
    QQmlEngine engine;
    for (auto _ : state) {
        auto shown = std::make_unique<views::ShownTexts>(std::vector<std::span<const Text>>{texts});
        const QJSValue object = engine.newQObject(shown.get());
        benchmark::DoNotOptimize(object.property("text4999").toString());
        benchmark::DoNotOptimize(shown.release()); // the engine's now
    }
}
BENCHMARK(showFiveThousandTexts)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace korvo
