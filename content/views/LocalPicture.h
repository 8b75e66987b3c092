#pragma once

#include <QtCore/QSize>
#include <QtGui/QImage>

#include <functional>

namespace korvo::content {

// A picture in a file of this computer. First its size is known, so that its place can be kept free.
struct Picture {
    QSize size;   // as it is shown, in pixels of the screen; empty: there is none
    QImage image; // null until it's read
};

// Reads it on a worker, no larger than it's shown, and tells the calling thread, twice if all goes well. Nothing but a regular
// file of a moderate size is read: an agent may name anything, also what never ends.
void readPicture(const QString& path, int widest, std::function<void(const Picture&)> told);

} // namespace korvo::content
