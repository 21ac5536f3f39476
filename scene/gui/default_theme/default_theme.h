// The theme that has a look for every class of control, for when neither a control's own themes nor the project's say otherwise. What
// it holds is listed in theme_items.h; its pictures are drawn from theme_images.h, its fonts lie in the program.
#pragma once

#include "scene/fonts/font.h"

// From now on the theme is made when something first asks for it. Pictures and most lengths are doubled with `p_hidpi`. Without a font
// it brings its own.
void build_default_theme(bool p_hidpi, const Ref<Font> &p_font);
// Lets go of the project's theme, too.
void release_default_theme();
