#include "scene/3d/skeletons/skin_reference.h"

#include "core/object/class_db.h"
#include "scene/3d/skeletons/skeleton.h"
#include "servers/visual/visual_server.h"

SkinReference::~SkinReference() {
	if (owner_skeleton) {
		owner_skeleton->skin_bindings.erase(this);
	}
	if (VisualServer *server = VisualServer::get_singleton(); server && skeleton_rid.is_valid()) {
		server->free(skeleton_rid);
	}
}

void SkinReference::_skin_changed() {
	seen_version = 0;
	if (owner_skeleton) {
		owner_skeleton->_schedule_update();
	}
}

uint32_t SkinReference::_find_bone(int p_bind) const {
	const String name = skin->get_bind_name(p_bind);
	const int index = skin->get_bind_bone(p_bind);
	const int bone_count = owner_skeleton->get_bone_count();
	if (!name.empty()) {
		const int bone = owner_skeleton->find_bone(name);
		if (bone >= 0) {
			return bone;
		}
		PRINT_ERROR("Skin bind #" + itos(p_bind) + " contains named bind '" + name + "' but Skeleton has no bone by that name.");
	} else if (index >= bone_count) {
		PRINT_ERROR("Skin bind #" + itos(p_bind) + " contains bone index bind: " + itos(index) +
				" , which is greater than the skeleton bone count: " + itos(bone_count) + ".");
	} else if (index >= 0) {
		return index;
	} else {
		PRINT_ERROR("Skin bind #" + itos(p_bind) + " does not contain a name nor a bone index.");
	}
	return 0;
}

void SkinReference::_refresh() {
	VisualServer *server = VisualServer::get_singleton();
	if (!server) {
		return;
	}
	const uint32_t bind_count = skin->get_bind_count();
	const bool is_resized = bind_count != bind_bone_indices.size();
	if (is_resized) {
		server->skeleton_allocate(skeleton_rid, bind_count, false);
		bind_bone_indices.resize(bind_count);
		sent_transforms.resize(bind_count);
	}
	const bool is_new = is_resized || seen_version != owner_skeleton->bone_set_version;
	if (is_new) {
		for (uint32_t i = 0; i < bind_count; ++i) {
			bind_bone_indices[i] = _find_bone(i);
		}
		seen_version = owner_skeleton->bone_set_version;
	}
	const uint32_t len = owner_skeleton->get_bone_count();
	for (uint32_t i = 0; i < bind_count; ++i) {
		const uint32_t bone_index = bind_bone_indices[i];
		CONTINUE_IF(bone_index >= (uint32_t)len);
		const Transform transform = owner_skeleton->bones[bone_index].global_pose * skin->get_bind_pose(i);
		if (is_new || transform != sent_transforms[i]) {
			sent_transforms[i] = transform;
			server->skeleton_bone_set_transform(skeleton_rid, i, transform);
		}
	}
}

void SkinReference::_bind_methods() {
	ClassDB::bind_method({ "_skin_changed" }, &SkinReference::_skin_changed);
	ClassDB::bind_method({ "get_skeleton" }, &SkinReference::get_skeleton);
	ClassDB::bind_method({ "get_skin" }, &SkinReference::get_skin);
}
