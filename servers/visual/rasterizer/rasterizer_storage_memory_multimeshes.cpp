/*
 * Stores the copies of a multimesh as one flat float array, where each copy takes a stride of
 * transform, then colour, then custom data. multimesh_allocate chooses the formats and fills in
 * defaults, and has to run before any copy can be set, since indices are checked against its size.
 * Setters write straight into the array and then call _multimesh_changed, which marks the bounds
 * as outdated and queues the multimesh. The bounds are worked out again only when
 * multimesh_get_aabb is next asked for them.
 */
#include "servers/visual/rasterizer/rasterizer_storage_memory.h"
#include "servers/visual/rasterizer/storage_accessors.h"

#include <cstring>

RID RasterizerStorageMemory::multimesh_create() { return multimesh_owner.make_rid(memnew(MultiMesh)); }

// Gives the floats a colour or custom data takes: none, one holding four packed bytes, or four.
// The format indexes the table directly, so multimesh_allocate checks it beforehand.
static int _get_color_floats(int p_format) {
	constexpr int FLOATS[] = { 0, 1, 4 };
	return FLOATS[p_format];
}

// Eight bits take the room of a single number.
static void _write_color(const Color &p_color, int p_floats, float *r_data) {
	// p_floats has to be 1 or 4. With 0 the packed bytes would still be written, over whatever
	// comes next, so callers rule out that format first.
	const float components[] = { p_color.r, p_color.g, p_color.b, p_color.a };
	if (p_floats == 4) {
		memcpy(r_data, components, sizeof(components));
		return;
	}
	uint8_t bytes[4];
	for (int i = 0; i < 4; ++i) {
		// What is no number becomes 0.
		bytes[i] = components[i] > 0 ? uint8_t(MIN(double(components[i]) * 255, 255.0)) : 0;
	}
	// The bytes are copied into the float's memory as they are, red first, so the slot has no
	// meaning as a number. The fraction was cut off before: 0.5 becomes 127, and anything from 1
	// up becomes 255.
	memcpy(r_data, bytes, sizeof(bytes));
}

static Color _read_color(const float *p_data, int p_floats) {
	if (p_floats == 4) {
		return Color(p_data[0], p_data[1], p_data[2], p_data[3]);
	}
	// Packed values come back only roughly: 0.5 was stored as 127 and is read as about 0.498.
	uint8_t bytes[4];
	memcpy(bytes, p_data, sizeof(bytes));
	return Color(bytes[0] / 255.0f, bytes[1] / 255.0f, bytes[2] / 255.0f, bytes[3] / 255.0f);
}

// Each row holds three numbers of the basis and then one of the origin, so an origin of (5, 6, 7)
// lands in floats 3, 7 and 11.
static void _write_transform(const Transform &p_transform, float *r_data) {
	for (int row = 0; row < 3; ++row, r_data += 4) {
		const Vector3 &axes = p_transform.basis.elements[row];
		r_data[0] = axes.x;
		r_data[1] = axes.y;
		r_data[2] = axes.z;
		r_data[3] = p_transform.origin[row];
	}
}

// With two rows, as 2D copies have, the third keeps its identity default, so 2D data can be used
// as a 3D transform lying in the plane.
static Transform _read_transform(const float *p_data, int p_rows) {
	Transform transform;
	for (int row = 0; row < p_rows; ++row, p_data += 4) {
		transform.basis.elements[row] = Vector3(p_data[0], p_data[1], p_data[2]);
		transform.origin[row] = p_data[3];
	}
	return transform;
}

// Transform2D is indexed by column, so the axes are turned into rows here. The zero fills the
// place of the z axis, which keeps the rows laid out as in 3D: a plain move by (10, 20) gives 1,
// 0, 0, 10 and 0, 1, 0, 20.
static void _write_transform_2d(const Transform2D &p_transform, float *r_data) {
	for (int row = 0; row < 2; ++row, r_data += 4) {
		r_data[0] = p_transform[0][row];
		r_data[1] = p_transform[1][row];
		r_data[2] = 0;
		r_data[3] = p_transform[2][row];
	}
}

void RasterizerStorageMemory::multimesh_allocate(const RID &p_multimesh, int p_instances,
		VisualServer::MultimeshTransformFormat p_transform_format, VisualServer::MultimeshColorFormat p_color_format,
		VisualServer::MultimeshCustomDataFormat p_custom_data_format) {
	MultiMesh *multimesh = multimesh_owner.getornull(p_multimesh);
	FAIL_IF(!multimesh);
	FAIL_IF(p_instances < 0);
	// Each takes up to 80 bytes, which a wrong number must not multiply without end.
	constexpr int MAX_INSTANCES = 1 << 22;
	// The largest layout has 12 + 4 + 4 = 20 floats, so the limit of 4194304 copies also keeps
	// stride times count, 83886080, well within an int.
	FAIL_IF(p_instances > MAX_INSTANCES, "A multimesh can't have more than " + itos(MAX_INSTANCES) + " instances.");
	FAIL_INDEX(p_transform_format, 2);
	FAIL_INDEX(p_color_format, 3);
	FAIL_INDEX(p_custom_data_format, 3);
	// Asking for the same layout again keeps the copies as they are; they aren't reset to the
	// defaults.
	if (multimesh->size == p_instances && multimesh->transform_format == p_transform_format && multimesh->color_format == p_color_format &&
			multimesh->custom_data_format == p_custom_data_format) {
		return;
	}
	multimesh->transform_format = p_transform_format;
	multimesh->color_format = p_color_format;
	multimesh->custom_data_format = p_custom_data_format;
	multimesh->transform_floats = p_transform_format == VisualServer::MULTIMESH_TRANSFORM_2D ? 8 : 12;
	multimesh->color_floats = _get_color_floats(p_color_format);
	multimesh->custom_data_floats = _get_color_floats(p_custom_data_format);
	// The stride depends on the three float counts, so it is read only after they are set.
	const int stride = multimesh->get_stride();
	// The size stays 0 until the memory is there. If resizing fails, index checks then refuse
	// every copy instead of letting setters write past the array.
	multimesh->size = 0;
	multimesh->data.clear();
	FAIL_IF(multimesh->data.resize(stride * p_instances) != OK);
	multimesh->size = p_instances;

	// Everything at the origin and white.
	float *data = multimesh->data.ptrw();
	for (int i = 0; i < p_instances; ++i, data += stride) {
		memset(data, 0, stride * sizeof(float));
		for (int row = 0; row < multimesh->transform_floats / 4; ++row) {
			// Rows are four floats apart and the diagonal moves one further in each, so the ones
			// go to 0, 5 and 10, or just 0 and 5 in 2D.
			data[row * 5] = 1;
		}
		if (multimesh->color_floats > 0) {
			_write_color(Color(1, 1, 1, 1), multimesh->color_floats, data + multimesh->transform_floats);
		}
	}
	_multimesh_changed(multimesh);
}

// A negative determinant means that a copy is turned inside out, as by a scale of -1 on one axis.
// Flips on two axes cancel out and don't count. One such copy is enough to end the search.
bool RasterizerStorageMemory::_has_mirrored_copies(const MultiMesh &p_multimesh) {
	const float *data = p_multimesh.data.ptr();
	for (int i = 0; i < p_multimesh.size; ++i, data += p_multimesh.get_stride()) {
		if (_read_transform(data, p_multimesh.transform_floats / 4).basis.determinant() < 0) {
			return true;
		}
	}
	return false;
}

// multimesh_set_mesh passes false for p_data because it changes no floats. Or-ing keeps an earlier
// change of data marked until it is dealt with.
void RasterizerStorageMemory::_multimesh_changed(MultiMesh *p_multimesh, bool p_data) {
	p_multimesh->dirty_aabb = true;
	p_multimesh->dirty_data |= p_data;
	_queue(dirty_multimeshes, p_multimesh);
}

void RasterizerStorageMemory::multimesh_set_mesh(const RID &p_multimesh, const RID &p_mesh) {
	MultiMesh *multimesh = multimesh_owner.getornull(p_multimesh);
	FAIL_IF(!multimesh);
	// The old mesh may have been freed since, so it is looked up again. Leaving its set stops its
	// changes from reaching this multimesh.
	if (mesh_owner.owns(multimesh->mesh)) {
		mesh_owner.getornull(multimesh->mesh)->multimeshes.erase(p_multimesh);
	}
	multimesh->mesh = p_mesh;
	// An empty RID just detaches the multimesh. Setting the same mesh again takes it out of the
	// set and puts it back.
	if (Mesh *mesh = mesh_owner.getornull(p_mesh)) {
		mesh->multimeshes.insert(p_multimesh);
	}
	_multimesh_changed(multimesh, false);
}

void RasterizerStorageMemory::multimesh_instance_set_transform(const RID &p_multimesh, int p_index, const Transform &p_transform) {
	MultiMesh *multimesh = multimesh_owner.getornull(p_multimesh);
	FAIL_IF(!multimesh);
	FAIL_INDEX(p_index, multimesh->size);
	// A 3D transform writes 12 floats, but a 2D copy has room for 8, so the rest would run into
	// its colour or the next copy.
	FAIL_IF(multimesh->transform_format == VisualServer::MULTIMESH_TRANSFORM_2D);
	_write_transform(p_transform, multimesh->data.ptrw() + multimesh->get_stride() * p_index);
	_multimesh_changed(multimesh);
}

void RasterizerStorageMemory::multimesh_instance_set_transform_2d(const RID &p_multimesh, int p_index, const Transform2D &p_transform) {
	MultiMesh *multimesh = multimesh_owner.getornull(p_multimesh);
	FAIL_IF(!multimesh);
	FAIL_INDEX(p_index, multimesh->size);
	FAIL_IF(multimesh->transform_format == VisualServer::MULTIMESH_TRANSFORM_3D);
	_write_transform_2d(p_transform, multimesh->data.ptrw() + multimesh->get_stride() * p_index);
	_multimesh_changed(multimesh);
}

void RasterizerStorageMemory::multimesh_instance_set_color(const RID &p_multimesh, int p_index, const Color &p_color) {
	MultiMesh *multimesh = multimesh_owner.getornull(p_multimesh);
	FAIL_IF(!multimesh);
	FAIL_INDEX(p_index, multimesh->size);
	FAIL_IF(multimesh->color_format == VisualServer::MULTIMESH_COLOR_NONE);
	float *data = multimesh->data.ptrw() + multimesh->get_stride() * p_index + multimesh->transform_floats;
	_write_color(p_color, multimesh->color_floats, data);
	_multimesh_changed(multimesh);
}

void RasterizerStorageMemory::multimesh_instance_set_custom_data(const RID &p_multimesh, int p_index, const Color &p_custom_data) {
	MultiMesh *multimesh = multimesh_owner.getornull(p_multimesh);
	FAIL_IF(!multimesh);
	FAIL_INDEX(p_index, multimesh->size);
	FAIL_IF(multimesh->custom_data_format == VisualServer::MULTIMESH_CUSTOM_DATA_NONE);
	// Custom data is found by counting back from the end of the copy, whatever the colour takes.
	// With 12 + 1 + 4 = 17 floats, copy 2 has it at 17 * 3 - 4 = 47, which is 34 + 13.
	float *data = multimesh->data.ptrw() + multimesh->get_stride() * (p_index + 1) - multimesh->custom_data_floats;
	_write_color(p_custom_data, multimesh->custom_data_floats, data);
	_multimesh_changed(multimesh);
}

Transform RasterizerStorageMemory::multimesh_instance_get_transform(const RID &p_multimesh, int p_index) const {
	const MultiMesh *multimesh = multimesh_owner.getornull(p_multimesh);
	FAIL_IF_V(!multimesh, Transform());
	FAIL_INDEX_V(p_index, multimesh->size, Transform());
	FAIL_IF_V(multimesh->transform_format == VisualServer::MULTIMESH_TRANSFORM_2D, Transform());
	return _read_transform(multimesh->data.ptr() + multimesh->get_stride() * p_index, 3);
}

Transform2D RasterizerStorageMemory::multimesh_instance_get_transform_2d(const RID &p_multimesh, int p_index) const {
	const MultiMesh *multimesh = multimesh_owner.getornull(p_multimesh);
	FAIL_IF_V(!multimesh, Transform2D());
	FAIL_INDEX_V(p_index, multimesh->size, Transform2D());
	FAIL_IF_V(multimesh->transform_format == VisualServer::MULTIMESH_TRANSFORM_3D, Transform2D());
	// This undoes _write_transform_2d: rows become columns again, and the third float of each row
	// is passed over.
	const float *x = multimesh->data.ptr() + multimesh->get_stride() * p_index;
	const float *y = x + 4;
	return Transform2D(x[0], y[0], x[1], y[1], x[3], y[3]);
}

Color RasterizerStorageMemory::multimesh_instance_get_color(const RID &p_multimesh, int p_index) const {
	const MultiMesh *multimesh = multimesh_owner.getornull(p_multimesh);
	FAIL_IF_V(!multimesh, Color());
	FAIL_INDEX_V(p_index, multimesh->size, Color());
	FAIL_IF_V(multimesh->color_format == VisualServer::MULTIMESH_COLOR_NONE, Color());
	return _read_color(multimesh->data.ptr() + multimesh->get_stride() * p_index + multimesh->transform_floats, multimesh->color_floats);
}

Color RasterizerStorageMemory::multimesh_instance_get_custom_data(const RID &p_multimesh, int p_index) const {
	const MultiMesh *multimesh = multimesh_owner.getornull(p_multimesh);
	FAIL_IF_V(!multimesh, Color());
	FAIL_INDEX_V(p_index, multimesh->size, Color());
	FAIL_IF_V(multimesh->custom_data_format == VisualServer::MULTIMESH_CUSTOM_DATA_NONE, Color());
	return _read_color(
			multimesh->data.ptr() + multimesh->get_stride() * (p_index + 1) - multimesh->custom_data_floats, multimesh->custom_data_floats);
}

void RasterizerStorageMemory::multimesh_set_as_bulk_array(const RID &p_multimesh, const PoolVector<float> &p_array) {
	MultiMesh *multimesh = multimesh_owner.getornull(p_multimesh);
	FAIL_IF(!multimesh);
	FAIL_IF(!multimesh->data.ptr());
	const int dsize = multimesh->data.size();
	// The caller's floats must already have this multimesh's layout, packed colours included: 10
	// copies of 17 floats need exactly 170.
	FAIL_IF(dsize != p_array.size());
	memcpy(multimesh->data.ptrw(), p_array.read().ptr(), dsize * sizeof(float));
	_multimesh_changed(multimesh);
}

// The bounds aren't marked as outdated, because multimesh_get_aabb covers all copies, visible or
// not.
STORAGE_SETTER(multimesh_set_visible_instances, int, multimesh, visible_instances, multimesh->instance_change_notify(false, true))
STORAGE_GETTER(int, multimesh_get_visible_instances, const, multimesh, visible_instances, -1)
STORAGE_GETTER(int, multimesh_get_instance_count, const, multimesh, size, 0)
STORAGE_GETTER(RID, multimesh_get_mesh, const, multimesh, mesh, RID())

AABB RasterizerStorageMemory::multimesh_get_aabb(const RID &p_multimesh) const {
	MultiMesh *multimesh = multimesh_owner.getornull(p_multimesh);
	FAIL_IF_V(!multimesh, AABB());
	if (!multimesh->dirty_aabb) {
		return multimesh->aabb;
	}
	multimesh->dirty_aabb = false;
	multimesh->aabb = AABB();
	// No skeleton is passed, so the surfaces' own boxes are used. Without a mesh, a tiny box
	// stands in for it, so that the bounds still follow where the copies are.
	const AABB mesh_aabb =
			multimesh->mesh.is_valid() ? mesh_get_aabb(multimesh->mesh, RID()) : AABB(Vector3(), Vector3(0.001, 0.001, 0.001));
	const float *data = multimesh->data.ptr();
	for (int i = 0; i < multimesh->size; ++i, data += multimesh->get_stride()) {
		const AABB box = _read_transform(data, multimesh->transform_floats / 4).xform(mesh_aabb);
		// The first copy sets the bounds so that the origin isn't drawn in: a box from 0 to 1
		// copied to 5 and 8 gives 5 to 9. Without copies they stay empty.
		multimesh->aabb = i == 0 ? box : multimesh->aabb.merge(box);
	}
	return multimesh->aabb;
}
