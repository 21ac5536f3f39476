/*
 * Passes on every change of the curve it holds as a signal of its own, while the node is in the
 * tree.
 */
#include "scene/3d/path.h"

#include "core/object/class_db.h"
#include "scene/tree/scene_string_names.h"

void Path::_curve_changed() {
	if (is_inside_tree()) {
		emit_signal("curve_changed");
	}
}

void Path::set_curve(const Ref<Curve3D> &p_curve) {
	const StringName &changed = SceneStringNames::get_singleton()->changed;
	// Disconnecting first also keeps the connection single when the same curve is set again.
	if (curve.is_valid()) {
		curve->disconnect(changed, this, "_curve_changed");
	}
	curve = p_curve;
	if (curve.is_valid()) {
		curve->connect(changed, this, "_curve_changed");
	}
	_curve_changed();
}

void Path::_bind_methods() {
	ClassDB::bind_method({ "set_curve", "curve" }, &Path::set_curve);
	ClassDB::bind_method({ "get_curve" }, &Path::get_curve);
	// connect() finds the method by this name, so the two must match.
	ClassDB::bind_method({ "_curve_changed" }, &Path::_curve_changed);
	ClassDB::bind_method({ "set_menu_visible", "visible" }, &Path::_set_menu_visible);
	ClassDB::bind_method({ "_visibility_changed" }, &Path::_visibility_changed);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "curve", PROPERTY_HINT_RESOURCE_TYPE, "Curve3D"), "set_curve", "get_curve");

	BIND_SIGNAL(MethodInfo("curve_changed"));
}
