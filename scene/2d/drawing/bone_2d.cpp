/*
 * Ties a bone to the skeleton above it while it is in the tree. Entering looks up the skeleton and
 * registers the bone, leaving undoes both. In between, changes are only queued at the skeleton: a
 * new rest or order calls for a new setup, a moved bone just for new transforms.
 */
#include "scene/2d/drawing/bone_2d.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/2d/drawing/skeleton_2d.h"

void Bone2D::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: _join_skeleton(); break;
		case NOTIFICATION_EXIT_TREE:
			if (skeleton) {
				skeleton->_remove_bone(this);
				skeleton = nullptr;
			}
			parent_bone = nullptr;
			break;
		case NOTIFICATION_MOVED_IN_PARENT:
			if (skeleton) {
				skeleton->_queue_bone_setup_update();
			}
			break;
		case NOTIFICATION_LOCAL_TRANSFORM_CHANGED:
			if (skeleton) {
				skeleton->_queue_transform_update();
			}
			break;
	}
}

// Climbs over an unbroken chain of bones. The first ancestor that is not a bone must be the
// skeleton; with any other node in between, `skeleton` stays null and the bone works alone.
void Bone2D::_join_skeleton() {
	parent_bone = cast_to<Bone2D>(get_parent());
	Node *ancestor = get_parent();
	while (cast_to<Bone2D>(ancestor)) {
		ancestor = ancestor->get_parent();
	}
	skeleton = cast_to<Skeleton2D>(ancestor);
	if (skeleton) {
		skeleton->_add_bone(this);
	}
}

void Bone2D::set_rest(const Transform2D &p_rest) {
	rest = p_rest;
	if (skeleton) {
		skeleton->_queue_bone_setup_update();
	}
}

int Bone2D::get_index_in_skeleton() const {
	FAIL_IF_V(!skeleton, -1);
	const ObjectGuard guard(const_cast<Bone2D *>(this));
	// A queued setup may still be pending, so it is done before the index is read. The guard
	// covers the case that the bone is freed meanwhile.
	skeleton->_update_bone_setup();
	return guard ? index_in_skeleton : -1;
}

void Bone2D::_bind_methods() {
	ClassDB::bind_method({ "set_rest", "rest" }, &Bone2D::set_rest);
	ClassDB::bind_method({ "get_rest" }, &Bone2D::get_rest);
	ClassDB::bind_method({ "apply_rest" }, &Bone2D::apply_rest);
	ClassDB::bind_method({ "get_skeleton_rest" }, &Bone2D::get_skeleton_rest);
	ClassDB::bind_method({ "get_index_in_skeleton" }, &Bone2D::get_index_in_skeleton);
	ClassDB::bind_method({ "set_default_length", "default_length" }, &Bone2D::set_default_length);
	ClassDB::bind_method({ "get_default_length" }, &Bone2D::get_default_length);

	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM2D, "rest"), "set_rest", "get_rest");
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "default_length", PROPERTY_HINT_RANGE, "1,1024,1"), "set_default_length", "get_default_length");
}
