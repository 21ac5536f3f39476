// The pictures of the default theme: some shapes each, drawn one over the other at whatever size the theme has. Coordinates are
// pixels at the normal size, colours 0xRRGGBBAA.
//
// Boxes are cut into nine parts, so only their outer pixels may be anything else than plain. Many of them are drawn larger than the
// control by some pixels, which stay free here or hold a shadow.
#pragma once

#include "core/image/image.h"

namespace default_theme {

// One drawing step. The kind decides how the numbers in `at` are read, so shapes are best made
// with the functions below, which put them in the right order.
struct Shape {
	enum Kind : uint8_t {
		NONE,
		// x, y, width, height, radius of the corners. Only what lies above the next number is drawn, or below it when it is negative.
		BOX,
		// Fades out over a distance of `thickness` around its edge.
		SOFT_BOX,
		// The same with a line of `thickness` inside its edge.
		FRAME,
		// From x, y to x, y.
		LINE,
		// Three points, clockwise.
		TRIANGLE,
		// Around x, y with a radius, between two angles in turns: 0 is at the right, 0.25 below.
		ARC,
		// All hues from one end to the other.
		HUES,
	};
	// NONE marks the end of a picture's list, which is why entries left out need nothing written.
	Kind kind = NONE;
	// HUES replaces it while drawing. The first shape's colour also tints the picture's invisible
	// pixels.
	uint32_t color = 0;
	// Lines and arcs have half of it on either side, frames have it wholly inside their edge, and
	// plain boxes and triangles ignore it. A soft box divides by it, so it can't be 0 there.
	float thickness = 0;
	// In pixels at the normal size, except for the two angles of an arc. What a kind doesn't use
	// stays 0.
	float at[6] = {};
};

// Shapes are drawn in their order, later ones on top, and those that reach beyond the width and
// height are cut off. Boxes of the theme share textures by the address of this object, so a copy
// counts as another picture.
struct ThemeImage {
	int width;
	int height;
	// Eight is the limit; a ninth shape doesn't compile.
	Shape shapes[8] = {};
};

// Invisible where there is no shape.
Ref<Image> draw_theme_image(const ThemeImage &p_image, float p_scale);

// The default limit lies below the pictures of this theme, so the whole box is drawn. With 24 just
// the part above y = 24 appears, with -24 the part below.
constexpr Shape box(float p_x, float p_y, float p_width, float p_height, float p_radius, uint32_t p_color, float p_limit = 1000) {
	return { Shape::BOX, p_color, 0, { p_x, p_y, p_width, p_height, p_radius, p_limit } };
}
// Black with an alpha of 0x70, 112 of 255. It reaches half of `p_fade` beyond the box: the popup's
// shadow begins at x = 4 and fades over 7, so it ends at 0.5, just inside the picture.
constexpr Shape shadow(float p_x, float p_y, float p_width, float p_height, float p_radius, float p_fade) {
	return { Shape::SOFT_BOX, 0x00000070, p_fade, { p_x, p_y, p_width, p_height, p_radius } };
}
// Takes the same rectangle as the box that it surrounds. Drawn after it, the line covers the box's
// outermost pixels.
constexpr Shape frame(float p_x, float p_y, float p_width, float p_height, float p_radius, float p_thickness, uint32_t p_color) {
	return { Shape::FRAME, p_color, p_thickness, { p_x, p_y, p_width, p_height, p_radius } };
}
// A square box whose radius is half its side: disc(8, 8, 7) fills 1 to 15.
constexpr Shape disc(float p_x, float p_y, float p_radius, uint32_t p_color) {
	return box(p_x - p_radius, p_y - p_radius, p_radius * 2, p_radius * 2, p_radius, p_color);
}
// The radius is the outer one. With radius 7 and thickness 1.25 the band runs from 5.75 to 7.
constexpr Shape ring(float p_x, float p_y, float p_radius, float p_thickness, uint32_t p_color) {
	return frame(p_x - p_radius, p_y - p_radius, p_radius * 2, p_radius * 2, p_radius, p_thickness, p_color);
}
// The round ends reach half the thickness beyond the points, so two lines that share a point join
// without a notch. Both points must differ.
constexpr Shape line(float p_x1, float p_y1, float p_x2, float p_y2, float p_thickness, uint32_t p_color) {
	return { Shape::LINE, p_color, p_thickness, { p_x1, p_y1, p_x2, p_y2 } };
}
// Clockwise as seen on the screen, where y grows downwards. In the other order each point would
// count as outside.
constexpr Shape triangle(float p_x1, float p_y1, float p_x2, float p_y2, float p_x3, float p_y3, uint32_t p_color) {
	return { Shape::TRIANGLE, p_color, 0, { p_x1, p_y1, p_x2, p_y2, p_x3, p_y3 } };
}
// The radius is that of the stroke's middle. `p_to` must not be below `p_from` and may exceed 1:
// an arc across the right side can go from 0.9 to 1.1.
constexpr Shape arc(float p_x, float p_y, float p_radius, float p_from, float p_to, float p_thickness, uint32_t p_color) {
	return { Shape::ARC, p_color, p_thickness, { p_x, p_y, p_radius, p_from, p_to } };
}

// What text and lists lie on, what holds controls, and what can be pressed.
constexpr uint32_t WELL = 0x1f2226ff;
constexpr uint32_t SURFACE = 0x2f3238ff;
constexpr uint32_t RAISED = 0x40454dff;
constexpr uint32_t RAISED_HOVER = 0x4e545eff;
// The disabled colours repeat another one with less alpha, here RAISED with 112 of 255, so that
// what lies behind shows through. They have to be changed together with it.
constexpr uint32_t RAISED_DISABLED = 0x40454d70;
constexpr uint32_t EDGE = 0x565c66ff;
constexpr uint32_t EDGE_BRIGHT = 0x767e8aff;
constexpr uint32_t EDGE_DISABLED = 0x565c6680;
// What is on, chosen or has the keyboard. The deep one lies behind text.
constexpr uint32_t ACCENT = 0x67a3e0ff;
constexpr uint32_t ACCENT_DEEP = 0x3b618cff;
constexpr uint32_t ACCENT_EDGE = 0x5584b7ff;
constexpr uint32_t ACCENT_DISABLED = 0x67a3e070;
// Signs.
constexpr uint32_t INK = 0xd5d9dfff;
constexpr uint32_t INK_BRIGHT = 0xffffffff;
constexpr uint32_t INK_FAINT = 0x8b929dff;
// This one is INK_FAINT at about half its alpha, not INK.
constexpr uint32_t INK_DISABLED = 0x8b929d80;
// Behind the dark titles of windows and nodes.
constexpr uint32_t TITLE = 0xb5bbc5ff;
constexpr uint32_t TITLE_INK = 0x33373dff;
constexpr uint32_t NODE = 0x4a4f58ff;

constexpr ThemeImage img_panel_bg = { 8, 8, { box(0, 0, 8, 8, 0, SURFACE) } };

// Leaves two pixels free on each side, so a width of 16 gives a face of 12. The frame lies on the
// edge of the face and needs the same radius.
constexpr ThemeImage button(int p_width, uint32_t p_face, uint32_t p_edge) {
	return { p_width, 16, { box(2, 2, p_width - 4, 12, 2.5f, p_face), frame(2, 2, p_width - 4, 12, 2.5f, 1, p_edge) } };
}
constexpr ThemeImage img_button_normal = button(16, RAISED, EDGE);
constexpr ThemeImage img_button_hover = button(16, RAISED_HOVER, EDGE_BRIGHT);
constexpr ThemeImage img_button_pressed = button(16, ACCENT_DEEP, ACCENT_EDGE);
constexpr ThemeImage img_button_disabled = button(16, RAISED_DISABLED, EDGE_DISABLED);
// The line runs from 0.5 to 2 and so ends where the button's own edge begins.
constexpr ThemeImage img_button_focus = { 16, 16, { frame(0.5f, 0.5f, 15, 15, 4, 1.5f, ACCENT) } };
constexpr ThemeImage img_focus = { 12, 12, { frame(0, 0, 12, 12, 4, 1.5f, ACCENT) } };

constexpr ThemeImage img_option_button_normal = button(32, RAISED, EDGE);
constexpr ThemeImage img_option_button_hover = button(32, RAISED_HOVER, EDGE_BRIGHT);
constexpr ThemeImage img_option_button_pressed = button(32, ACCENT_DEEP, ACCENT_EDGE);
constexpr ThemeImage img_option_button_disabled = button(32, RAISED_DISABLED, EDGE_DISABLED);
constexpr ThemeImage img_option_arrow = { 12, 12, { line(3, 4.75f, 6, 7.75f, 1.5f, INK), line(6, 7.75f, 9, 4.75f, 1.5f, INK) } };

// The mark is painted in the dark colour of wells, not cut out. The box has the same place as in
// the unchecked picture, so nothing jumps when the state changes.
constexpr ThemeImage img_checked = { 16, 16,
	{ box(1, 1, 14, 14, 3, ACCENT), line(4.5f, 8.25f, 7, 10.75f, 2, WELL), line(7, 10.75f, 11.5f, 5.5f, 2, WELL) } };
constexpr ThemeImage img_unchecked = { 16, 16, { box(1, 1, 14, 14, 3, WELL), frame(1, 1, 14, 14, 3, 1.25f, INK_FAINT) } };
constexpr ThemeImage img_radio_checked = { 16, 16, { disc(8, 8, 7, ACCENT), disc(8, 8, 2.75f, WELL) } };
constexpr ThemeImage img_radio_unchecked = { 16, 16, { disc(8, 8, 7, WELL), ring(8, 8, 7, 1.25f, INK_FAINT) } };
// The radius of 11 is half the height, so the ends are half circles. The knob sits on their
// centres: 54 - 11 = 43 when on, 10 + 11 = 21 when off.
constexpr ThemeImage img_toggle_on = { 64, 32, { box(10, 5, 44, 22, 11, ACCENT), disc(43, 16, 8, INK_BRIGHT) } };
constexpr ThemeImage img_toggle_on_disabled = { 64, 32, { box(10, 5, 44, 22, 11, ACCENT_DISABLED), disc(43, 16, 8, INK_DISABLED) } };
constexpr ThemeImage img_toggle_off = { 64, 32,
	{ box(10, 5, 44, 22, 11, WELL), frame(10, 5, 44, 22, 11, 1.25f, INK_FAINT), disc(21, 16, 7, INK) } };
constexpr ThemeImage img_toggle_off_disabled = { 64, 32, { frame(10, 5, 44, 22, 11, 1.25f, INK_DISABLED), disc(21, 16, 7, INK_DISABLED) } };

constexpr ThemeImage img_line_edit = { 10, 10, { box(0, 0, 10, 10, 3, WELL), frame(0, 0, 10, 10, 3, 1, EDGE) } };
constexpr ThemeImage img_line_edit_disabled = { 10, 10, { box(0, 0, 10, 10, 3, SURFACE), frame(0, 0, 10, 10, 3, 1, EDGE_DISABLED) } };
// The cross has the colour of the field behind it and looks like a hole in the disc.
constexpr ThemeImage img_line_edit_clear = { 16, 16,
	{ disc(8, 8, 6, INK_FAINT), line(6, 6, 10, 10, 1.5f, WELL), line(10, 6, 6, 10, 1.5f, WELL) } };
constexpr ThemeImage img_progress_bar = { 16, 16, { box(0, 0, 16, 16, 4, WELL), frame(0, 0, 16, 16, 4, 1, EDGE) } };
// One pixel smaller on each side than the bar, so that the bar's frame stays visible; the radius
// shrinks by the same pixel, from 4 to 3.
constexpr ThemeImage img_progress_fill = { 16, 16, { box(1, 1, 14, 14, 3, ACCENT_DEEP) } };
constexpr ThemeImage img_text_edit = { 10, 10, { box(0, 0, 10, 10, 3, WELL), frame(0, 0, 10, 10, 3, 1, EDGE) } };
constexpr ThemeImage img_text_edit_disabled = { 10, 10, { box(0, 0, 10, 10, 3, SURFACE), frame(0, 0, 10, 10, 3, 1, EDGE_DISABLED) } };
constexpr ThemeImage img_text_edit_tab = { 8, 8,
	{ line(1, 4, 6.5f, 4, 1, INK_DISABLED), line(4.5f, 2, 6.5f, 4, 1, INK_DISABLED), line(6.5f, 4, 4.5f, 6, 1, INK_DISABLED) } };
constexpr ThemeImage img_text_edit_space = { 8, 8, { disc(4, 4, 1, INK_DISABLED) } };
constexpr ThemeImage img_arrow_right = { 12, 12, { line(4.5f, 3, 7.5f, 6, 1.5f, INK), line(7.5f, 6, 4.5f, 9, 1.5f, INK) } };
constexpr ThemeImage img_arrow_down = { 12, 12, { line(3, 4.5f, 6, 7.5f, 1.5f, INK), line(6, 7.5f, 9, 4.5f, 1.5f, INK) } };

constexpr ThemeImage img_scroll_bg = { 12, 12, { box(1, 1, 10, 10, 4, 0x00000038) } };
// Six pixels thick at rest. The next two are eight, from 2 to 10, so the grabber grows around the
// same middle.
constexpr ThemeImage img_scroll_grabber = { 12, 12, { box(3, 3, 6, 6, 3, 0x6d7480ff) } };
constexpr ThemeImage img_scroll_grabber_hl = { 12, 12, { box(2, 2, 8, 8, 4, INK_FAINT) } };
constexpr ThemeImage img_scroll_grabber_pressed = { 12, 12, { box(2, 2, 8, 8, 4, ACCENT) } };

constexpr ThemeImage img_hslider_bg = { 16, 16, { box(1, 6, 14, 4, 2, WELL), frame(1, 6, 14, 4, 2, 1, EDGE) } };
// The dark disc comes first and lies 0.75 lower, so just a thin shadow shows below the knob.
constexpr ThemeImage img_hslider_grabber = { 16, 16, { disc(8, 8.75f, 6, 0x00000060), disc(8, 8, 6, INK) } };
// The halo fills the picture to its edge and shows two pixels around the knob, which has radius 6
// like the others.
constexpr ThemeImage img_hslider_grabber_hl = { 16, 16, { disc(8, 8, 8, ACCENT_DISABLED), disc(8, 8, 6, INK_BRIGHT) } };
constexpr ThemeImage img_hslider_grabber_disabled = { 16, 16, { disc(8, 8, 6, 0x5d636dff) } };
// From 1.5 to 2.5, in the middle of four pixels. At the normal size that half covers two columns;
// at twice the size it fills the columns 3 and 4.
constexpr ThemeImage img_hslider_tick = { 4, 16, { box(1.5f, 11, 1, 4, 0, INK_FAINT) } };
constexpr ThemeImage img_vslider_bg = { 16, 16, { box(6, 1, 4, 14, 2, WELL), frame(6, 1, 4, 14, 2, 1, EDGE) } };
// The grabbers are round and fit both directions, so the vertical ones are copies and follow
// changes to the horizontal ones.
constexpr ThemeImage img_vslider_grabber = img_hslider_grabber;
constexpr ThemeImage img_vslider_grabber_hl = img_hslider_grabber_hl;
constexpr ThemeImage img_vslider_grabber_disabled = img_hslider_grabber_disabled;
constexpr ThemeImage img_vslider_tick = { 16, 4, { box(11, 1.5f, 4, 1, 0, INK_FAINT) } };
// Two arrows mirrored about y = 8, the upper from 3 to 6, the lower from 10 to 13.
constexpr ThemeImage img_spinbox_updown = { 16, 16,
	{ line(5, 6, 8, 3, 1.5f, INK), line(8, 3, 11, 6, 1.5f, INK), line(5, 10, 8, 13, 1.5f, INK), line(8, 13, 11, 10, 1.5f, INK) } };

// The dialog's own area begins below the title.
constexpr ThemeImage img_popup_window = { 42, 70,
	{ shadow(4, 4, 34, 62, 5, 7), box(4, 2, 34, 64, 5, TITLE, 24), box(4, 2, 34, 64, 5, SURFACE, -24), frame(4, 2, 34, 64, 5, 1, EDGE) } };
// Dark, because it lies on the bright title of the window.
constexpr ThemeImage img_close = { 16, 16,
	{ line(4.5f, 4.5f, 11.5f, 11.5f, 1.75f, TITLE_INK), line(11.5f, 4.5f, 4.5f, 11.5f, 1.75f, TITLE_INK) } };
constexpr ThemeImage img_close_hl = { 16, 16,
	{ disc(8, 8, 7.5f, 0xc4504aff), line(5, 5, 11, 11, 1.75f, INK_BRIGHT), line(11, 5, 5, 11, 1.75f, INK_BRIGHT) } };
constexpr ThemeImage img_icon_parent_folder = { 16, 16,
	{ line(8, 3, 8, 13, 1.5f, INK), line(4, 7, 8, 3, 1.5f, INK), line(8, 3, 12, 7, 1.5f, INK) } };
// The arc leaves a gap at the upper right. Its end at 0.85 turns lies near (10.9, 4), under the
// triangle that forms the arrow's head.
constexpr ThemeImage img_icon_reload = { 16, 16, { arc(8, 8, 5, 0.05f, 0.85f, 1.5f, INK), triangle(9.5f, 1.5f, 14, 5, 9, 7, INK) } };
constexpr ThemeImage img_icon_toggle_hidden = { 16, 16,
	{ arc(8, 12.5f, 7.5f, 0.61f, 0.89f, 1.5f, INK), arc(8, 3.5f, 7.5f, 0.11f, 0.39f, 1.5f, INK), disc(8, 8, 2.25f, INK) } };

constexpr ThemeImage img_popup_bg = { 16, 16, { box(0, 0, 16, 16, 4, SURFACE), frame(0, 0, 16, 16, 4, 1, EDGE) } };
constexpr ThemeImage img_popup_bg_disabled = { 16, 16, { box(0, 0, 16, 16, 4, SURFACE), frame(0, 0, 16, 16, 4, 1, EDGE_DISABLED) } };
constexpr ThemeImage img_selection = { 16, 16, { box(0, 0, 16, 16, 3, ACCENT_DEEP) } };
constexpr ThemeImage img_selection_unfocused = { 16, 16, { box(0, 0, 16, 16, 3, RAISED) } };
// The line runs over the full width, so stretching the picture sideways leaves no gap at the ends.
constexpr ThemeImage img_hseparator = { 8, 8, { box(0, 4, 8, 1, 0, EDGE) } };
constexpr ThemeImage img_vseparator = { 8, 8, { box(4, 0, 1, 8, 0, EDGE) } };
constexpr ThemeImage img_submenu = { 8, 8, { line(3, 1.5f, 5.5f, 4, 1.25f, INK), line(5.5f, 4, 3, 6.5f, 1.25f, INK) } };

// No higher than the lowest node: the title would be squeezed in nodes that are lower than the picture.
constexpr ThemeImage graph_node(uint32_t p_title, uint32_t p_body, uint32_t p_edge, float p_thickness = 1) {
	// Title and body are one rounded box cut at y = 23. That way the title has the upper corners,
	// the body the lower ones, and the straight cut between them leaves no seam. The frame goes
	// over both.
	return { 16, 30,
		{ box(0, 0, 16, 30, 5, p_title, 23), box(0, 0, 16, 30, 5, p_body, -23), frame(0, 0, 16, 30, 5, p_thickness, p_edge) } };
}
// A node's title is black at first, and white once the node has been selected and let go.
constexpr uint32_t GRAPH_TITLE = 0x767b85ff;
constexpr ThemeImage img_graph_node = graph_node(GRAPH_TITLE, NODE, 0x25282dff);
constexpr ThemeImage img_graph_node_selected = graph_node(0xd0d5ddff, NODE, ACCENT, 2);
// TITLE and NODE written out with less alpha, so that what lies behind a comment shows through.
// With focus both are a little denser.
constexpr ThemeImage img_graph_node_comment = graph_node(0xb5bbc5a0, 0x4a4f5870, 0x25282d90);
constexpr ThemeImage img_graph_node_comment_focus = graph_node(0xb5bbc5c0, 0x4a4f5890, ACCENT, 2);
constexpr ThemeImage img_graph_node_breakpoint = graph_node(GRAPH_TITLE, NODE, 0xd8685fff, 2);
constexpr ThemeImage img_graph_node_position = graph_node(GRAPH_TITLE, NODE, 0x6fbf73ff, 2);
// Without a title, so a single box is enough.
constexpr ThemeImage img_graph_node_default = { 16, 16, { box(0, 0, 16, 16, 4, NODE), frame(0, 0, 16, 16, 4, 1, 0x25282dff) } };
constexpr ThemeImage img_graph_node_default_focus = { 16, 16, { box(0, 0, 16, 16, 4, NODE), frame(0, 0, 16, 16, 4, 2, ACCENT) } };
// These three take the colours of others.
constexpr ThemeImage img_graph_port = { 10, 10, { disc(5, 5, 4, INK_BRIGHT) } };
constexpr ThemeImage img_graph_node_close = { 12, 12, { line(3, 3, 9, 9, 1.5f, INK_BRIGHT), line(9, 3, 3, 9, 1.5f, INK_BRIGHT) } };
constexpr ThemeImage img_window_resizer = { 16, 16, { line(13, 5, 5, 13, 1.25f, INK_BRIGHT), line(13, 9, 9, 13, 1.25f, INK_BRIGHT) } };

// A line along the bottom and a shorter one at the right, from y = 2 to 14, which parts
// neighbouring titles. The pressed picture leaves out the second.
constexpr ThemeImage img_tree_title = { 16, 16, { box(0, 0, 16, 16, 0, RAISED), box(0, 15, 16, 1, 0, EDGE), box(15, 2, 1, 12, 0, EDGE) } };
constexpr ThemeImage img_tree_title_pressed = { 16, 16, { box(0, 0, 16, 16, 0, ACCENT_DEEP), box(0, 15, 16, 1, 0, EDGE) } };
constexpr ThemeImage img_tree_updown = { 8, 16,
	{ line(1.5f, 6, 4, 3.5f, 1.25f, INK), line(4, 3.5f, 6.5f, 6, 1.25f, INK), line(1.5f, 10, 4, 12.5f, 1.25f, INK),
			line(4, 12.5f, 6.5f, 10, 1.25f, INK) } };
constexpr ThemeImage img_dropdown = { 8, 8, { line(1.5f, 3, 4, 5.5f, 1.25f, INK), line(4, 5.5f, 6.5f, 3, 1.25f, INK) } };

// The current tab runs into the page below it, which has the same colour.
constexpr ThemeImage img_tab_current = { 16, 16, { box(2, 2, 12, 24, 2.5f, SURFACE), box(2, 1.5f, 12, 1.5f, 0.75f, ACCENT) } };
// The box goes down to 26, beyond the picture's 16, so its lower corners are cut off and the sides
// run straight to the bottom. It is one pixel narrower on each side than the current tab.
constexpr ThemeImage img_tab_behind = { 16, 16, { box(3, 2, 10, 24, 2.5f, 0x24272bff) } };
constexpr ThemeImage img_tab_disabled = { 16, 16, { box(3, 2, 10, 24, 2.5f, 0x24272b90) } };
// Rounder corners would show through the stretched middle of large panels.
constexpr ThemeImage img_tab_container_bg = { 16, 16, { box(3, 2, 10, 11, 0.5f, SURFACE) } };
constexpr ThemeImage img_scroll_button_right = { 16, 16,
	{ line(6.5f, 4, 10.5f, 8, 1.75f, INK_FAINT), line(10.5f, 8, 6.5f, 12, 1.75f, INK_FAINT) } };
constexpr ThemeImage img_scroll_button_right_hl = { 16, 16,
	{ line(6.5f, 4, 10.5f, 8, 1.75f, INK_BRIGHT), line(10.5f, 8, 6.5f, 12, 1.75f, INK_BRIGHT) } };
// The right arrow mirrored about x = 8: 6.5 becomes 9.5 and 10.5 becomes 5.5. Highlighted ones
// differ just in colour, so the arrow stays in place.
constexpr ThemeImage img_scroll_button_left = { 16, 16,
	{ line(9.5f, 4, 5.5f, 8, 1.75f, INK_FAINT), line(5.5f, 8, 9.5f, 12, 1.75f, INK_FAINT) } };
constexpr ThemeImage img_scroll_button_left_hl = { 16, 16,
	{ line(9.5f, 4, 5.5f, 8, 1.75f, INK_BRIGHT), line(5.5f, 8, 9.5f, 12, 1.75f, INK_BRIGHT) } };
constexpr ThemeImage img_tab_menu = { 16, 16,
	{ disc(8, 3.5f, 1.5f, INK_FAINT), disc(8, 8, 1.5f, INK_FAINT), disc(8, 12.5f, 1.5f, INK_FAINT) } };
constexpr ThemeImage img_tab_menu_hl = { 16, 16,
	{ disc(8, 3.5f, 1.5f, INK_BRIGHT), disc(8, 8, 1.5f, INK_BRIGHT), disc(8, 12.5f, 1.5f, INK_BRIGHT) } };
constexpr ThemeImage img_tab_close = { 16, 16, { line(5, 5, 11, 11, 1.5f, INK), line(11, 5, 5, 11, 1.5f, INK) } };

constexpr ThemeImage img_icon_close = { 16, 16, { line(4, 4, 12, 12, 1.75f, INK), line(12, 4, 4, 12, 1.75f, INK) } };
// The fainter flap lies below the front, which covers it from y = 4.5 on, leaving 1.5 pixels
// visible.
constexpr ThemeImage img_icon_folder = { 16, 16, { box(1.5f, 3, 6, 5, 1.5f, INK_FAINT), box(1.5f, 4.5f, 13, 9, 1.5f, INK) } };
constexpr ThemeImage img_icon_color_pick = { 16, 16,
	{ line(3, 13, 9, 7, 2.5f, INK), line(7.5f, 5, 11, 8.5f, 1.75f, INK), line(10, 6, 12.25f, 3.75f, 3.5f, INK),
			disc(2.5f, 13.5f, 1, INK) } };
constexpr ThemeImage img_icon_add = { 16, 16, { line(8, 3.5f, 8, 12.5f, 1.75f, INK), line(3.5f, 8, 12.5f, 8, 1.75f, INK) } };
// The hues run along the longer side, here downwards and in the next picture to the right. No
// colour is given, because the hue replaces it.
constexpr ThemeImage img_color_picker_hue = { 1, 256, { { Shape::HUES } } };
constexpr ThemeImage img_color_picker_sample = { 256, 20, { { Shape::HUES } } };
// White with two grey quarters. The pattern repeats after 16 pixels, so tiles fit together without
// a seam.
constexpr ThemeImage img_mini_checkerboard = { 16, 16,
	{ box(0, 0, 16, 16, 0, 0xffffffff), box(0, 0, 8, 8, 0, 0xe0e0e0ff), box(8, 8, 8, 8, 0, 0xe0e0e0ff) } };
// The dark triangle is larger by two pixels along both sides, which leaves a rim at the slanted
// edge that sets the white one off against bright colours.
constexpr ThemeImage img_overbright_indicator = { 16, 16,
	{ triangle(0, 0, 13, 0, 0, 13, 0x00000080), triangle(0, 0, 11, 0, 0, 11, INK_BRIGHT) } };

constexpr ThemeImage img_tooltip_bg = { 16, 16, { box(0, 0, 16, 16, 4, 0xe6e9edff), frame(0, 0, 16, 16, 4, 1, 0x9aa1abff) } };
constexpr ThemeImage img_vsplit_bg = { 8, 8, { box(0, 0, 8, 8, 0, 0x00000020) } };
constexpr ThemeImage img_hsplit_bg = img_vsplit_bg;
// The handle takes the middle half, 16 to 48 of 64. The next one is the same with x and y swapped.
constexpr ThemeImage img_vsplitter = { 64, 8, { box(16, 3, 32, 2, 1, INK_FAINT) } };
constexpr ThemeImage img_hsplitter = { 8, 64, { box(3, 16, 2, 32, 1, INK_FAINT) } };

// Shared by the three zoom icons. The signs in them are placed around its centre at (7, 7), and
// must stay within its inner radius of 4.
constexpr Shape LENS = ring(7, 7, 5.5f, 1.5f, INK);
// Begins inside the ring's band, so no gap shows between lens and handle.
constexpr Shape LENS_HANDLE = line(11, 11, 14, 14, 2, INK);
constexpr ThemeImage img_icon_zoom_less = { 16, 16, { LENS, LENS_HANDLE, line(5, 7, 9, 7, 1.25f, INK) } };
constexpr ThemeImage img_icon_zoom_reset = { 16, 16,
	{ LENS, LENS_HANDLE, line(5.75f, 5.75f, 7.25f, 4.75f, 1.25f, INK), line(7.25f, 4.75f, 7.25f, 9.25f, 1.25f, INK) } };
constexpr ThemeImage img_icon_zoom_more = { 16, 16, { LENS, LENS_HANDLE, line(5, 7, 9, 7, 1.25f, INK), line(7, 5, 7, 9, 1.25f, INK) } };
// A magnet: the lower half of a circle, with legs at 8 - 4.5 and 8 + 4.5. Their round ends stop at
// y = 5.5 - 1.5 = 4, where the coloured tips begin.
constexpr ThemeImage img_icon_snap = { 16, 16,
	{ arc(8, 8, 4.5f, 0, 0.5f, 3, INK), line(3.5f, 8, 3.5f, 5.5f, 3, INK), line(12.5f, 8, 12.5f, 5.5f, 3, INK), box(2, 2, 3, 2, 0, ACCENT),
			box(11, 2, 3, 2, 0, ACCENT) } };
constexpr ThemeImage img_icon_minimap = { 16, 16, { frame(1.5f, 2.5f, 13, 11, 2, 1.5f, INK), box(8, 8, 4.5f, 3.5f, 0.5f, INK) } };
// Seven of the eight possible shapes: a page with three lines of text, and over its corner a red
// disc with a cross.
constexpr ThemeImage img_icon_import_useless = { 90, 75,
	{ box(22, 6, 46, 62, 5, INK_FAINT), box(29, 18, 32, 3, 1.5f, WELL), box(29, 27, 32, 3, 1.5f, WELL), box(29, 36, 18, 3, 1.5f, WELL),
			disc(64, 56, 14, 0xc4504aff), line(58, 50, 70, 62, 4, INK_BRIGHT), line(70, 50, 58, 62, 4, INK_BRIGHT) } };
constexpr ThemeImage img_ellipsis = { 16, 16,
	{ frame(1, 4, 14, 8, 3, 1, INK_FAINT), disc(5, 8, 1, INK), disc(8, 8, 1, INK), disc(11, 8, 1, INK) } };
constexpr ThemeImage img_icon_script = { 16, 16,
	{ frame(3, 1.5f, 10, 13, 1.5f, 1.25f, INK), line(5.5f, 5, 10.5f, 5, 1, INK), line(5.5f, 8, 10.5f, 8, 1, INK),
			line(5.5f, 11, 8.5f, 11, 1, INK) } };
// Without shapes the drawing gives 16 by 16 transparent pixels. The theme uses it as its fallback
// icon and in its fallback style.
constexpr ThemeImage img_blank_icon = { 16, 16 };

} // namespace default_theme
