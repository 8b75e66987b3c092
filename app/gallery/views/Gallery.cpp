/*
 * Derives a page's name from its file, and starts the gallery on the first page it is given.
 */
#include "app/gallery/views/Gallery.h"

#include <utility>

namespace korvo {

// "design/views/Buttons.gallery.qml" is "Buttons".
std::string GalleryPage::name() const
{
    const std::size_t start = id.rfind('/') + 1;
    return id.substr(start, id.find('.', start) - start);
}

Gallery::Gallery(std::vector<std::shared_ptr<const GalleryPage>> found, Theme& theme) : theme_(theme)
{
    // Before the move below, which takes the pages away.
    if (!found.empty())
        page = found.front()->id;
    pages = std::move(found);
}

} // namespace korvo
