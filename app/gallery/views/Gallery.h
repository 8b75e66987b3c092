#pragma once

#include "client/observe/Property.h"
#include "design/Theme.h"

#include <memory>
#include <string>
#include <vector>

namespace korvo {

struct GalleryPage {
    std::string id; // its file

    std::string name() const;

    using Shown = Members<&GalleryPage::id, &GalleryPage::name>;
};

// The pages of examples that stand beside the components, and what they are shown in.
class Gallery {
public:
    Gallery(std::vector<std::shared_ptr<const GalleryPage>> pages, Theme& theme);

    Property<std::vector<std::shared_ptr<const GalleryPage>>, Gallery> pages;
    Property<std::string> page;
    Property<int> version; // a page's file has changed

    int themeIndex() const { return static_cast<int>(theme_.name()); }
    void chooseTheme(int index) { theme_.name = static_cast<AppTheme>(index); }

    using Shown = Members<&Gallery::pages, &Gallery::page, &Gallery::version, &Gallery::themeIndex, &Gallery::chooseTheme>;

private:
    Theme& theme_;
};

} // namespace korvo
