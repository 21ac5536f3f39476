/*
 * Makes the skeleton's bones available as properties and its methods to scripts. Each bone appears
 * under "bones/<index>/", and _set() and _get() take such a path apart and pass the value to the
 * setters and getters. Loading relies on the order that _get_property_list() gives, since a bone
 * comes into being with its name. Bound nodes are stored as paths: those set outside the tree wait
 * in the bone until _bind_waiting() turns them into bindings once the children are in the tree.
 */
#include "core/object/class_db.h"
#include "scene/3d/physics/physical_bone.h"
#include "scene/3d/skeletons/bone_attachment.h"
#include "scene/3d/skeletons/skeleton.h"

bool Skeleton::_set(const StringName &p_name, const Variant &p_value) {
	const String path = p_name;
	if (path == "edit bones") {
		show_bones = p_value;
		return true;
	}
	if (!path.begins_with("bones/")) {
		return false;
	}
	// "bones/3/rest" gives 3 and "rest".
	const int which = path.get_slicec('/', 1).to_int();
	const String what = path.get_slicec('/', 2);
	// The name at the index just past the end adds a bone, so names have to come in the order of
	// the indices and before the bone's other values. With two bones, "bones/2/name" makes the
	// third. For a bone that exists, a name is not accepted and the result is false.
	if (which == get_bone_count() && what == "name") {
		add_bone(p_value);
		return true;
	}
	FAIL_INDEX_V(which, bones.size(), false);
	if (what == "parent") {
		// May name a bone that is still to come, as its own name is set later in the list.
		set_bone_parent(which, p_value);
	} else if (what == "rest") {
		set_bone_rest(which, p_value);
	} else if (what == "enabled") {
		set_bone_enabled(which, p_value);
	} else if (what == "pose") {
		set_bone_pose(which, p_value);
	} else if (what == "bound_children") {
		_restore_bound_children(which, p_value);
	} else {
		return false;
	}
	return true;
}

// The counterpart of _set(), except that it also answers for the name of an existing bone. An
// unknown last part gives false and leaves r_value as it was.
bool Skeleton::_get(const StringName &p_name, Variant &r_value) const {
	const String path = p_name;
	if (path == "edit bones") {
		r_value = show_bones;
		return true;
	}
	if (!path.begins_with("bones/")) {
		return false;
	}
	const int which = path.get_slicec('/', 1).to_int();
	const String what = path.get_slicec('/', 2);
	FAIL_INDEX_V(which, bones.size(), false);
	if (what == "name") {
		r_value = get_bone_name(which);
	} else if (what == "parent") {
		r_value = get_bone_parent(which);
	} else if (what == "rest") {
		r_value = get_bone_rest(which);
	} else if (what == "enabled") {
		r_value = is_bone_enabled(which);
	} else if (what == "pose") {
		r_value = get_bone_pose(which);
	} else if (what == "bound_children") {
		r_value = _get_bound_paths(which);
	} else {
		return false;
	}
	return true;
}

void Skeleton::_restore_bound_children(int p_bone, const Array &p_paths) {
	if (!is_inside_tree()) {
		// Paths can't be followed to nodes yet. A second call replaces the waiting ones instead of
		// adding to them.
		bones[p_bone].waiting_paths.clear();
		for (int i = 0; i < p_paths.size(); ++i) {
			bones[p_bone].waiting_paths.push_back(p_paths[i]);
		}
		return;
	}
	// In the tree the given paths replace the present bindings. Empty paths and those that lead to
	// no node are left out.
	bones[p_bone].bound_node_ids.clear();
	for (int i = 0; i < p_paths.size(); ++i) {
		const NodePath npath = p_paths[i];
		CONTINUE_IF(npath.operator String() == "");
		Node *node = get_node(npath);
		CONTINUE_IF(!node);
		bind_child_node_to_bone(p_bone, node);
	}
}

// Called when the skeleton and its children have entered the tree. Paths that lead nowhere are
// dropped along with the rest.
void Skeleton::_bind_waiting() {
	for (int i = 0; i < get_bone_count(); ++i) {
		for (const NodePath &path : bones[i].waiting_paths) {
			Node *node = get_node(path);
			CONTINUE_IF(!node);
			// These bind themselves, maybe to another bone by now.
			if (!cast_to<BoneAttachment>(node) && !cast_to<PhysicalBone>(node)) {
				bind_child_node_to_bone(i, node);
				// Binding alone doesn't move the node, so an update is asked for here.
				_schedule_update();
			}
		}
		// Emptied so that entering the tree again doesn't bring back nodes that were unbound in
		// the meantime.
		bones[i].waiting_paths.clear();
	}
}

// Gives paths relative to the skeleton, and leaves out nodes that no longer exist.
Array Skeleton::_get_bound_paths(int p_bone) const {
	Array paths;
	for (ObjectID id : bones[p_bone].bound_node_ids) {
		Object *obj = ObjectDB::get_instance(id);
		CONTINUE_IF(!obj);
		Node *node = cast_to<Node>(obj);
		CONTINUE_IF(!node);
		paths.push_back(get_path_to(node));
	}
	// Paths that still wait are given too, so a skeleton saved before it was in the tree doesn't
	// lose them.
	for (const NodePath &path : bones[p_bone].waiting_paths) {
		paths.push_back(path);
	}
	return paths;
}

void Skeleton::_get_property_list(List<PropertyInfo> *p_list) const {
	p_list->push_back(PropertyInfo(Variant::BOOL, "edit bones", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_DEFAULT | 1 << 16));
	for (int i = 0; i < get_bone_count(); ++i) {
		const String prefix = "bones/" + itos(i) + "/";
		// Has to stay the first entry of each bone: _set() refuses the others until the name has
		// added it.
		p_list->push_back(PropertyInfo(Variant::STRING, prefix + "name"));
		// With three bones the hint is "-1,2,1": from no parent to the last bone, in steps of one.
		p_list->push_back(PropertyInfo(Variant::INT, prefix + "parent", PROPERTY_HINT_RANGE, "-1," + itos(get_bone_count() - 1) + ",1"));
		p_list->push_back(PropertyInfo(Variant::TRANSFORM, prefix + "rest"));
		p_list->push_back(PropertyInfo(Variant::BOOL, prefix + "enabled"));
		// For the editor alone, while the other entries keep the default usage.
		p_list->push_back(PropertyInfo(Variant::TRANSFORM, prefix + "pose", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_EDITOR));
		p_list->push_back(PropertyInfo(Variant::ARRAY, prefix + "bound_children"));
	}
}

// Scripts call the methods by these strings, so they have to stay even if a C++ method is renamed.
// Values after the method pointer are defaults for the last arguments.
void Skeleton::_bind_methods() {
	ClassDB::bind_method({ "add_bone", "name" }, &Skeleton::add_bone);
	ClassDB::bind_method({ "find_bone", "name" }, &Skeleton::find_bone);
	ClassDB::bind_method({ "get_bone_name", "bone_idx" }, &Skeleton::get_bone_name);
	ClassDB::bind_method({ "get_bone_parent", "bone_idx" }, &Skeleton::get_bone_parent);
	ClassDB::bind_method({ "set_bone_parent", "bone_idx", "parent_idx" }, &Skeleton::set_bone_parent);
	ClassDB::bind_method({ "get_bone_count" }, &Skeleton::get_bone_count);
	ClassDB::bind_method({ "unparent_bone_and_rest", "bone_idx" }, &Skeleton::unparent_bone_and_rest);
	ClassDB::bind_method({ "get_bone_rest", "bone_idx" }, &Skeleton::get_bone_rest);
	ClassDB::bind_method({ "set_bone_rest", "bone_idx", "rest" }, &Skeleton::set_bone_rest);
	ClassDB::bind_method({ "register_skin", "skin" }, &Skeleton::register_skin);
	ClassDB::bind_method({ "localize_rests" }, &Skeleton::localize_rests);
	ClassDB::bind_method({ "set_bone_disable_rest", "bone_idx", "disable" }, &Skeleton::set_bone_disable_rest);
	ClassDB::bind_method({ "is_bone_rest_disabled", "bone_idx" }, &Skeleton::is_bone_rest_disabled);
	ClassDB::bind_method({ "bind_child_node_to_bone", "bone_idx", "node" }, &Skeleton::bind_child_node_to_bone);
	ClassDB::bind_method({ "unbind_child_node_from_bone", "bone_idx", "node" }, &Skeleton::unbind_child_node_from_bone);
	ClassDB::bind_method({ "get_bound_child_nodes_to_bone", "bone_idx" }, &Skeleton::get_bound_child_nodes_to_bone);
	ClassDB::bind_method({ "clear_bones" }, &Skeleton::clear_bones);
	ClassDB::bind_method({ "get_bone_pose", "bone_idx" }, &Skeleton::get_bone_pose);
	ClassDB::bind_method({ "set_bone_pose", "bone_idx", "pose" }, &Skeleton::set_bone_pose);
	ClassDB::bind_method({ "clear_bones_global_pose_override" }, &Skeleton::clear_bones_global_pose_override);
	// Without the last argument an override lasts for one update, as in the C++ declaration.
	ClassDB::bind_method({ "set_bone_global_pose_override", "bone_idx", "pose", "amount", "persistent" },
			&Skeleton::set_bone_global_pose_override, false);
	ClassDB::bind_method({ "get_bone_global_pose", "bone_idx" }, &Skeleton::get_bone_global_pose);
	ClassDB::bind_method({ "get_bone_custom_pose", "bone_idx" }, &Skeleton::get_bone_custom_pose);
	ClassDB::bind_method({ "set_bone_custom_pose", "bone_idx", "custom_pose" }, &Skeleton::set_bone_custom_pose);
	ClassDB::bind_method({ "hvk_get_show_bones_property_flag" }, &Skeleton::hvk_get_show_bones_property_flag);
	ClassDB::bind_method({ "hvk_set_show_bones_property_flag", "flag" }, &Skeleton::hvk_set_show_bones_property_flag);
	ClassDB::bind_method({ "physical_bones_stop_simulation" }, &Skeleton::physical_bones_stop_simulation);
	// The empty default means no named bones, which lets the ragdoll start from the first bone.
	ClassDB::bind_method({ "physical_bones_start_simulation", "bones" }, &Skeleton::physical_bones_start_simulation, Array());
	ClassDB::bind_method({ "physical_bones_add_collision_exception", "exception" }, &Skeleton::physical_bones_add_collision_exception);
	ClassDB::bind_method(
			{ "physical_bones_remove_collision_exception", "exception" }, &Skeleton::physical_bones_remove_collision_exception);

	// Has to match the name that _tell_update() emits.
	BIND_SIGNAL(MethodInfo("skeleton_updated"));
	BIND_CONSTANT(NOTIFICATION_UPDATE_SKELETON);
}
