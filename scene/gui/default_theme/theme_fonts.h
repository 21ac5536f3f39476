// The fonts of the default theme.
#pragma once

#include "scene/fonts/bitmap_font.h"
#include "scene/fonts/dynamic_font.h"

namespace default_theme {

// One with fixed width, and others for the scripts that it lacks.
Ref<DynamicFont> theme_dynamic_font(int p_size);
// The Latin letters of Western Europe at twice the size, and a dynamic font for all others.
Ref<BitmapFont> theme_bitmap_font();

} // namespace default_theme
