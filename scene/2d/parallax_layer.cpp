/*
 * Places a layer from its place of rest and the background's offset and scale. Position and scale
 * of the node are overwritten while it scrolls, so the rest values are recorded on entering the
 * tree and put back on leaving it. Each placement starts from them and not from the current
 * values, so that repeated calls don't add up.
 */
#include "scene/2d/parallax_layer.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/2d/parallax_background.h"

void ParallaxLayer::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			rest_position = get_position();
			rest_scale = get_scale();
			is_scrolled = false;
			_push_mirroring();
			break;
		case NOTIFICATION_EXIT_TREE:
			is_scrolled = false;
			set_position(rest_position);
			set_scale(rest_scale);
			break;
	}
}

// Into the last period before 0, so that the layer and its repetition cover the view.
static float wrap_position(float p_position, float p_period) {
	// With a period of 100, 250 becomes 250 - 3 * 100 = -50, while -30 stays and 200 becomes 0. A
	// period of 0 means no repetition and must not be divided by.
	return p_period == 0 ? p_position : float(p_position - std::ceil(double(p_position) / p_period) * p_period);
}

void ParallaxLayer::set_scroll_from_background(const Vector2 &p_offset, float p_scale, const Vector2 &p_screen_offset) {
	if (!is_inside_tree()) {
		return;
	}
	// The distance from the screen offset is scaled, not the offset itself. With offset 300,
	// screen offset 100 and motion scale 0.5 this is 200 * 0.5 + 100 = 200; a rest position of 10
	// at scale 2 adds 20.
	const Vector2 position =
			(p_offset - p_screen_offset) * motion_scale + p_screen_offset + motion_offset * p_scale + rest_position * p_scale;
	// Set before the move, so that code run by it already gets the rest values from
	// `get_stored_value`.
	is_scrolled = true;
	const ObjectGuard guard(this);
	// Uses the scale that the layer is about to get. A flipped layer repeats at the same distance,
	// hence `abs`: 200 * 0.5 * 2 = 200 for a rest scale of -0.5 at scale 2.
	const Vector2 period = motion_mirroring * rest_scale.abs() * p_scale;
	set_position(Vector2(wrap_position(position.x, period.x), wrap_position(position.y, period.y)));
	if (guard) {
		set_scale(rest_scale * p_scale);
	}
	if (guard) {
		// Comes last because it multiplies by the scale just set.
		_push_mirroring();
	}
}

void ParallaxLayer::_push_mirroring() {
	const ParallaxBackground *background = cast_to<ParallaxBackground>(get_parent());
	if (is_inside_tree() && background) {
		VisualServer::get_singleton()->canvas_set_item_mirroring(
				background->get_canvas(), get_canvas_item(), motion_mirroring * get_scale());
	}
}

// Asks the background for its last values, which come back through `set_scroll_from_background`;
// that ignores them outside the tree.
void ParallaxLayer::_place() {
	if (const ParallaxBackground *background = cast_to<ParallaxBackground>(get_parent())) {
		background->scroll_layer(this);
	}
}

void ParallaxLayer::set_motion_scale(const Vector2 &p_scale) {
	motion_scale = p_scale;
	_place();
}

void ParallaxLayer::set_motion_offset(const Vector2 &p_offset) {
	motion_offset = p_offset;
	_place();
}

void ParallaxLayer::set_mirroring(const Vector2 &p_mirroring) {
	motion_mirroring = Vector2(p_mirroring.x < 0 ? 0 : p_mirroring.x, p_mirroring.y < 0 ? 0 : p_mirroring.y);
	_push_mirroring();
}

// Without this, a scene saved while scrolling would keep the scrolled place as the new place of
// rest.
Variant ParallaxLayer::get_stored_value(const StringName &p_property, Receiver p_receiver) const {
	if (is_scrolled && p_property == "position") {
		return rest_position;
	}
	return is_scrolled && p_property == "scale" ? Variant(rest_scale) : Node2D::get_stored_value(p_property, p_receiver);
}

void ParallaxLayer::_bind_methods() {
	ClassDB::bind_method({ "set_motion_scale", "scale" }, &ParallaxLayer::set_motion_scale);
	ClassDB::bind_method({ "get_motion_scale" }, &ParallaxLayer::get_motion_scale);
	ClassDB::bind_method({ "set_motion_offset", "offset" }, &ParallaxLayer::set_motion_offset);
	ClassDB::bind_method({ "get_motion_offset" }, &ParallaxLayer::get_motion_offset);
	ClassDB::bind_method({ "set_mirroring", "mirror" }, &ParallaxLayer::set_mirroring);
	ClassDB::bind_method({ "get_mirroring" }, &ParallaxLayer::get_mirroring);

	BIND_GROUP("Motion", "motion_");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "motion_scale"), "set_motion_scale", "get_motion_scale");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "motion_offset"), "set_motion_offset", "get_motion_offset");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "motion_mirroring"), "set_mirroring", "get_mirroring");
}
