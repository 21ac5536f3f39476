/*
 * Turns a camera's view into one offset and scale with which the child layers are placed. The
 * camera's call and the setters here store their input and recompute: the view is kept within the
 * limits, and each child layer is handed the result. The last result is stored, so that a layer
 * that changes by itself can be placed again through `scroll_layer` without a new computation.
 * Outside the tree the input is only stored.
 */
#include "scene/2d/parallax_background.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/2d/parallax_layer.h"

ParallaxBackground::ParallaxBackground() { set_layer(-100); }

void ParallaxBackground::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			// Kept in the field because leaving must name the same group as joining.
			camera_group = "__cameras_" + itos(get_viewport_rid().get_id());
			add_to_group(camera_group);
			break;
		case NOTIFICATION_EXIT_TREE: remove_from_group(camera_group); break;
	}
}

void ParallaxBackground::_camera_moved(const Transform2D &p_transform, const Vector2 &p_screen_offset) {
	// The mean of both axes: a scale of (2, 4) gives a zoom of 3.
	const float zoom = p_transform.get_scale().dot(Vector2(0.5f, 0.5f));
	// A view that is mirrored along one axis has no zoom to go by.
	if (Math::is_zero_approx(zoom)) {
		// The zoom is a divisor in `_refresh_layers`, so the last usable view stays whole, offsets
		// included.
		return;
	}
	camera_screen_offset = p_screen_offset;
	zoom_scale = zoom;
	scroll_offset = p_transform.get_origin();
	_refresh_layers();
}

// Shifts a view of the given size into the limits along one axis. With limits 0 and 1000 and size
// 300, a beginning of -50 becomes 0 and one of 800 becomes 700. Limits that are equal or reversed
// don't limit at all.
static float clamp_view(float p_begin, float p_size, float p_limit_begin, float p_limit_end) {
	if (!(p_limit_end > p_limit_begin)) {
		return p_begin;
	}
	if (p_begin < p_limit_begin) {
		return p_limit_begin;
	}
	return p_begin + p_size > p_limit_end ? p_limit_end - p_size : p_begin;
}

void ParallaxBackground::_refresh_layers() {
	if (!is_inside_tree()) {
		return;
	}
	const Vector2 size = get_viewport_visible_size();
	// The offset says where the world's origin is, so its negative is the corner of the view,
	// which the limits apply to. An offset of -800 is a corner at 800; clamped to 700, it goes
	// back as -700.
	const Vector2 corner = -(scroll_base_offset + scroll_offset * scroll_base_scale);
	const Vector2 clamped_offset = -Vector2(clamp_view(corner.x, size.x, scroll_limit_begin.x, scroll_limit_end.x),
			clamp_view(corner.y, size.y, scroll_limit_begin.y, scroll_limit_end.y));
	layer_scale = scroll_ignore_camera_zoom ? 1 : zoom_scale;
	// Gives the offset that the same camera would have at zoom 1. With the screen offset at 100,
	// zoom 2 and the camera at 150 in the world, the offset is 100 - 150 * 2 = -200, and (-200 +
	// 100 * 1) / 2 = -50 is 100 - 150.
	layer_offset = scroll_ignore_camera_zoom ? (clamped_offset + camera_screen_offset * (zoom_scale - 1)) / zoom_scale : clamped_offset;
	layer_screen_offset = camera_screen_offset;
	// Moving a layer can run code that frees this node, so the guard is tested before the children
	// are looked at again.
	const ObjectGuard guard(this);
	for (int i = 0; guard && i < get_child_count(); ++i) {
		if (ParallaxLayer *layer = cast_to<ParallaxLayer>(get_child(i))) {
			scroll_layer(layer);
		}
	}
}

void ParallaxBackground::scroll_layer(ParallaxLayer *p_layer) const {
	p_layer->set_scroll_from_background(layer_offset, layer_scale, layer_screen_offset);
}

// Writes the same field as the camera does, so the next view replaces it.
void ParallaxBackground::set_scroll_offset(const Vector2 &p_offset) {
	scroll_offset = p_offset;
	_refresh_layers();
}

void ParallaxBackground::set_scroll_base_offset(const Vector2 &p_offset) {
	scroll_base_offset = p_offset;
	_refresh_layers();
}

void ParallaxBackground::set_scroll_base_scale(const Vector2 &p_scale) {
	scroll_base_scale = p_scale;
	_refresh_layers();
}

void ParallaxBackground::set_limit_begin(const Vector2 &p_limit) {
	scroll_limit_begin = p_limit;
	_refresh_layers();
}

void ParallaxBackground::set_limit_end(const Vector2 &p_limit) {
	scroll_limit_end = p_limit;
	_refresh_layers();
}

void ParallaxBackground::_bind_methods() {
	ClassDB::bind_method({ "_camera_moved" }, &ParallaxBackground::_camera_moved);
	ClassDB::bind_method({ "set_scroll_offset", "ofs" }, &ParallaxBackground::set_scroll_offset);
	ClassDB::bind_method({ "get_scroll_offset" }, &ParallaxBackground::get_scroll_offset);
	ClassDB::bind_method({ "set_scroll_base_offset", "ofs" }, &ParallaxBackground::set_scroll_base_offset);
	ClassDB::bind_method({ "get_scroll_base_offset" }, &ParallaxBackground::get_scroll_base_offset);
	ClassDB::bind_method({ "set_scroll_base_scale", "scale" }, &ParallaxBackground::set_scroll_base_scale);
	ClassDB::bind_method({ "get_scroll_base_scale" }, &ParallaxBackground::get_scroll_base_scale);
	ClassDB::bind_method({ "set_limit_begin", "ofs" }, &ParallaxBackground::set_limit_begin);
	ClassDB::bind_method({ "get_limit_begin" }, &ParallaxBackground::get_limit_begin);
	ClassDB::bind_method({ "set_limit_end", "ofs" }, &ParallaxBackground::set_limit_end);
	ClassDB::bind_method({ "get_limit_end" }, &ParallaxBackground::get_limit_end);
	ClassDB::bind_method({ "set_ignore_camera_zoom", "ignore" }, &ParallaxBackground::set_ignore_camera_zoom);
	ClassDB::bind_method({ "is_ignore_camera_zoom" }, &ParallaxBackground::is_ignore_camera_zoom);

	BIND_GROUP("Scroll", "scroll_");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "scroll_offset"), "set_scroll_offset", "get_scroll_offset");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "scroll_base_offset"), "set_scroll_base_offset", "get_scroll_base_offset");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "scroll_base_scale"), "set_scroll_base_scale", "get_scroll_base_scale");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "scroll_limit_begin"), "set_limit_begin", "get_limit_begin");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "scroll_limit_end"), "set_limit_end", "get_limit_end");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "scroll_ignore_camera_zoom"), "set_ignore_camera_zoom", "is_ignore_camera_zoom");
}
