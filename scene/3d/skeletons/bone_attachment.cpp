/*
 * Ties the node to a bone of its parent skeleton for as long as it is in the tree. Entering binds,
 * leaving unbinds, and a new name does both in turn. The bone is looked up by name each time, and
 * is_bound remembers whether there is a binding to undo.
 */
#include "scene/3d/skeletons/bone_attachment.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"

void BoneAttachment::_bind_to_bone() {
	Skeleton *skeleton = cast_to<Skeleton>(get_parent());
	const int bone = skeleton ? skeleton->find_bone(bone_name) : -1;
	if (bone < 0) {
		return;
	}
	skeleton->bind_child_node_to_bone(bone, this);
	is_bound = true;
	// Asking for the pose can update the skeleton and run other code, which may free this node.
	const ObjectGuard guard(this);
	const Transform pose = skeleton->get_bone_global_pose(bone);
	if (guard) {
		set_transform(pose);
	}
}

void BoneAttachment::_unbind_from_bone() {
	if (!std::exchange(is_bound, false)) {
		return;
	}
	Skeleton *skeleton = cast_to<Skeleton>(get_parent());
	const int bone = skeleton ? skeleton->find_bone(bone_name) : -1;
	if (bone >= 0) {
		skeleton->unbind_child_node_from_bone(bone, this);
	}
}

void BoneAttachment::set_bone_name(const String &p_name) {
	// Has to come before the new name is stored, as it finds the old bone by bone_name.
	_unbind_from_bone();
	bone_name = p_name;
	if (is_inside_tree()) {
		_bind_to_bone();
	}
}

void BoneAttachment::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: _bind_to_bone(); break;
		case NOTIFICATION_EXIT_TREE: _unbind_from_bone(); break;
	}
}

void BoneAttachment::validate_property_info(PropertyInfo &r_property) const {
	Spatial::validate_property_info(r_property);
	if (r_property.name != "bone_name") {
		return;
	}
	const Skeleton *skeleton = cast_to<Skeleton>(get_parent());
	// Below a skeleton the editor offers its bones as a list; elsewhere the name is free text.
	r_property.hint = skeleton ? PROPERTY_HINT_ENUM : PROPERTY_HINT_NONE;
	r_property.hint_string = skeleton ? skeleton->get_joined_bone_names() : String();
}

void BoneAttachment::_bind_methods() {
	ClassDB::bind_method({ "set_bone_name", "bone_name" }, &BoneAttachment::set_bone_name);
	ClassDB::bind_method({ "get_bone_name" }, &BoneAttachment::get_bone_name);

	BIND_PROPERTY(PropertyInfo(Variant::STRING, "bone_name"), "set_bone_name", "get_bone_name");
}
