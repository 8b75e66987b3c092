/*
 * Makes Composer known to the views as the model "Composer".
 */
#include "design/shown/Models.h"

#include "app/composer/views/ShownComposer.h"

namespace korvo::views {

const Models models{model<Composer>("Composer")};

} // namespace korvo::views
