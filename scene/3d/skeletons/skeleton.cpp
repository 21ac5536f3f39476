/*
 * Keeps bones in an array and works out where each one is, then passes that on to bound nodes and
 * skins. A change such as a new rest goes through _schedule_update(), which marks the global poses
 * as old and queues one notification for many changes. That notification, or an earlier question
 * for a global pose, leads to _update(), which walks process_order, moves the bound nodes,
 * refreshes the skins and emits "skeleton_updated". Moved nodes and signal handlers may change the
 * bones or free the skeleton, hence the guards and repeated index checks. Whatever changes the
 * bones or their parents must set process_order_dirty.
 */
#include "scene/3d/skeletons/skeleton.h"

#include "core/engine/engine.h"
#include "core/object/message_queue.h"
#include "core/object/object_guard.h"
#include "scene/3d/physics/physical_bone.h"
#include "scene/tree/scene_string_names.h"
#include "servers/visual/visual_server.h"

Skeleton::~Skeleton() {
	// References are handed out as Ref and may outlive the skeleton, so none may keep a pointer to
	// it.
	for (SkinReference *reference : skin_bindings) {
		reference->owner_skeleton = nullptr;
	}
}

// The bones.

void Skeleton::add_bone(const String &p_name) {
	FAIL_IF(p_name == "" || p_name.find(":") != -1 || p_name.find("/") != -1);
	const int i = find_bone(p_name);
	if (i >= 0) {
		FAIL_IF(bones[i].name == p_name);
	}
	// The index is the size before the push: the first bone gets 0, the next 1. Bones are never
	// removed singly, so the indices in the map stay right until clear_bones() empties both.
	bone_indices[p_name] = int(bones.size());
	Bone bone;
	bone.name = p_name;
	bones.push_back(bone);
	process_order_dirty = true;
	++bone_set_version;
	_schedule_update();
}

int Skeleton::find_bone(const String &p_name) const {
	const int *index = bone_indices.getptr(p_name);
	return index ? *index : -1;
}

void Skeleton::clear_bones() {
	bones.clear();
	bone_indices.clear();
	process_order_dirty = true;
	++bone_set_version;
	_schedule_update();
}

String Skeleton::get_bone_name(int p_bone) const {
	FAIL_INDEX_V(p_bone, bones.size(), String());
	return bones[p_bone].name;
}

String Skeleton::get_joined_bone_names() const {
	Vector<String> names;
	for (const Bone &bone : bones) {
		names.push_back(bone.name);
	}
	return String(",").join(names);
}

void Skeleton::set_bone_parent(int p_bone, int p_parent) {
	FAIL_INDEX(p_bone, bones.size());
	// A parent at or past the bone count passes, as it may still be added. _update_process_order()
	// turns it into -1 if it is still missing by then. Circles aren't refused here either.
	FAIL_IF(p_parent != -1 && (p_parent < 0));
	bones[p_bone].parent = p_parent;
	process_order_dirty = true;
	_schedule_update();
}

int Skeleton::get_bone_parent(int p_bone) const {
	FAIL_INDEX_V(p_bone, bones.size(), -1);
	return bones[p_bone].parent;
}

bool Skeleton::is_bone_ancestor_of(int p_bone, int p_ancestor) const {
	FAIL_INDEX_V(p_bone, bones.size(), false);
	// The walk starts at the parent, so a bone is not its own ancestor unless it is in a circle.
	// The step count ends the walk in a circle that doesn't contain p_ancestor.
	int bone = bones[p_bone].parent;
	for (uint32_t steps = 0; bone >= 0 && bone < get_bone_count() && steps < bones.size(); ++steps) {
		if (bone == p_ancestor) {
			return true;
		}
		bone = bones[bone].parent;
	}
	return false;
}

// Puts every bone into process_order exactly once, with its parent before it, unless they form a
// circle. Then the circle is reported, and its bones are still placed so that they get a pose.
void Skeleton::_update_process_order() {
	if (!process_order_dirty) {
		return;
	}
	process_order_dirty = false;
	const int count = get_bone_count();
	process_order.clear();
	process_order.reserve(count);
	enum : uint8_t { WAITING, ON_THE_WAY, PLACED };
	LocalVector<uint8_t> states;
	states.resize(count);
	for (int i = 0; i < count; ++i) {
		states[i] = WAITING;
		// The missing parent is replaced for good: adding a bone with that index later doesn't
		// bring the link back.
		if (bones[i].parent >= count) {
			PRINT_ERROR("Bone " + itos(i) + " has invalid parent: " + itos(bones[i].parent));
			bones[i].parent = -1;
		}
	}
	// From each bone up to the first one that has its place, then back down.
	LocalVector<int> way;
	bool is_cyclic = false;
	// With the parents 2, -1, 1 for the bones 0, 1, 2, the first round goes up 0, 2, 1 and places
	// 1, 2, 0. The later rounds find their bones placed and add nothing, so the whole takes time
	// in proportion to the bone count.
	for (int i = 0; i < count; ++i) {
		int bone = i;
		for (; bone >= 0 && states[bone] == WAITING; bone = bones[bone].parent) {
			states[bone] = ON_THE_WAY;
			way.push_back(bone);
		}
		// Earlier ways are PLACED by now, so meeting ON_THE_WAY means that this way ran into
		// itself.
		is_cyclic = is_cyclic || (bone >= 0 && states[bone] == ON_THE_WAY);
		for (uint32_t k = way.size(); k-- > 0;) {
			states[way[k]] = PLACED;
			process_order.push_back(way[k]);
		}
		way.clear();
	}
	if (is_cyclic) {
		PRINT_ERROR("Skeleton parenthood graph is cyclic");
	}
}

// Multiplies from the bone up to its root, each parent on the left. With rests that only move, by
// 1 at the bone and by 2 at its parent, the result is a move by 3. Callers check p_bone; the
// parents are checked on the way.
template <typename F>
Transform Skeleton::_accumulate(int p_bone, F p_get_transform) const {
	Transform transform = p_get_transform(bones[p_bone]);
	int bone = bones[p_bone].parent;
	// Bones in a circle have no root.
	for (uint32_t steps = 1; bone >= 0 && bone < get_bone_count() && steps < bones.size(); ++steps) {
		transform = p_get_transform(bones[bone]) * transform;
		bone = bones[bone].parent;
	}
	return transform;
}

void Skeleton::unparent_bone_and_rest(int p_bone) {
	FAIL_INDEX(p_bone, bones.size());
	_update_process_order();
	// The product has to be taken while the parent is still set; afterwards it would be the bone's
	// own rest alone.
	bones[p_bone].rest = _accumulate(p_bone, [](const Bone &p_from) { return p_from.rest; });
	bones[p_bone].parent = -1;
	process_order_dirty = true;
	_schedule_update();
}

void Skeleton::localize_rests() {
	_update_process_order();
	// Children come before their parents here, because a child needs its parent's rest still
	// relative to the skeleton. For a chain resting at 2, 3 and 5, this gives 5 - 3 = 2, then 3 -
	// 2 = 1. From the root on, the last would be 5 - 1 = 4.
	for (int i = get_bone_count() - 1; i >= 0; --i) {
		const int bone = process_order[i];
		if (bones[bone].parent >= 0) {
			set_bone_rest(bone, bones[bones[bone].parent].rest.affine_inverse() * bones[bone].rest);
		}
	}
}

// What poses them.

void Skeleton::set_bone_rest(int p_bone, const Transform &p_rest) {
	FAIL_INDEX(p_bone, bones.size());
	bones[p_bone].rest = p_rest;
	_schedule_update();
}

Transform Skeleton::get_bone_rest(int p_bone) const {
	FAIL_INDEX_V(p_bone, bones.size(), Transform());
	return bones[p_bone].rest;
}

void Skeleton::set_bone_disable_rest(int p_bone, bool p_disable) {
	FAIL_INDEX(p_bone, bones.size());
	bones[p_bone].rest_disabled = p_disable;
}

bool Skeleton::is_bone_rest_disabled(int p_bone) const {
	FAIL_INDEX_V(p_bone, bones.size(), false);
	return bones[p_bone].rest_disabled;
}

void Skeleton::set_bone_enabled(int p_bone, bool p_enabled) {
	FAIL_INDEX(p_bone, bones.size());
	bones[p_bone].enabled = p_enabled;
	_schedule_update();
}

bool Skeleton::is_bone_enabled(int p_bone) const {
	FAIL_INDEX_V(p_bone, bones.size(), false);
	return bones[p_bone].enabled;
}

void Skeleton::set_bone_pose(int p_bone, const Transform &p_pose) {
	FAIL_INDEX(p_bone, bones.size());
	bones[p_bone].pose = p_pose;
	if (is_inside_tree()) {
		_schedule_update();
	}
}

Transform Skeleton::get_bone_pose(int p_bone) const {
	FAIL_INDEX_V(p_bone, bones.size(), Transform());
	return bones[p_bone].pose;
}

void Skeleton::set_bone_custom_pose(int p_bone, const Transform &p_custom_pose) {
	FAIL_INDEX(p_bone, bones.size());
	bones[p_bone].custom_pose = p_custom_pose;
	// An identity transform switches the custom pose off, which saves a multiplication in
	// _get_posed() and changes nothing in the result.
	bones[p_bone].custom_pose_enabled = p_custom_pose != Transform();
	_schedule_update();
}

Transform Skeleton::get_bone_custom_pose(int p_bone) const {
	FAIL_INDEX_V(p_bone, bones.size(), Transform());
	return bones[p_bone].custom_pose;
}

void Skeleton::set_bone_global_pose_override(int p_bone, const Transform &p_pose, float p_amount, bool p_persistent) {
	FAIL_INDEX(p_bone, bones.size());
	bones[p_bone].override_pose = p_pose;
	bones[p_bone].override_amount = p_amount;
	bones[p_bone].override_resets = !p_persistent;
	_schedule_update();
}

void Skeleton::clear_bones_global_pose_override() {
	for (Bone &bone : bones) {
		bone.override_amount = 0;
		bone.override_resets = true;
	}
	_schedule_update();
}

// Global poses.

void Skeleton::_schedule_update() {
	// Code run by moving nodes may call setters in the middle of an update. They store their
	// values but ask for no further update.
	if (updating) {
		return;
	}
	// Set even where nothing gets queued below, so that _update_if_pending() still knows that the
	// poses are old.
	update_pending = true;
	if (telling && is_inside_tree()) {
		// Who poses the bones whenever they were posed gets the next update in the next frame; the queue would never end.
		set_process_internal(true);
	} else if (!update_queued && (is_inside_tree() || Thread::is_main_thread())) {
		// Another thread works alone on what it puts together outside the tree.
		update_queued = true;
		MessageQueue::get_singleton()->push_notification(get_instance_id(), NOTIFICATION_UPDATE_SKELETON);
	}
}

void Skeleton::_update_if_pending() const {
	// What asks in the middle of an update gets what is there.
	if (!update_pending || updating) {
		return;
	}
	Skeleton *self = const_cast<Skeleton *>(this);
	const ObjectGuard guard(self);
	// The handler clears update_queued as if the queued message had arrived. That message is still
	// waiting, and without the old value the next change would push a second one.
	const bool was_queued = update_queued;
	self->notification(NOTIFICATION_UPDATE_SKELETON);
	if (guard) {
		// That wasn't the one in the queue.
		self->update_queued = was_queued;
	}
}

// Multiplies parent, rest, custom pose and pose, in this order from the left. With a parent at x =
// 3, a rest of x = 1 and a pose of y = 2, all without rotation, the bone is at (4, 2, 0). A
// disabled bone keeps its rest and leaves out both poses.
Transform Skeleton::_get_posed(const Bone &p_bone) const {
	// From here on the override replaces the result entirely, parent included.
	if (p_bone.override_amount >= 0.999) {
		return p_bone.override_pose;
	}
	const Transform *parent = p_bone.parent >= 0 && p_bone.parent < get_bone_count() ? &bones[p_bone.parent].global_pose : nullptr;
	Transform posed;
	if (p_bone.enabled) {
		posed = p_bone.custom_pose_enabled ? p_bone.custom_pose * p_bone.pose : p_bone.pose;
		if (!p_bone.rest_disabled) {
			posed = p_bone.rest * posed;
		}
	} else if (!p_bone.rest_disabled) {
		posed = p_bone.rest;
	}
	if (parent) {
		posed = *parent * posed;
	}
	// The override is relative to the skeleton, so it is mixed in after the parent. An amount of
	// 0.5 between x = 4 and an override at x = 6 gives x = 5.
	return p_bone.override_amount >= 0.00001 ? posed.interpolate_with(p_bone.override_pose, p_bone.override_amount) : posed;
}

void Skeleton::_update() {
	const ObjectGuard guard(this);
	updating = true;
	_update_process_order();
	for (uint32_t k = 0; k < process_order.size(); ++k) {
		const uint32_t index = process_order[k];
		// Nodes that move may run code that changes the bones.
		if (index >= bones.size()) {
			continue;
		}
		Bone &bone = bones[index];
		bone.global_pose = _get_posed(bone);
		// Reset after the pose was worked out, so an override that isn't persistent counts in
		// exactly one update.
		if (bone.override_resets) {
			bone.override_amount = 0;
		}
		// The bones are indexed anew in each round, since set_transform() may run code that adds
		// or clears them and leaves the reference above dangling.
		for (uint32_t i = 0; index < bones.size() && i < bones[index].bound_node_ids.size(); ++i) {
			Object *obj = ObjectDB::get_instance(bones[index].bound_node_ids[i]);
			CONTINUE_IF(!obj);
			Spatial *sp = cast_to<Spatial>(obj);
			CONTINUE_IF(!sp);
			const Transform pose = bones[index].global_pose;
			const PhysicalBone *body = cast_to<PhysicalBone>(sp);
			sp->set_transform(body ? pose * body->get_body_offset() : pose);
			// The skeleton is gone, so not even the updating flag may be written.
			if (!guard) {
				return;
			}
		}
	}
	// Skins come after the loop, when the bones they read have their new poses.
	for (SkinReference *reference : skin_bindings) {
		reference->_refresh();
	}
	// Both flags fall before the signal, so that a handler which poses bones and then asks for a
	// global pose gets a fresh update.
	updating = false;
	update_pending = false;
	_tell_update();
}

void Skeleton::_tell_update() {
	// A handler that asks for a pose can cause an update inside the signal. It brings the poses up
	// to date but doesn't emit again, which would recurse.
	if (telling) {
		return;
	}
	const uint64_t frame = Engine::get_singleton()->get_idle_frames();
	// Stores the current frame and compares the one before it, so the count starts anew with the
	// first update of a frame.
	if (std::exchange(told_frame, frame) != frame) {
		told_in_frame = 0;
	}
	constexpr int MOST_IN_FRAME = 100;
	if (is_inside_tree() && told_in_frame >= MOST_IN_FRAME) {
		// Somebody poses the bones with a deferred call whenever they were posed, and goes on in the next frame.
		set_process_internal(true);
		return;
	}
	++told_in_frame;
	const ObjectGuard guard(this);
	telling = true;
	emit_signal("skeleton_updated");
	if (guard) {
		telling = false;
	}
}

void Skeleton::_notification(int p_what) {
	if (p_what == NOTIFICATION_INTERNAL_PROCESS) {
		// Switched off before the update below, so each request gives one update, and a handler of
		// the signal can switch it on again for the next frame.
		set_process_internal(false);
	} else if (p_what == NOTIFICATION_UPDATE_SKELETON) {
		update_queued = false;
	} else if (p_what == NOTIFICATION_ENTER_TREE) {
		// Poses that came outside the tree wait for this.
		_schedule_update();
	} else if (p_what == NOTIFICATION_POST_ENTER_TREE) {
		// The children are in the tree by now, so their stored paths can be found.
		_bind_waiting();
	}
	if ((p_what == NOTIFICATION_UPDATE_SKELETON || p_what == NOTIFICATION_INTERNAL_PROCESS) && !updating) {
		_update();
	}
}

Transform Skeleton::get_bone_global_pose(int p_bone) const {
	FAIL_INDEX_V(p_bone, bones.size(), Transform());
	const ObjectGuard guard(const_cast<Skeleton *>(this));
	_update_if_pending();
	// The update may have freed the skeleton or cleared bones, so the index checked above is
	// checked again. The answer is then an identity transform.
	return guard && p_bone < get_bone_count() ? bones[p_bone].global_pose : Transform();
}

Transform Skeleton::hvk_get_bone_global_rest_pose(int p_bone) const {
	FAIL_INDEX_V(p_bone, bones.size(), Transform());
	const ObjectGuard guard(const_cast<Skeleton *>(this));
	_update_if_pending();
	if (!guard || p_bone >= get_bone_count()) {
		return Transform();
	}
	// Disabled rests count here too: the flag matters only in _get_posed().
	return _accumulate(p_bone, [](const Bone &p_from) { return p_from.rest; });
}

Transform Skeleton::hvk_get_bone_origin_global_pose(int p_bone) const {
	FAIL_INDEX_V(p_bone, bones.size(), Transform());
	const ObjectGuard guard(const_cast<Skeleton *>(this));
	_update_if_pending();
	if (!guard || p_bone >= get_bone_count()) {
		return Transform();
	}
	// Takes rest and pose of each bone whether or not the bone is enabled or its rest disabled.
	return _accumulate(p_bone, [](const Bone &p_from) { return p_from.rest * p_from.pose; });
}

// Each bone multiplies its parent's finished product by its own transform, so a long chain isn't
// walked again for each of its bones. The results are indexed by bone, not by place in
// process_order. Unlike the questions for one bone, this doesn't update the poses and so runs no
// code of others.
template <typename F>
void Skeleton::_accumulate_all(LocalVector<Transform> &r_poses, F p_get_transform) {
	_update_process_order();
	r_poses.clear();
	r_poses.resize(bones.size());
	for (int bone : process_order) {
		const int parent = bones[bone].parent;
		const Transform transform = p_get_transform(bones[bone]);
		r_poses[bone] = parent >= 0 ? r_poses[parent] * transform : transform;
	}
}

void Skeleton::get_global_rest_poses(LocalVector<Transform> &r_poses) {
	_accumulate_all(r_poses, [](const Bone &p_from) { return p_from.rest; });
}

void Skeleton::get_origin_global_poses(LocalVector<Transform> &r_poses) {
	_accumulate_all(r_poses, [](const Bone &p_from) { return p_from.rest * p_from.pose; });
}

// What follows them.

void Skeleton::bind_child_node_to_bone(int p_bone, Node *p_node) {
	FAIL_NULL(p_node);
	FAIL_INDEX(p_bone, bones.size());
	LocalVector<ObjectID> &ids = bones[p_bone].bound_node_ids;
	// Ids are kept in place of pointers, so a freed node is found missing instead of being used.
	// Binding twice has no further effect. The node moves with the next update, which this doesn't
	// ask for.
	if (ids.find(p_node->get_instance_id()) < 0) {
		ids.push_back(p_node->get_instance_id());
	}
}

void Skeleton::unbind_child_node_from_bone(int p_bone, Node *p_node) {
	FAIL_NULL(p_node);
	FAIL_INDEX(p_bone, bones.size());
	bones[p_bone].bound_node_ids.erase(p_node->get_instance_id());
}

Array Skeleton::get_bound_child_nodes_to_bone(int p_bone) const {
	FAIL_INDEX_V(p_bone, bones.size(), Array());
	Array nodes;
	for (ObjectID id : bones[p_bone].bound_node_ids) {
		Object *obj = ObjectDB::get_instance(id);
		CONTINUE_IF(!obj);
		nodes.push_back(cast_to<Node>(obj));
	}
	return nodes;
}

Ref<Skin> Skeleton::_make_default_skin() {
	LocalVector<Transform> rests;
	get_global_rest_poses(rests);
	Ref<Skin> skin;
	skin.instance();
	skin->set_bind_count(get_bone_count());
	for (int i = 0; i < get_bone_count(); ++i) {
		skin->set_bind_bone(i, i);
		// The inverse cancels the global rest, so a mesh at rest keeps its shape. With a rest at x
		// = 3, a vertex at 3 goes to 0 and back to 3; once the bone is at 5, it ends at 5.
		skin->set_bind_pose(i, rests[i].affine_inverse());
	}
	return skin;
}

Ref<SkinReference> Skeleton::register_skin(const Ref<Skin> &p_skin) {
	// A skin that is already known gets its existing reference. A null skin matches nothing, so
	// each such call makes a new default skin.
	for (SkinReference *reference : skin_bindings) {
		if (p_skin.is_valid() && reference->skin == p_skin) {
			return Ref<SkinReference>(reference);
		}
	}
	Ref<SkinReference> reference(memnew(SkinReference));
	reference->owner_skeleton = this;
	if (VisualServer *server = VisualServer::get_singleton()) {
		reference->skeleton_rid = server->skeleton_create();
	}
	reference->skin = p_skin.is_valid() ? p_skin : _make_default_skin();
	// The set holds plain pointers and keeps no reference alive; that is up to whoever holds the
	// returned Ref.
	skin_bindings.insert(reference.ptr());
	reference->skin->connect(SceneStringNames::get_singleton()->changed, reference.ptr(), "_skin_changed");
	_schedule_update();
	return reference;
}
