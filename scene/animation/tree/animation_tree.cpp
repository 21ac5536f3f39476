/*
 * Holds the parameters of an animation graph and decides when a pass over it runs. A change of the
 * graph only marks the properties as dirty; a deferred call or the next access rebuilds them. The
 * rebuild walks down the graph, gives each node a place under its base path and links that place
 * to its values. Values are kept by full name and outlast rebuilds, so settings aren't lost when
 * the graph changes. Passes come from the notification that fits the process mode, or from
 * `advance`.
 */
#include "scene/animation/tree/animation_tree.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/tree/call_soon.h"
#include "scene/tree/scene_string_names.h"

// Running.

void AnimationTree::_connect_player(bool p_connect) {
	Object *player = ObjectDB::get_instance(last_animation_player);
	// The player is held by its id, so one that was freed is simply not found. Comparing with the
	// wanted state keeps the signal from being connected or disconnected twice.
	if (!player || player->is_connected("caches_cleared", this, "_clear_caches") == p_connect) {
		return;
	}
	if (p_connect) {
		player->connect("caches_cleared", this, "_clear_caches");
	} else {
		player->disconnect("caches_cleared", this, "_clear_caches");
	}
}

void AnimationTree::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: _connect_player(true); break;
		case NOTIFICATION_EXIT_TREE:
			_clear_caches();
			_connect_player(false);
			break;
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS:
			// The mode has to be checked too: `set_active` also turns physics processing on in
			// manual mode, where only `advance` may run a pass.
			if (active && process_mode == ANIMATION_PROCESS_PHYSICS) {
				_process_graph(get_physics_process_delta_time());
			}
			break;
		case NOTIFICATION_INTERNAL_PROCESS:
			if (active && process_mode == ANIMATION_PROCESS_IDLE) {
				_process_graph(get_process_delta_time());
			}
			break;
	}
}

void AnimationTree::set_active(bool p_active) {
	if (active == p_active) {
		return;
	}
	active = p_active;
	// Each activation takes the graph back to its start.
	started = p_active;
	if (process_mode == ANIMATION_PROCESS_IDLE) {
		set_process_internal(p_active);
	} else {
		set_physics_process_internal(p_active);
	}
	if (!p_active && is_inside_tree()) {
		playing_tracks.stop_all();
	}
}

void AnimationTree::set_process_mode(AnimationProcessMode p_mode) {
	if (process_mode == p_mode) {
		return;
	}
	const bool was_active = active;
	const ObjectGuard guard(this);
	// Deactivated under the old mode, so that the right kind of processing is switched off, and
	// activated again under the new one. Stopping what the tracks started may cost this object its
	// life, hence the guard. An active graph starts over by this.
	set_active(false);
	if (guard) {
		process_mode = p_mode;
		set_active(was_active);
	}
}

void AnimationTree::set_tree_root(const Ref<AnimationNode> &p_root) {
	if (tree_root.is_valid()) {
		tree_root->disconnect("tree_changed", this, "_tree_changed");
	}
	tree_root = p_root;
	if (tree_root.is_valid()) {
		tree_root->connect("tree_changed", this, "_tree_changed");
	}
	properties_dirty = true;
}

// Parameters.

void AnimationTree::_tree_changed() {
	// Many changes in a row lead to one deferred rebuild, as only the first finds the flag unset.
	if (!properties_dirty) {
		properties_dirty = true;
		call_soon(this, "_update_properties");
	}
}

void AnimationTree::_update_properties() {
	if (!properties_dirty) {
		return;
	}
	properties_dirty = false;
	properties.clear();
	// A pass may be under way, whose nodes hold on to their places.
	for (auto &[path, place] : property_parent_map) {
		place.parameters.clear();
	}
	if (tree_root.is_valid()) {
		LocalVector<const AnimationNode *> above;
		_update_properties_for_node(_get_place(SceneStringNames::get_singleton()->parameters_base_path), tree_root, above);
	}
}

void AnimationTree::_update_properties_for_node(
		AnimationNode::Place &r_place, const Ref<AnimationNode> &node, LocalVector<const AnimationNode *> &r_above) {
	FAIL_IF(node.is_null());
	// `r_above` holds just the nodes on the way down to this one. So a node may stand in two
	// branches, but not below itself, where the descent would never end.
	FAIL_IF(r_above.has(node.ptr()), "The animation graph holds itself.");
	List<PropertyInfo> parameters;
	node->get_parameter_list(&parameters);
	for (PropertyInfo &parameter : parameters) {
		const StringName name = parameter.name;
		parameter.name = String(r_place.base_path) + parameter.name;
		// Only a name that is new gets the default; a known one keeps the value it had.
		if (!property_map.has(parameter.name)) {
			property_map[parameter.name] = node->get_parameter_default_value(name);
		}
		// The place points into `property_map`, so an entry there must not be erased or moved
		// while a place refers to it.
		r_place.parameters[name] = &property_map[parameter.name];
		properties.push_back(parameter);
	}
	List<AnimationNode::ChildNode> children;
	node->get_child_nodes(&children);
	r_above.push_back(node.ptr());
	for (const AnimationNode::ChildNode &child : children) {
		_update_properties_for_node(get_place_below(r_place, child.name), child.node, r_above);
	}
	r_above.resize(r_above.size() - 1);
}

AnimationNode::Place &AnimationTree::_get_place(const StringName &p_base_path) {
	AnimationNode::Place &place = property_parent_map[p_base_path];
	place.base_path = p_base_path;
	return place;
}

AnimationNode::Place &AnimationTree::get_place_below(AnimationNode::Place &r_place, const StringName &p_name) {
	// This reference lies inside an entry of `property_parent_map`, to which `_get_place` may add
	// another one. Entries therefore have to stay where they are when the map grows.
	AnimationNode::Place *&below = r_place.below[p_name];
	if (!below) {
		below = &_get_place(String(r_place.base_path) + String(p_name) + "/");
	}
	return *below;
}

// Carries values over to new names by exchanging the prefix: from "a/b/" to "a/c/", "a/b/speed"
// becomes "a/c/speed". `properties` must still list the old names. The rebuild then finds the
// values under the new names and sets no defaults. "a/b" without the slash would match
// "a/bc/speed" as well.
void AnimationTree::rename_parameter(const String &p_old_name, const String &p_new_name) {
	for (const PropertyInfo &property : properties) {
		if (property.name.begins_with(p_old_name)) {
			const Variant value = property_map[property.name];
			property_map[p_new_name + property.name.substr(p_old_name.length())] = value;
		}
	}
	properties_dirty = true;
	_update_properties();
}

bool AnimationTree::_set(const StringName &p_name, const Variant &p_value) {
	// Brings the names up to date first, or a parameter of a graph that was just set wouldn't be
	// found. Writing into the existing entry lets the places see the new value at once.
	_update_properties();
	Variant *value = property_map.getptr(p_name);
	if (value) {
		*value = p_value;
	}
	return value != nullptr;
}

bool AnimationTree::_get(const StringName &p_name, Variant &r_value) const {
	// Reading may have to do the rebuild that is still due, which changes only what is derived
	// from the graph.
	const_cast<AnimationTree *>(this)->_update_properties();
	const Variant *value = property_map.getptr(p_name);
	if (value) {
		r_value = *value;
	}
	return value != nullptr;
}

void AnimationTree::_get_property_list(List<PropertyInfo> *p_list) const {
	const_cast<AnimationTree *>(this)->_update_properties();
	for (const PropertyInfo &property : properties) {
		p_list->push_back(property);
	}
}

void AnimationTree::_bind_methods() {
	ClassDB::bind_method({ "set_active", "active" }, &AnimationTree::set_active);
	ClassDB::bind_method({ "is_active" }, &AnimationTree::is_active);
	ClassDB::bind_method({ "set_tree_root", "root" }, &AnimationTree::set_tree_root);
	ClassDB::bind_method({ "get_tree_root" }, &AnimationTree::get_tree_root);
	ClassDB::bind_method({ "set_process_mode", "mode" }, &AnimationTree::set_process_mode);
	ClassDB::bind_method({ "get_process_mode" }, &AnimationTree::get_process_mode);
	ClassDB::bind_method({ "set_animation_player", "root" }, &AnimationTree::set_animation_player);
	ClassDB::bind_method({ "get_animation_player" }, &AnimationTree::get_animation_player);
	ClassDB::bind_method({ "set_root_motion_track", "path" }, &AnimationTree::set_root_motion_track);
	ClassDB::bind_method({ "get_root_motion_track" }, &AnimationTree::get_root_motion_track);
	ClassDB::bind_method({ "get_root_motion_transform" }, &AnimationTree::get_root_motion_transform);
	// This one, `_update_properties` and `_clear_caches` are called by name, from signals or the
	// deferred call, and so have to be bound.
	ClassDB::bind_method({ "_tree_changed" }, &AnimationTree::_tree_changed);
	ClassDB::bind_method({ "_update_properties" }, &AnimationTree::_update_properties);
	ClassDB::bind_method({ "rename_parameter", "old_name", "new_name" }, &AnimationTree::rename_parameter);
	ClassDB::bind_method({ "advance", "delta" }, &AnimationTree::advance);
	ClassDB::bind_method({ "_node_removed" }, &AnimationTree::_node_removed);
	ClassDB::bind_method({ "_clear_caches" }, &AnimationTree::_clear_caches);

	BIND_PROPERTY(
			PropertyInfo(Variant::OBJECT, "tree_root", PROPERTY_HINT_RESOURCE_TYPE, "AnimationRootNode"), "set_tree_root", "get_tree_root");
	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "anim_player", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "AnimationPlayer"),
			"set_animation_player", "get_animation_player");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "active"), "set_active", "is_active");
	// The names in the hint stand in the order of the enum, whose values are their indices.
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "process_mode", PROPERTY_HINT_ENUM, "Physics,Idle,Manual"), "set_process_mode", "get_process_mode");
	BIND_GROUP("Root Motion", "root_motion_");
	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "root_motion_track"), "set_root_motion_track", "get_root_motion_track");

	BIND_ENUM_CONSTANT(ANIMATION_PROCESS_PHYSICS);
	BIND_ENUM_CONSTANT(ANIMATION_PROCESS_IDLE);
	BIND_ENUM_CONSTANT(ANIMATION_PROCESS_MANUAL);
}
