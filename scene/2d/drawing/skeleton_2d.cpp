/*
 * Keeps the bones of a 2D skeleton in tree order and sends the rendering server one matrix for
 * each. A change sets a stale flag and queues `_update_transform`, which renumbers the bones first
 * if the setup is stale and then chains their poses from parent to child. Numbering has to come
 * before posing, because a pose is built from the parent's entry.
 */
#include "scene/2d/drawing/skeleton_2d.h"

#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "core/object/object_guard.h"
#include "scene/2d/drawing/bone_2d.h"

Skeleton2D::Skeleton2D() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		skeleton_rid = server->skeleton_create();
	}
	set_notify_transform(true);
}

Skeleton2D::~Skeleton2D() {
	if (VisualServer *server = VisualServer::get_singleton(); server && skeleton_rid.is_valid()) {
		server->free(skeleton_rid);
	}
}

void Skeleton2D::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_READY: {
			// The bones come and go with the skeleton.
			request_ready();
			// Changes made outside the tree set their flags but queue nothing, so they are worked
			// out here.
			_update_transform();
			break;
		}
		case NOTIFICATION_TRANSFORM_CHANGED:
			VisualServer::get_singleton()->skeleton_set_base_transform_2d(skeleton_rid, get_global_transform());
			break;
	}
}

void Skeleton2D::_queue_update() {
	if (is_inside_tree()) {
		transform_update.ask(
				[this] { return MessageQueue::get_singleton()->push_call(get_instance_id(), "_update_transform", nullptr, 0); });
	}
}

void Skeleton2D::_queue_bone_setup_update() {
	bone_setup_dirty = true;
	_queue_update();
}

void Skeleton2D::_queue_transform_update() {
	transform_dirty = true;
	_queue_update();
}

void Skeleton2D::_add_bone(Bone2D *p_bone) {
	Bone bone;
	bone.bone = p_bone;
	bones.push_back(bone);
	_queue_bone_setup_update();
}

void Skeleton2D::_remove_bone(const Bone2D *p_bone) {
	// The entry goes at once, not in the deferred call, so no pointer to a departed bone is left
	// in the list.
	for (int i = 0; i < bones.size(); ++i) {
		if (bones[i].bone == p_bone) {
			bones.remove(i);
			break;
		}
	}
	_queue_bone_setup_update();
}

void Skeleton2D::_update_bone_setup() {
	if (!bone_setup_dirty) {
		return;
	}
	// Cleared before `_update_transform` runs below, which would otherwise call back here without
	// end.
	bone_setup_dirty = false;
	VisualServer::get_singleton()->skeleton_allocate(skeleton_rid, bones.size(), true);
	struct InTreeOrder {
		bool operator()(const Bone &p_a, const Bone &p_b) const { return p_b.bone->is_greater_than(p_a.bone); }
	};
	bones.sort_custom<InTreeOrder>();
	Bone *entries = bones.ptrw();
	for (int i = 0; i < bones.size(); ++i) {
		Bone2D *bone = entries[i].bone;
		// Parents come first after the sort, so a parent already has its new number when its child
		// reads it.
		bone->index_in_skeleton = i;
		entries[i].parent_index = bone->parent_bone ? bone->parent_bone->index_in_skeleton : -1;
		entries[i].inverse_skeleton_rest = bone->get_skeleton_rest().affine_inverse();
	}
	transform_dirty = true;
	_update_transform();
	emit_signal("bone_setup_changed");
}

void Skeleton2D::_update_transform() {
	transform_update.end();
	if (bone_setup_dirty) {
		_update_bone_setup();
		return;
	}
	if (!transform_dirty) {
		return;
	}
	transform_dirty = false;
	Bone *entries = bones.ptrw();
	for (int i = 0; i < bones.size(); ++i) {
		const int parent = entries[i].parent_index;
		// A parent's pose must be worked out earlier in this same pass.
		CONTINUE_IF(bones[i].parent_index >= i);
		const Transform2D pose = entries[i].bone->get_transform();
		entries[i].skeleton_pose = parent < 0 ? pose : entries[parent].skeleton_pose * pose;
	}
	// The inverse rest takes a point into the bone's space and the pose brings it back out. With a
	// rest at x = 12 and a pose at x = 15, the server gets a shift of 3; a bone at rest gives no
	// shift.
	for (int i = 0; i < bones.size(); ++i) {
		VisualServer::get_singleton()->skeleton_bone_set_transform_2d(
				skeleton_rid, i, entries[i].skeleton_pose * entries[i].inverse_skeleton_rest);
	}
}

int Skeleton2D::get_bone_count() {
	FAIL_IF_V(!is_inside_tree(), 0);
	// Listeners to `bone_setup_changed` may free the skeleton, and its members must not be read
	// after that.
	const ObjectGuard guard(this);
	_update_bone_setup();
	return guard ? bones.size() : 0;
}

// Does not renumber. Call `get_bone_count` first to have indices follow the tree.
Bone2D *Skeleton2D::get_bone(int p_idx) const {
	FAIL_IF_V(!is_inside_tree(), nullptr);
	FAIL_INDEX_V(p_idx, bones.size(), nullptr);
	return bones[p_idx].bone;
}

void Skeleton2D::_bind_methods() {
	ClassDB::bind_method({ "_update_bone_setup" }, &Skeleton2D::_update_bone_setup);
	ClassDB::bind_method({ "_update_transform" }, &Skeleton2D::_update_transform);
	ClassDB::bind_method({ "get_bone_count" }, &Skeleton2D::get_bone_count);
	ClassDB::bind_method({ "get_bone", "idx" }, &Skeleton2D::get_bone);
	ClassDB::bind_method({ "get_skeleton" }, &Skeleton2D::get_skeleton);

	BIND_SIGNAL(MethodInfo("bone_setup_changed"));
}
