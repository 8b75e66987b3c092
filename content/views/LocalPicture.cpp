/*
 * Reads a picture on a pool thread and hands each result to the thread of the application object.
 * A failed check ends it with one empty Picture. Otherwise the size goes out first, and the image
 * follows, or an empty Picture if decoding fails. Both go through the same event queue, so they
 * arrive in that order.
 */
#include "content/views/LocalPicture.h"

#include "base/FileDescriptor.h"

#include <QtCore/QCoreApplication>
#include <QtCore/QFile>
#include <QtCore/QThreadPool>
#include <QtGui/QImageReader>

#include <fcntl.h>
#include <sys/stat.h>

namespace korvo::content {
namespace {

constexpr off_t largestFile = 32 << 20;

void read(const QString& path, int widest, const std::function<void(const Picture&)>& tell)
{
    // A named pipe would wait for somebody to write into it.
    const FileDescriptor file(::open(QFile::encodeName(path).constData(), O_RDONLY | O_NONBLOCK | O_CLOEXEC | O_NOCTTY));
    struct stat about{};
    if (::fstat(file.get(), &about) != 0 || !S_ISREG(about.st_mode) || about.st_size > largestFile)
        return tell({});
    QFile content;
    if (!content.open(file.get(), QIODevice::ReadOnly))
        return tell({});
    QImageReader reader(&content);
    reader.setAutoTransform(true);
    QSize size = reader.size();
    if (reader.transformation() & QImageIOHandler::TransformationRotate90)
        size.transpose();
    if (size.isEmpty())
        return tell({});
    // Shrinks but doesn't enlarge. 10000 by 3 at a widest of 1000 would come out 0 high, so the
    // height is kept at 1.
    if (size.width() > widest)
        size = QSize(widest, std::max(1, static_cast<int>(static_cast<qint64>(size.height()) * widest / size.width())));
    constexpr int highest = 16'384;
    if (size.height() > highest)
        return tell({});
    tell({size, {}});
    // Scaling comes before turning: what is shown 1500 by 2000 after a quarter turn is decoded at
    // 2000 by 1500.
    reader.setScaledSize(reader.transformation() & QImageIOHandler::TransformationRotate90 ? size.transposed() : size);
    QImage image = reader.read();
    tell(image.isNull() ? Picture() : Picture{size, std::move(image)});
}

} // namespace

void readPicture(const QString& path, int widest, std::function<void(const Picture&)> told)
{
    QThreadPool::globalInstance()->start([path, widest, told = std::move(told)] {
        read(path, widest, [&](const Picture& picture) {
            QMetaObject::invokeMethod(qApp, [told, picture] { told(picture); });
        });
    });
}

} // namespace korvo::content
