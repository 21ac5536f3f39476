/*
 * Keeps the poses of skeletons as rows of floats, in the shape of a texture, to be written and
 * read bone by bone. skeleton_allocate comes first: it sets the bone count and whether the
 * skeleton is 2D, and the calls for bones check their index and kind against both. What changes
 * texture_data then queues the skeleton in dirty_skeletons, while the getters build a transform
 * from the same rows and change nothing.
 */
#include "servers/visual/rasterizer/rasterizer_storage_memory.h"

using Skeleton = RasterizerStorageMemory::Skeleton;
static constexpr int ROW_SIZE = Skeleton::ROW_SIZE;
static constexpr int MAX_BONES = 1 << 20;

RID RasterizerStorageMemory::skeleton_create() { return skeleton_owner.make_rid(memnew(Skeleton)); }

void RasterizerStorageMemory::skeleton_allocate(const RID &p_skeleton, int p_bones, bool p_is_2d_skeleton) {
	Skeleton *skeleton = skeleton_owner.getornull(p_skeleton);
	FAIL_IF(!skeleton);
	FAIL_IF(p_bones < 0 || p_bones > MAX_BONES);
	// The same count and kind again keeps the poses as they are; it doesn't bring the bones back
	// to rest.
	if (skeleton->size == p_bones && skeleton->use_2d == p_is_2d_skeleton) {
		return;
	}
	skeleton->size = p_bones;
	skeleton->use_2d = p_is_2d_skeleton;
	skeleton->texture_data.clear();
	// Room is made for whole groups of 256 bones: 300 bones give (300 + 255) / 256 = 2 groups, and
	// 0 bones give none. The fill below therefore covers spare bones, too.
	FAIL_IF(skeleton->texture_data.resize((int64_t(p_bones) + 255) / 256 * ROW_SIZE * skeleton->get_row_count()) != OK);
	// Each one rests until it is moved.
	float *data = skeleton->texture_data.ptrw();
	std::fill_n(data, skeleton->texture_data.size(), 0.0f);
	for (int bone = 0; bone < p_bones; ++bone) {
		for (int row = 0; row < skeleton->get_row_count(); ++row) {
			// Rows of one bone lie ROW_SIZE floats apart. The ones land on the diagonal, row 0 in
			// column 0 and row 1 in column 1, which with zeros elsewhere makes an identity without
			// an offset.
			data[skeleton->get_offset(bone) + row * ROW_SIZE + row] = 1;
		}
	}
	_queue(dirty_skeletons, skeleton);
}

int RasterizerStorageMemory::skeleton_get_bone_count(const RID &p_skeleton) const {
	const Skeleton *skeleton = skeleton_owner.getornull(p_skeleton);
	FAIL_IF_V(!skeleton, 0);
	return skeleton->size;
}

void RasterizerStorageMemory::skeleton_bone_set_transform(const RID &p_skeleton, int p_bone, const Transform &p_transform) {
	Skeleton *skeleton = skeleton_owner.getornull(p_skeleton);
	FAIL_IF(!skeleton);
	FAIL_INDEX(p_bone, skeleton->size);
	// This call writes three rows and the 2D one writes two, so the kinds must not be mixed.
	FAIL_IF(skeleton->use_2d);
	float *texel = skeleton->texture_data.ptrw() + skeleton->get_offset(p_bone);
	for (int row = 0; row < 3; ++row, texel += ROW_SIZE) {
		const Vector3 &axes = p_transform.basis.elements[row];
		texel[0] = axes.x;
		texel[1] = axes.y;
		texel[2] = axes.z;
		texel[3] = p_transform.origin[row];
	}
	_queue(dirty_skeletons, skeleton);
}

Transform RasterizerStorageMemory::skeleton_bone_get_transform(const RID &p_skeleton, int p_bone) const {
	const Skeleton *skeleton = skeleton_owner.getornull(p_skeleton);
	FAIL_IF_V(!skeleton, Transform());
	FAIL_INDEX_V(p_bone, skeleton->size, Transform());
	FAIL_IF_V(skeleton->use_2d, Transform());
	return skeleton->get_transform(p_bone);
}

// Takes the index unchecked, so callers have to check it as skeleton_bone_get_transform does. Rows
// that the skeleton doesn't store stay as a new Transform has them.
Transform Skeleton::get_transform(int p_bone) const {
	Transform transform;
	const float *texel = texture_data.ptr() + get_offset(p_bone);
	for (int row = 0; row < get_row_count(); ++row, texel += ROW_SIZE) {
		transform.basis.elements[row] = Vector3(texel[0], texel[1], texel[2]);
		transform.origin[row] = texel[3];
	}
	return transform;
}

void RasterizerStorageMemory::skeleton_bone_set_transform_2d(const RID &p_skeleton, int p_bone, const Transform2D &p_transform) {
	Skeleton *skeleton = skeleton_owner.getornull(p_skeleton);
	FAIL_IF(!skeleton);
	FAIL_INDEX(p_bone, skeleton->size);
	FAIL_IF(!skeleton->use_2d);
	float *texel = skeleton->texture_data.ptrw() + skeleton->get_offset(p_bone);
	// Transform2D is indexed by column, while a row here holds one coordinate: with an origin of
	// (5, 7), row 0 ends in 5 and row 1 in 7. The third column stays 0.
	for (int row = 0; row < 2; ++row, texel += ROW_SIZE) {
		texel[0] = p_transform[0][row];
		texel[1] = p_transform[1][row];
		texel[2] = 0;
		texel[3] = p_transform[2][row];
	}
	_queue(dirty_skeletons, skeleton);
}

Transform2D RasterizerStorageMemory::skeleton_bone_get_transform_2d(const RID &p_skeleton, int p_bone) const {
	const Skeleton *skeleton = skeleton_owner.getornull(p_skeleton);
	FAIL_IF_V(!skeleton, Transform2D());
	FAIL_INDEX_V(p_bone, skeleton->size, Transform2D());
	FAIL_IF_V(!skeleton->use_2d, Transform2D());
	const float *x = skeleton->texture_data.ptr() + skeleton->get_offset(p_bone);
	const float *y = x + ROW_SIZE;
	// The constructor wants column by column, which turns the stored rows back. x[2] and y[2] are
	// the zeros of the setter and are passed over.
	return Transform2D(x[0], y[0], x[1], y[1], x[3], y[3]);
}

void RasterizerStorageMemory::skeleton_set_base_transform_2d(const RID &p_skeleton, const Transform2D &p_base_transform) {
	Skeleton *skeleton = skeleton_owner.getornull(p_skeleton);
	FAIL_IF(!skeleton);
	FAIL_IF(!skeleton->use_2d);
	// Kept beside the bones and not in texture_data, so nothing is queued, and skeleton_allocate
	// leaves it alone.
	skeleton->base_transform_2d = p_base_transform;
}

Transform2D RasterizerStorageMemory::skeleton_get_base_transform_2d(const RID &p_skeleton) const {
	const Skeleton *skeleton = skeleton_owner.getornull(p_skeleton);
	FAIL_IF_V(!skeleton, Transform2D());
	return skeleton->base_transform_2d;
}

void RasterizerStorageMemory::instance_add_skeleton(const RID &p_skeleton, InstanceBase *p_instance) {
	Skeleton *skeleton = skeleton_owner.getornull(p_skeleton);
	FAIL_IF(!skeleton);
	// The bare pointer stays listed until instance_remove_skeleton takes it out.
	skeleton->instances.insert(p_instance);
}

void RasterizerStorageMemory::instance_remove_skeleton(const RID &p_skeleton, InstanceBase *p_instance) {
	Skeleton *skeleton = skeleton_owner.getornull(p_skeleton);
	FAIL_IF(!skeleton);
	skeleton->instances.erase(p_instance);
}
