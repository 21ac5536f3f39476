// The default theme stays from test to test, but the letters of its font lie in textures of one test's rendering server. Whoever takes
// that server away calls this before.
#pragma once

#include "scene/fonts/dynamic_font.h"
#include "scene/fonts/dynamic_font_at_size.h"

inline void forget_letters() {
	for (const float resolution : { 2.0f, 1.0f }) {
		DynamicFontAtSize::global_oversampling = resolution;
		DynamicFont::apply_oversampling();
	}
}
