#include "scene/3d/physics/physical_bone.h"
#include "scene/3d/skeletons/skeleton.h"

void Skeleton::bind_physical_bone_to_bone(int p_bone, PhysicalBone *p_physical_bone) {
	FAIL_INDEX(p_bone, bones.size());
	FAIL_IF(get_physical_bone(p_bone));
	FAIL_IF(!p_physical_bone);
	bones[p_bone].physical_bone_id = p_physical_bone->get_instance_id();
	_tell_physical_bones();
}

void Skeleton::unbind_physical_bone_from_bone(int p_bone) {
	FAIL_INDEX(p_bone, bones.size());
	bones[p_bone].physical_bone_id = 0;
	_tell_physical_bones();
}

PhysicalBone *Skeleton::get_physical_bone(int p_bone) const {
	FAIL_INDEX_V(p_bone, bones.size(), nullptr);
	return cast_to<PhysicalBone>(ObjectDB::get_instance(bones[p_bone].physical_bone_id));
}

PhysicalBone *Skeleton::get_physical_bone_parent(int p_bone) const {
	FAIL_INDEX_V(p_bone, bones.size(), nullptr);
	int bone = bones[p_bone].parent;
	// Scenes may hold parents that don't exist, or run in circles.
	for (uint32_t steps = 0; bone >= 0 && bone < get_bone_count() && steps < bones.size(); ++steps) {
		if (PhysicalBone *physical_bone = get_physical_bone(bone)) {
			return physical_bone;
		}
		bone = bones[bone].parent;
	}
	return nullptr;
}

void Skeleton::_tell_physical_bones() {
	for (int i = 0; i < get_bone_count(); ++i) {
		if (PhysicalBone *physical_bone = get_physical_bone(i)) {
			physical_bone->physical_parent_changed();
		}
	}
}

// Children before their parents, the last first. By their ids, as they may go while the first are told.
template <typename T>
static void find_below(Node *p_node, LocalVector<ObjectID> &r_ids) {
	for (int i = p_node->get_child_count(); i-- > 0;) {
		find_below<T>(p_node->get_child(i), r_ids);
	}
	if (Object::cast_to<T>(p_node)) {
		r_ids.push_back(p_node->get_instance_id());
	}
}

template <typename T, typename F>
static void for_each_below(Node *p_node, F p_function) {
	LocalVector<ObjectID> ids;
	find_below<T>(p_node, ids);
	for (const ObjectID id : ids) {
		if (T *object = Object::cast_to<T>(ObjectDB::get_instance(id))) {
			p_function(object);
		}
	}
}

void Skeleton::physical_bones_start_simulation(const Array &p_bones) {
	LocalVector<int> roots;
	if (p_bones.empty()) {
		roots.push_back(0);
	}
	for (int i = 0; i < p_bones.size(); ++i) {
		const int bone = p_bones[i].get_type() == Variant::STRING ? find_bone(p_bones[i]) : -1;
		if (bone != -1) {
			roots.push_back(bone);
		}
	}
	for_each_below<PhysicalBone>(this, [&](PhysicalBone *p_bone) {
		bool is_selected = false;
		const int id = p_bone->get_bone_id();
		for (const int root : roots) {
			is_selected |= id == root || (id != -1 && is_bone_ancestor_of(id, root));
		}
		p_bone->set_simulate_physics(true);
		p_bone->set_static_body(!is_selected);
	});
}

void Skeleton::physical_bones_stop_simulation() {
	for_each_below<PhysicalBone>(this, [](PhysicalBone *p_bone) {
		p_bone->set_simulate_physics(false);
		p_bone->set_static_body(false);
	});
}

void Skeleton::physical_bones_add_collision_exception(const RID &p_exception) {
	for_each_below<CollisionObject>(this, [&](const CollisionObject *p_object) {
		PhysicsServer::get_singleton()->body_add_collision_exception(p_object->get_rid(), p_exception);
	});
}

void Skeleton::physical_bones_remove_collision_exception(const RID &p_exception) {
	for_each_below<CollisionObject>(this, [&](const CollisionObject *p_object) {
		PhysicsServer::get_singleton()->body_remove_collision_exception(p_object->get_rid(), p_exception);
	});
}
