/*
 * Gathers the models of the gallery's types, each under its name.
 */
#include "app/gallery/views/Gallery.h"
#include "design/shown/Models.h"

namespace korvo::views {

const Models models{model<Gallery>("Gallery"), model<GalleryPage>("GalleryPage"), model<Surroundings>("Surroundings")};

} // namespace korvo::views
