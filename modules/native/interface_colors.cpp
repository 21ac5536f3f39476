/*
 * Puts the functions for colors into the core tables of versions 1.0 and 1.1, where native
 * libraries find them. Nearly all are made by templates from a field or method of `Color`; only
 * the ordering and the making from HSV are written out. Nothing is kept between calls, and the
 * tables are the same for both twins.
 */
#include "modules/native/interface.h"
#include "modules/native/value_adapters.h"

void fill_colors(NativeInterface &r_interface) {
	quenra_core_api_1_0 &core = r_interface.core;
	core.quenra_color_new_rgba = construct<Color, real_t, real_t, real_t, real_t>;
	core.quenra_color_new_rgb = construct<Color, real_t, real_t, real_t>;
	// Reads and writes the channel as it is stored. Hue, saturation and value have no fields here,
	// so they are read through methods and can't be set.
	core.quenra_color_get_r = getter<&Color::r>;
	core.quenra_color_set_r = setter<&Color::r>;
	core.quenra_color_get_g = getter<&Color::g>;
	core.quenra_color_set_g = setter<&Color::g>;
	core.quenra_color_get_b = getter<&Color::b>;
	core.quenra_color_set_b = setter<&Color::b>;
	core.quenra_color_get_a = getter<&Color::a>;
	core.quenra_color_set_a = setter<&Color::a>;
	core.quenra_color_get_h = method<&Color::get_h>;
	core.quenra_color_get_s = method<&Color::get_s>;
	core.quenra_color_get_v = method<&Color::get_v>;
	core.quenra_color_as_string = to_text<Color>;
	core.quenra_color_to_rgba32 = method<&Color::to_rgba32>;
	core.quenra_color_to_argb32 = method<&Color::to_argb32>;
	core.quenra_color_gray = method<&Color::gray>;
	core.quenra_color_inverted = method<&Color::inverted>;
	core.quenra_color_contrasted = method<&Color::contrasted>;
	core.quenra_color_linear_interpolate = method<&Color::linear_interpolate>;
	core.quenra_color_blend = method<&Color::blend>;
	core.quenra_color_to_html = method<&Color::to_html>;
	core.quenra_color_operator_equal = is_equal<Color>;
	// Orders colors by the first channel that differs, with alpha as the last. A color that starts
	// with 0.2 comes before one that starts with 0.3, whatever follows. Equal colors give false
	// both ways, as sorting needs.
	core.quenra_color_operator_less = from([](const Color &p_a, const Color &p_b) {
		for (int i = 0; i < 3; ++i) {
			if (p_a[i] != p_b[i]) {
				return p_a[i] < p_b[i];
			}
		}
		// Reached only when the first three channels are equal.
		return p_a.a < p_b.a;
	});

	quenra_core_api_1_1 &core_1_1 = r_interface.core_1_1;
	core_1_1.quenra_color_to_abgr32 = method<&Color::to_abgr32>;
	core_1_1.quenra_color_to_abgr64 = method<&Color::to_abgr64>;
	core_1_1.quenra_color_to_argb64 = method<&Color::to_argb64>;
	core_1_1.quenra_color_to_rgba64 = method<&Color::to_rgba64>;
	core_1_1.quenra_color_darkened = method<&Color::darkened>;
	core_1_1.quenra_color_lightened = method<&Color::lightened>;
	// The first argument is not looked at: it may be null.
	core_1_1.quenra_color_from_hsv = [](const quenra_color *, float p_h, float p_s, float p_v, float p_a) {
		// The result goes back by value as the library's own kind of color, so there is nothing
		// for it to free.
		return to_block(Color::from_hsv(p_h, p_s, p_v, p_a));
	};
}
