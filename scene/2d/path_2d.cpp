/*
 * Shows a curve as straight lines for debugging and redraws it when the curve changes. `set_curve`
 * moves the signal connection from the old curve to the new one, and both the signal and the
 * setter end in `_curve_changed`. That asks for a redraw only if the path is shown, and the draw
 * notification tests the same condition again.
 */
#include "scene/2d/path_2d.h"

#include "core/object/class_db.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"

Path2D::Path2D() {
	// Goes through the setter so that the first curve is connected as well.
	set_curve(Ref<Curve2D>(memnew(Curve2D)));
	if (VisualServer::get_singleton()) {
		// Tints the white lines of the drawing to a translucent blue.
		set_self_modulate(Color(0.5f, 0.6f, 1, 0.7f));
	}
}

// The order matters: the tree may be asked only once the node is known to be inside it.
bool Path2D::_is_shown() const { return is_inside_tree() && get_tree()->is_debugging_navigation_hint(); }

void Path2D::_notification(int p_what) {
	if (p_what != NOTIFICATION_DRAW || curve.is_null() || !_is_shown()) {
		return;
	}
	constexpr int LINES = 8;
	for (int i = 0; i < curve->get_point_count(); ++i) {
		Vector2 from = curve->get_point_position(i);
		for (int j = 1; j <= LINES; ++j) {
			// Eight steps at 1/8, 2/8 and so on up to 1. Without the cast the whole-number
			// division would give 0 until the last step.
			const Vector2 to = curve->interpolate(i, float(j) / LINES);
			draw_line(from, to, Color(1, 1, 1), 2, true);
			from = to;
		}
	}
}

void Path2D::_curve_changed() {
	if (_is_shown()) {
		update();
	}
}

void Path2D::set_curve(const Ref<Curve2D> &p_curve) {
	const StringName &changed = SceneStringNames::get_singleton()->changed;
	// An old curve left connected would go on asking this node for redraws. Null is allowed on
	// either side.
	if (curve.is_valid()) {
		curve->disconnect(changed, this, "_curve_changed");
	}
	curve = p_curve;
	if (curve.is_valid()) {
		curve->connect(changed, this, "_curve_changed");
	}
	_curve_changed();
}

void Path2D::_bind_methods() {
	ClassDB::bind_method({ "set_curve", "curve" }, &Path2D::set_curve);
	ClassDB::bind_method({ "get_curve" }, &Path2D::get_curve);
	// Bound because the signal finds it by name.
	ClassDB::bind_method({ "_curve_changed" }, &Path2D::_curve_changed);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "curve", PROPERTY_HINT_RESOURCE_TYPE, "Curve2D"), "set_curve", "get_curve");
}
