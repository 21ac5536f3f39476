/*
 * Fills, copies and mirrors lists of triangles. Corners, texture places and bounds of a face have
 * to change together: what moves corners updates the bounds, and what swaps corners swaps the
 * texture places with them. Materials are kept once in a list, to which the faces refer by number.
 */
#include "modules/csg/csg_brush.h"

void CSGBrush::Face::update_bounds() {
	// Starts at a corner and not with an empty box, which would draw the origin in.
	bounds = AABB(vertices[0], Vector3());
	bounds.expand_to(vertices[1]);
	bounds.expand_to(vertices[2]);
}

int CSGBrush::MaterialNumbers::get_number(const Ref<Material> &p_material) {
	if (p_material.is_null()) {
		return -1;
	}
	if (const auto *entry = numbers.find(p_material)) {
		return entry->value();
	}
	// The size before the insertion is the next free number, so numbers run from 0 without gaps.
	const int number = numbers.size();
	numbers.insert(p_material, number);
	return number;
}

Vector<Ref<Material>> CSGBrush::MaterialNumbers::get_materials() const {
	Vector<Ref<Material>> materials;
	materials.resize(numbers.size());
	for (const auto &[material, number] : numbers) {
		// The map has its own order; the number puts each material back in its place.
		materials.write[number] = material;
	}
	return materials;
}

void CSGBrush::build_from_faces(const PoolVector<Vector3> &p_vertices, const PoolVector<Vector2> &p_uvs, const PoolVector<bool> &p_smooth,
		const PoolVector<Ref<Material>> &p_materials, const PoolVector<bool> &p_invert) {
	faces.clear();
	const int vc = p_vertices.size();
	// The faces are cleared by now, so a count that isn't a multiple of three leaves none.
	FAIL_IF((vc % 3) != 0);
	const int face_count = vc / 3;
	FAIL_IF(faces.resize(face_count) != OK);
	const PoolVector<Vector3>::Read vertices = p_vertices.read();
	const PoolVector<Vector2>::Read uvs = p_uvs.read();
	const PoolVector<bool>::Read smooth = p_smooth.read(), invert = p_invert.read();
	const PoolVector<Ref<Material>>::Read face_materials = p_materials.read();
	MaterialNumbers numbers;
	Face *face = faces.ptrw();
	for (int i = 0; i < face_count; ++i, ++face) {
		for (int j = 0; j < 3; ++j) {
			face->vertices[j] = vertices[i * 3 + j];
			// With 6 corners, 6 entries are used here, while the arrays below need 2, one for each
			// face.
			if (uvs.size() == vc) {
				face->uvs[j] = uvs[i * 3 + j];
			}
		}
		face->smooth = smooth.size() == face_count && smooth[i];
		face->invert = invert.size() == face_count && invert[i];
		face->material = face_materials.size() == face_count ? numbers.get_number(face_materials[i]) : -1;
	}
	materials = numbers.get_materials();
	update_face_bounds();
}

void CSGBrush::copy_transformed(const CSGBrush &p_brush, const Transform &p_xform) {
	faces = p_brush.faces;
	materials = p_brush.materials;
	Face *face = faces.ptrw();
	for (int i = 0; i < faces.size(); ++i, ++face) {
		for (Vector3 &vertex : face->vertices) {
			vertex = p_xform.xform(vertex);
		}
		face->update_bounds();
	}
	// A negative determinant means a mirrored shape, whose normals would point inwards.
	if (p_xform.basis.determinant() < 0) {
		turn_faces_round();
	}
}

void CSGBrush::turn_faces_round() {
	Face *face = faces.ptrw();
	for (int i = 0; i < faces.size(); ++i, ++face) {
		std::swap(face->vertices[1], face->vertices[2]);
		std::swap(face->uvs[1], face->uvs[2]);
	}
}

void CSGBrush::update_face_bounds() {
	Face *face = faces.ptrw();
	for (int i = 0; i < faces.size(); ++i, ++face) {
		face->update_bounds();
	}
}
