/*
 * Compares a window with a stored picture of it, in a way that forgives small differences in
 * drawing. Both pictures are shrunk to a quarter and compared tile by tile; a tile fails if too
 * many of its pixels differ clearly. Counting by tile keeps a small local fault from being lost in
 * a large, otherwise equal window.
 */
#include "design/shown/testing/Picture.h"

#include <QtCore/QDir>
#include <QtCore/QFileInfo>
#include <QtGui/QImage>
#include <QtQuick/QQuickWindow>

namespace korvo::views {
namespace {

// Another renderer's letters differ in 3 % of a tile, a lost word or a shift by two pixels in 8 %.
constexpr int tolerance = 32; // of 255, in one colour of a shrunken pixel
// In shrunken pixels, so a tile covers 64 by 64 pixels of the window.
constexpr int tile = 16;
constexpr double mostStrange = 0.05;

QImage shrunk(const QImage& image)
{
    // Smooth scaling averages neighbouring pixels, which evens out differences at the edges of
    // letters.
    return image.scaled(image.size() / 4, Qt::IgnoreAspectRatio, Qt::SmoothTransformation).convertToFormat(QImage::Format_RGB32);
}

bool isStrange(QRgb one, QRgb other)
{
    const auto differs = [](int a, int b) { return std::abs(a - b) > tolerance; };
    return differs(qRed(one), qRed(other)) || differs(qGreen(one), qGreen(other)) || differs(qBlue(one), qBlue(other));
}

double strangePart(const QImage& one, const QImage& other, QRect part)
{
    int strange = 0;
    for (int y = part.top(); y <= part.bottom(); ++y)
        for (int x = part.left(); x <= part.right(); ++x)
            strange += isStrange(one.pixel(x, y), other.pixel(x, y));
    // Divides by a whole tile even where the window's edge cuts it off. So 13 strange pixels (5.1
    // %) are too many in any tile, and 12 (4.7 %) are not.
    return double(strange) / (tile * tile);
}

} // namespace

::testing::AssertionResult looksLike(QQuickWindow& window, const char* name, std::source_location test)
{
    const QString folder = QFileInfo(test.file_name()).path() + "/pictures"; // from the repository, where tests run
    const QString path = QString("%1/%2.png").arg(folder, name);
    const QImage now = window.grabWindow();
    const QImage known(path);
    // Taking a picture counts as success, so the first run of a new test passes without comparing
    // anything.
    if (known.isNull() || qEnvironmentVariableIsSet("KORVO_TAKE_PICTURES")) {
        QDir().mkpath(folder);
        return now.save(path) ? ::testing::AssertionSuccess() : ::testing::AssertionFailure() << "can't write the picture";
    }
    // Below, both pictures are read at the same coordinates, which needs equal sizes.
    if (known.size() != now.size())
        return ::testing::AssertionFailure() << "the window has another size";
    const QImage one = shrunk(now), other = shrunk(known);
    for (int y = 0; y < one.height(); y += tile)
        for (int x = 0; x < one.width(); x += tile)
            if (strangePart(one, other, QRect(x, y, tile, tile) & one.rect()) > mostStrange) {
                // Keeps the full-sized picture for a look at it; the known one stays as it is.
                now.save(QDir::temp().filePath(QString("%1.png").arg(name)));
                // Times 4 leads back to the window's pixels: the tile at 16, 32 is reported as 64,
                // 128.
                return ::testing::AssertionFailure() << name << " looks different around " << x * 4 << ", " << y * 4
                                                   << "; see it in the temporary folder";
            }
    return ::testing::AssertionSuccess();
}

} // namespace korvo::views
