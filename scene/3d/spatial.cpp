#include "scene/3d/spatial.h"

#include "core/object/object_guard.h"
#include "core/script/script_language.h"
#include "scene/tree/scene_string_names.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/world.h"

void Spatial::_notification(int p_what) {
	switch (p_what) {
		// Scripts may send these two at any time.
		case NOTIFICATION_ENTER_TREE:
			if (is_inside_tree()) {
				_enter_tree();
			}
			break;
		case NOTIFICATION_EXIT_TREE:
			if (is_inside_tree()) {
				_exit_tree();
			}
			break;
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
		if (parent && !has_global_transform) {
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
	has_global_transform = std::exchange(toplevel_in_effect, false);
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

Ref<World> Spatial::get_world() const {
	FAIL_IF_V(!is_inside_world(), Ref<World>());
	FAIL_IF_V(!viewport, Ref<World>());
	return viewport->find_world();
}

RID Spatial::get_space_rid() const {
	const Ref<World> world = get_world();
	return world.is_valid() ? world->get_space() : RID();
}

RID Spatial::get_scenario_rid() const {
	const Ref<World> world = get_world();
	return world.is_valid() ? world->get_scenario() : RID();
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

Spatial::Parts Spatial::get_parts() const {
	_refresh_euler_scale();
	if (scale.x < 0 && scale.y < 0 && scale.z < 0) {
		return { local_transform.origin, get_transform().basis.get_turn().get_euler_yxz(), scale * Vector3(1, -1, -1) };
	}
	return { local_transform.origin, rotation, scale };
}

void Spatial::set_parts(const Parts &p_parts) {
	local_transform.origin = p_parts.translation;
	rotation = p_parts.rotation;
	scale = p_parts.scale;
	dirty = (dirty | DIRTY_LOCAL_BASIS) & ~DIRTY_EULER_SCALE;
	_announce_transform_change();
}

Vector3 Spatial::get_rotation_along(const Basis &p_basis) const {
	// A global basis that loses its scale keeps the direction of its x axis.
	return (disable_scale ? p_basis.unmirrored().orthonormalized() : p_basis.get_turn()).get_euler_yxz();
}

Transform Spatial::to_parent_space(const Transform &p_global) const {
	const Spatial *reference = _get_reference();
	return reference ? reference->get_global_transform().affine_inverse() * p_global : p_global;
}

void Spatial::set_global_transform(const Transform &p_global) { set_transform(to_parent_space(p_global)); }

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
		// The node stays where it is.
		if (p_enable) {
			set_transform(get_global_transform());
		} else if (parent) {
			set_transform(parent->get_global_transform().affine_inverse() * get_global_transform());
		}
		toplevel_in_effect = p_enable;
	}
	toplevel = p_enable;
}

// Whoever gets it below the same parent enters the tree in the parent's space, and stays in its place from then on.
Variant Spatial::get_stored_value(const StringName &p_property, Receiver p_receiver) const {
	if (toplevel_in_effect && parent && p_receiver != Receiver::ROOT && p_property == "transform") {
		return parent->get_global_transform().affine_inverse() * get_transform();
	}
	return Node::get_stored_value(p_property, p_receiver);
}

void Spatial::_announce_transform_change() {
	has_global_transform = false;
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
	const ObjectGuard guard(this);
	notification(NOTIFICATION_VISIBILITY_CHANGED);
	if (guard) {
		emit_signal(SceneStringNames::get_singleton()->visibility_changed);
	}
	if (!guard) {
		return;
	}
	_begin_children_pass();
	// Handlers may take a node above out of the tree, and all of these with it.
	for (int i = 0; i < get_child_count() && is_inside_tree(); ++i) {
		Spatial *child = cast_to<Spatial>(get_child(i));
		if (child && child->visible) {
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
