#include "scene/3d/spatial.h"

#include "scene/tree/scene_string_names.h"
#include "scene/tree/viewport.h"

void Spatial::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: _enter_tree(); break;
		case NOTIFICATION_EXIT_TREE: _exit_tree(); break;
		case NOTIFICATION_ENTER_WORLD: _enter_world(); break;
		case NOTIFICATION_EXIT_WORLD: _exit_world(); break;
	}
}

void Spatial::_enter_tree() {
	parent = cast_to<Spatial>(get_parent());
	if (parent) {
		child_entry = parent->children.push_back(this);
	}
	if (toplevel) {
		if (parent) {
			local_transform = parent->get_global_transform() * get_transform();
			dirty = DIRTY_EULER_SCALE;
		}
		toplevel_in_effect = true;
	}
	dirty |= DIRTY_GLOBAL_TRANSFORM;
	_queue_notification();
	notification(NOTIFICATION_ENTER_WORLD);
}

void Spatial::_exit_tree() {
	notification(NOTIFICATION_EXIT_WORLD, true);
	if (child_entry) {
		child_entry->erase();
		child_entry = nullptr;
	}
	parent = nullptr;
	toplevel_in_effect = false;
}

void Spatial::_enter_world() {
	inside_world = true;
	viewport = nullptr;
	for (Node *node = get_parent(); node && !viewport; node = node->get_parent()) {
		viewport = cast_to<Viewport>(node);
	}
	FAIL_IF(!viewport);
	if (get_script_instance()) {
		get_script_instance()->call_multilevel(SceneStringNames::get_singleton()->_enter_world, nullptr, 0);
	}
}

void Spatial::_exit_world() {
	if (get_script_instance()) {
		get_script_instance()->call_multilevel(SceneStringNames::get_singleton()->_exit_world, nullptr, 0);
	}
	viewport = nullptr;
	inside_world = false;
}

Transform Spatial::get_transform() const {
	if (dirty & DIRTY_LOCAL_BASIS) {
		local_transform.basis.set_euler_scale(rotation, scale);
		dirty &= ~DIRTY_LOCAL_BASIS;
	}
	return local_transform;
}

void Spatial::_refresh_euler_scale() const {
	if (dirty & DIRTY_EULER_SCALE) {
		scale = local_transform.basis.get_scale();
		rotation = local_transform.basis.get_rotation_euler();
		dirty &= ~DIRTY_EULER_SCALE;
	}
}

Vector3 Spatial::get_rotation() const {
	_refresh_euler_scale();
	return rotation;
}

Vector3 Spatial::get_scale() const {
	_refresh_euler_scale();
	return scale;
}

void Spatial::set_transform(const Transform &p_local) {
	local_transform = p_local;
	dirty = (dirty | DIRTY_EULER_SCALE) & ~DIRTY_LOCAL_BASIS;
	_announce_transform_change();
}

void Spatial::set_translation(const Vector3 &p_translation) {
	local_transform.origin = p_translation;
	_announce_transform_change();
}

void Spatial::set_rotation(const Vector3 &p_euler) {
	_refresh_euler_scale();
	rotation = p_euler;
	dirty |= DIRTY_LOCAL_BASIS;
	_announce_transform_change();
}

void Spatial::set_scale(const Vector3 &p_scale) {
	_refresh_euler_scale();
	scale = p_scale;
	dirty |= DIRTY_LOCAL_BASIS;
	_announce_transform_change();
}

void Spatial::set_global_transform(const Transform &p_global) {
	const Spatial *reference = _get_reference();
	set_transform(reference ? reference->get_global_transform().affine_inverse() * p_global : p_global);
}

Transform Spatial::get_global_transform() const {
	FAIL_IF_V(!is_inside_tree(), Transform());
	if (dirty & DIRTY_GLOBAL_TRANSFORM) {
		const Spatial *reference = _get_reference();
		global_transform = reference ? reference->get_global_transform() * get_transform() : get_transform();
		if (disable_scale) {
			global_transform.basis.orthonormalize();
		}
		dirty &= ~DIRTY_GLOBAL_TRANSFORM;
	}
	return global_transform;
}

Transform Spatial::get_relative_transform(const Node *p_ancestor) const {
	if (p_ancestor == this) {
		return Transform();
	}
	FAIL_IF_V(!parent, Transform());
	return parent == p_ancestor ? get_transform() : parent->get_relative_transform(p_ancestor) * get_transform();
}

void Spatial::set_as_toplevel(bool p_enable) {
	if (toplevel == p_enable) {
		return;
	}
	if (is_inside_tree()) {
		// It stays where it is.
		if (p_enable) {
			set_transform(get_global_transform());
		} else if (parent) {
			set_transform(parent->get_global_transform().affine_inverse() * get_global_transform());
		}
		toplevel_in_effect = p_enable;
	}
	toplevel = p_enable;
}

void Spatial::_announce_transform_change() {
	if (is_inside_tree()) {
		_propagate_transform_change();
	}
	if (notify_local_transform) {
		notification(NOTIFICATION_LOCAL_TRANSFORM_CHANGED);
	}
}

void Spatial::_propagate_transform_change() {
	for (Spatial *child : children) {
		if (!child->toplevel_in_effect) {
			child->_propagate_transform_change();
		}
	}
	_queue_notification();
	dirty |= DIRTY_GLOBAL_TRANSFORM;
}

void Spatial::_queue_notification() {
	if (notify_transform && !ignore_transform_notification) {
		_queue_transform_change();
	}
}

void Spatial::force_update_transform() {
	FAIL_IF(!is_inside_tree());
	_send_transform_change();
}

void Spatial::set_visible(bool p_visible) {
	if (p_visible && !hvk_get_function_property_enable()) {
		FAIL_NOW();
	}
	_change_visible(p_visible);
}

void Spatial::_change_visible(bool p_visible) {
	if (visible != p_visible) {
		visible = p_visible;
		if (is_inside_tree()) {
			_propagate_visibility_change();
		}
	}
}

void Spatial::_propagate_visibility_change() {
	notification(NOTIFICATION_VISIBILITY_CHANGED);
	emit_signal(SceneStringNames::get_singleton()->visibility_changed);
	_begin_children_pass();
	for (Spatial *child : children) {
		if (child->visible) {
			child->_propagate_visibility_change();
		}
	}
	_end_children_pass();
}

bool Spatial::is_visible_in_tree() const {
	for (const Spatial *node = this; node; node = node->parent) {
		if (!node->visible) {
			return false;
		}
	}
	return true;
}

void Spatial::_bind_methods() {
	ClassDB::bind_method({ "set_transform", "local" }, &Spatial::set_transform);
	ClassDB::bind_method({ "get_transform" }, &Spatial::get_transform);
	ClassDB::bind_method({ "set_translation", "translation" }, &Spatial::set_translation);
	ClassDB::bind_method({ "get_translation" }, &Spatial::get_translation);
	ClassDB::bind_method({ "set_rotation", "euler" }, &Spatial::set_rotation);
	ClassDB::bind_method({ "get_rotation" }, &Spatial::get_rotation);
	ClassDB::bind_method({ "set_rotation_degrees", "euler_degrees" }, &Spatial::set_rotation_degrees);
	ClassDB::bind_method({ "get_rotation_degrees" }, &Spatial::get_rotation_degrees);
	ClassDB::bind_method({ "set_scale", "scale" }, &Spatial::set_scale);
	ClassDB::bind_method({ "get_scale" }, &Spatial::get_scale);
	ClassDB::bind_method({ "set_global_transform", "global" }, &Spatial::set_global_transform);
	ClassDB::bind_method({ "set_global_transform1", "global" }, &Spatial::set_global_transform);
	ClassDB::bind_method({ "get_global_transform" }, &Spatial::get_global_transform);
	ClassDB::bind_method({ "get_global_transform1" }, &Spatial::get_global_transform);
	ClassDB::bind_method({ "get_parent_spatial" }, &Spatial::get_parent_spatial);
	ClassDB::bind_method({ "set_ignore_transform_notification", "enabled" }, &Spatial::set_ignore_transform_notification);
	ClassDB::bind_method({ "set_as_toplevel", "enable" }, &Spatial::set_as_toplevel);
	ClassDB::bind_method({ "is_set_as_toplevel" }, &Spatial::is_set_as_toplevel);
	ClassDB::bind_method({ "set_disable_scale", "disable" }, &Spatial::set_disable_scale);
	ClassDB::bind_method({ "is_scale_disabled" }, &Spatial::is_scale_disabled);
	ClassDB::bind_method({ "force_update_transform" }, &Spatial::force_update_transform);
	ClassDB::bind_method({ "set_visible", "visible" }, &Spatial::set_visible);
	ClassDB::bind_method({ "is_visible" }, &Spatial::is_visible);
	ClassDB::bind_method({ "is_visible_in_tree" }, &Spatial::is_visible_in_tree);
	ClassDB::bind_method({ "show" }, &Spatial::show);
	ClassDB::bind_method({ "hide" }, &Spatial::hide);
	ClassDB::bind_method({ "set_notify_local_transform", "enable" }, &Spatial::set_notify_local_transform);
	ClassDB::bind_method({ "is_local_transform_notification_enabled" }, &Spatial::is_local_transform_notification_enabled);
	ClassDB::bind_method({ "set_notify_transform", "enable" }, &Spatial::set_notify_transform);
	ClassDB::bind_method({ "is_transform_notification_enabled" }, &Spatial::is_transform_notification_enabled);

	BIND_CONSTANT(NOTIFICATION_TRANSFORM_CHANGED);
	BIND_CONSTANT(NOTIFICATION_ENTER_WORLD);
	BIND_CONSTANT(NOTIFICATION_EXIT_WORLD);
	BIND_CONSTANT(NOTIFICATION_VISIBILITY_CHANGED);

	constexpr uint32_t EDITOR_26 = PROPERTY_USAGE_EDITOR | PROPERTY_USAGE_BIT_26;
	ClassDB::add_property_group(get_class_static(), "Transform", "", PROPERTY_USAGE_GROUP | PROPERTY_USAGE_BIT_26);
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM, "global_transform", PROPERTY_HINT_NONE, "", 0), "set_global_transform1",
			"get_global_transform1");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "translation", PROPERTY_HINT_NONE, "", EDITOR_26), "set_translation", "get_translation");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "rotation_degrees", PROPERTY_HINT_NONE, "", EDITOR_26), "set_rotation_degrees",
			"get_rotation_degrees");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "rotation", PROPERTY_HINT_NONE, "", 0), "set_rotation", "get_rotation");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "scale", PROPERTY_HINT_SCALE, "", EDITOR_26), "set_scale", "get_scale");
	BIND_GROUP("Matrix", "");
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM, "transform", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27),
			"set_transform", "get_transform");
	BIND_GROUP("Visibility", "");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "visible"), "set_visible", "is_visible");

	BIND_SIGNAL(MethodInfo("visibility_changed"));
}
